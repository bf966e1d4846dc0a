#include "storage/sftp/SFTPServerImpl.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/io/Files.h"
#include "storage/LongestObject.h"

namespace kiv {

namespace {

// These sizes keep 2 MB under way, which fills a line with long delays: when reading, the library asks for four times
// what there is room for. With more, OpenSSH's server spends its time on its own queue.
constexpr size_t kReadSize = 500'000, kWriteSize = 2'000'000;
constexpr uint64_t kRoomForAnyObject = 100'000'000;

constexpr std::array kStatusTexts = {"OK",
                                     "EOF",
                                     "No such file",
                                     "Permission denied",
                                     "Failure",
                                     "Bad message",
                                     "No connection",
                                     "Connection lost",
                                     "Op unsupported",
                                     "Invalid handle",
                                     "No such path",
                                     "File already exists",
                                     "Write protect",
                                     "No media",
                                     "No space on filesystem",
                                     "Quota exceeded",
                                     "Unknown principle",
                                     "Lock conflict",
                                     "Dir not empty",
                                     "Not a directory",
                                     "Invalid filename",
                                     "Link loop"};

bool hasText(const std::optional<std::string>& text) {
  return text && !text->empty();
}

unsigned length(const std::string& text) {
  return static_cast<unsigned>(text.size());
}

bool isDirectory(const LIBSSH2_SFTP_ATTRIBUTES& attributes) {
  return (attributes.flags & LIBSSH2_SFTP_ATTR_PERMISSIONS) && LIBSSH2_SFTP_S_ISDIR(attributes.permissions);
}

Result<Item> itemWithAttributes(std::string name, const LIBSSH2_SFTP_ATTRIBUTES& attributes) {
  const auto missing = [](std::string_view what) {
    return fail(SFTPServerImpl::errorDomain, -1, fmt::format("{} not available", what));
  };
  if (!(attributes.flags & LIBSSH2_SFTP_ATTR_PERMISSIONS)) return missing("Permissions attribute");
  if (isDirectory(attributes)) return Item{.name = std::move(name), .isDirectory = true};
  if (!(attributes.flags & LIBSSH2_SFTP_ATTR_SIZE)) return missing("Size attribute");
  if (!(attributes.flags & LIBSSH2_SFTP_ATTR_ACMODTIME)) return missing("Last modified time");
  return Item{.name = std::move(name),
              .fileSize = attributes.filesize,
              .fileLastModified = dateFromTimespec({static_cast<int64_t>(attributes.mtime), 0})};
}

// Says what the server must allow, too, when the library found nothing in common with it.
std::string_view adviceForServer(LIBSSH2_SESSION* session) {
  const auto isAgreed = [&](int method) { return ::libssh2_session_methods(session, method) != nullptr; };
  if (!isAgreed(LIBSSH2_METHOD_HOSTKEY))
    return ". Servers whose only host key is an RSA key are not supported: give the server an Ed25519 or ECDSA key too";
  if (!isAgreed(LIBSSH2_METHOD_CRYPT_CS) || !isAgreed(LIBSSH2_METHOD_CRYPT_SC))
    return ". The server must also allow the cipher aes256-ctr or aes128-ctr";
  if (!isAgreed(LIBSSH2_METHOD_MAC_CS) || !isAgreed(LIBSSH2_METHOD_MAC_SC))
    return ". The server must also allow the MAC hmac-sha2-256 or hmac-sha2-512, without \"-etm\"";
  return "";
}

// Answers a server that asks for the password in its own words, and nothing else.
void answerWithPassword(const char*, int, const char*, int, int count, const LIBSSH2_USERAUTH_KBDINT_PROMPT*,
                        LIBSSH2_USERAUTH_KBDINT_RESPONSE* responses, void** server) {
  if (count != 1) return;
  const std::string& password = *static_cast<const SFTPServerImpl*>(*server)->login().password;
  responses[0].text = ::strdup(password.c_str());  // the library frees it
  responses[0].length = length(password);
}

}  // namespace

// --- Waiting ---

template <class Call>
std::invoke_result_t<Call> SFTPServerImpl::finish(Call call) {
  const auto begin = Clock::now();
  for (;;) {
    const auto result = call();
    bool mustWait = false;
    if constexpr (std::is_pointer_v<decltype(result)>)
      mustWait = !result && ::libssh2_session_last_errno(session_) == LIBSSH2_ERROR_EAGAIN;
    else
      mustWait = result == LIBSSH2_ERROR_EAGAIN;
    if (!mustWait) return result;
    hasTimedOut_ |= !wait(begin, POLLIN);
  }
}

// Sends each packet as a whole: with half a packet left to send, libssh2 1.11 may wait for ever to send another one.
// Over a broken line, everything counts as sent, and the library notices the break when it reads.
ssize_t SFTPServerImpl::send(int socket, const void* packet, size_t size, int flags, void** server) {
  const auto self = static_cast<SFTPServerImpl*>(*server);
  const auto begin = Clock::now();
  for (size_t sent = 0; sent < size;) {
    const ssize_t count = ::send(socket, static_cast<const char*>(packet) + sent, size - sent, flags);
    if (count >= 0)
      sent += static_cast<size_t>(count);
    else if (errno == EAGAIN || errno == EINTR)
      self->hasTimedOut_ |= !self->wait(begin, POLLOUT);
    else
      break;
  }
  return static_cast<ssize_t>(size);
}

// The server's program may end while its connection stays: the library would wait for ever for the rest of an answer.
ssize_t SFTPServerImpl::receive(int socket, void* buffer, size_t size, int flags, void** server) {
  const auto self = static_cast<SFTPServerImpl*>(*server);
  const ssize_t count = ::recv(socket, buffer, size, flags);
  if (count >= 0) return count;
  if (errno == EAGAIN && self->sftp_ && ::libssh2_channel_eof(::libssh2_sftp_get_channel(self->sftp_)) == 1) return 0;
  return -errno;
}

// False when the server was silent for too long, or the op delegate wants no more. That ends the connection, and with
// it the request that the library is in the middle of.
bool SFTPServerImpl::wait(Clock::time_point since, short event) {
  pollfd socket{socket_.get(), static_cast<short>(event | POLLRDHUP), 0};
  while (::poll(&socket, 1, 500) <= 0) {
    if (const auto goesOn = shouldContinue(opDelegate_); !goesOn) refusal_ = goesOn.error();
    if (refusal_ || Clock::now() - since >= timeout_) {
      ::shutdown(socket_.get(), SHUT_RDWR);
      return false;
    }
  }
  // The server has hung up, but takes nothing more either: the library must fail at once, not wait for room.
  if (socket.revents == POLLRDHUP) ::shutdown(socket_.get(), SHUT_RDWR);
  return true;
}

// --- Connecting ---

Result<> SFTPServerImpl::initializeLibrary() {
  if (::libssh2_init(0) != 0) return fail(errorDomain, -1, "libssh2_init failed");
  return {};
}

Result<std::unique_ptr<SFTPServerImpl>> SFTPServerImpl::connect(SFTPLogin login, bool updateFingerprint,
                                                                std::chrono::milliseconds timeout,
                                                                OpDelegate* opDelegate) {
  std::unique_ptr<SFTPServerImpl> server(new SFTPServerImpl(std::move(login), timeout, opDelegate));
  TRY(server->openSocket());
  server->session_ = ::libssh2_session_init_ex(nullptr, nullptr, nullptr, server.get());
  if (!server->session_) return fail(errorDomain, -1, "libssh2_session_init failed");
  ::libssh2_session_set_blocking(server->session_, 0);
  ::libssh2_session_callback_set(server->session_, LIBSSH2_CALLBACK_SEND, reinterpret_cast<void*>(send));
  ::libssh2_session_callback_set(server->session_, LIBSSH2_CALLBACK_RECV, reinterpret_cast<void*>(receive));
  if (server->finish([&] { return ::libssh2_session_handshake(server->session_, server->socket_.get()); }) != 0) {
    const Error error = server->lastError("ssh session handshake");
    if (error.code() != LIBSSH2_ERROR_KEX_FAILURE) return fail(error);
    return fail(error.errorWithModifiedDescription(
        fmt::format("{}{}", error.description(), adviceForServer(server->session_))));
  }
  TRY(server->checkFingerprint(updateFingerprint));
  TRY(server->authenticate());
  server->sftp_ = server->finish([&] { return ::libssh2_sftp_init(server->session_); });
  if (!server->sftp_) return fail(server->lastError("sftp init"));
  LOG_DETAIL("sftp connected to {}:{}", server->login_.hostname, server->login_.port);
  return server;
}

SFTPServerImpl::~SFTPServerImpl() {
  // While the line is open, the library waits for the server's answer to the end of the session.
  if (socket_) ::shutdown(socket_.get(), SHUT_RDWR);
  if (session_) ::libssh2_session_set_blocking(session_, 1);
  if (sftp_) {
    ::libssh2_sftp_shutdown(sftp_);
    LOG_DETAIL("sftp disconnected {}:{}", login_.hostname, login_.port);
  }
  if (session_) ::libssh2_session_free(session_);
}

bool SFTPServerImpl::isOpen() const {
  pollfd socket{socket_.get(), POLLRDHUP, 0};
  return ::poll(&socket, 1, 0) == 0;
}

Result<> SFTPServerImpl::openSocket() {
  const std::string& host = login_.hostname;
  // The file with the server's fingerprint is named after the host.
  if (host.empty() || host == "." || host == ".." || host.contains('/') || host.contains('\0'))
    return fail(errorDomain, -1, fmt::format("invalid host name: {:?}", host));

  const addrinfo hints{.ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (::getaddrinfo(host.c_str(), std::to_string(login_.port).c_str(), &hints, &found) != 0)
    return fail(kPosixErrorDomain, posix::kEADDRNOTAVAIL, "unable to resolve host " + host);
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> addresses(found, ::freeaddrinfo);

  int error = 0, firstError = 0;
  for (const addrinfo* each = found; each; each = each->ai_next) {
    socket_ = Descriptor(::socket(each->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    error = socket_ && ::connect(socket_.get(), each->ai_addr, each->ai_addrlen) == 0 ? 0 : errno;
    if (error == EINPROGRESS) {
      socklen_t size = sizeof error;
      // An address that never answers, such as one of IPv6 behind a firewall, gets ten seconds if there are others.
      const auto spent = each->ai_next ? timeout_ - std::chrono::seconds(10) : std::chrono::seconds(0);
      if (!wait(Clock::now() - spent, POLLOUT))
        error = ETIMEDOUT;
      else
        ::getsockopt(socket_.get(), SOL_SOCKET, SO_ERROR, &error, &size);
    }
    if (refusal_) return fail(*refusal_);
    if (!error) break;
    if (!firstError) firstError = error;
  }
  if (error)
    return fail(
        errorDomain, sftp::kServerUnavailable,
        fmt::format("Failed to connect to {} at port {}: {}", host, login_.port, ::strerrordesc_np(firstError)));
  // A request must not wait for the answer to the one before.
  const int on = 1;
  ::setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return {};
}

Result<> SFTPServerImpl::checkFingerprint(bool update) {
  const char* hash = ::libssh2_hostkey_hash(session_, LIBSSH2_HOSTKEY_HASH_SHA1);
  if (!hash) return fail(errorDomain, -1, "failed to get host fingerprint");
  const ByteView fingerprint = bytesOf({hash, 20});
  const std::string path =
      fmt::format("{}/sftp_fingerprints/{}", KivAgentConstants::shared().applicationSupportDir, login_.hostname);
  const auto stored = contentsOfFile(path);
  if (update || (!stored && stored.error().isNotFound())) {
    TRY(ensureParentPathExists(path));
    return writeAtomically(path, fingerprint, 0644);
  }
  if (!stored) return fail(stored.error());
  if (std::ranges::equal(*stored, fingerprint)) return {};
  return fail(
      errorDomain, sftp::kFingerprintChanged,
      fmt::format("Fingerprint for {} has changed from {} to {}. If the server has got a new key, accept it with "
                  "POST /api/v1/storageLocations/acceptFingerprint {{\"storageLocationId\": ...}}",
                  login_.hostname, hexStringWithData(*stored), hexStringWithData(fingerprint)));
}

Result<> SFTPServerImpl::authenticate() {
  const std::string& user = login_.username;
  const char* methods = finish([&] { return ::libssh2_userauth_list(session_, user.c_str(), length(user)); });
  if (!methods && ::libssh2_userauth_authenticated(session_)) return {};  // the server wants no proof

  std::optional<Error> error;
  const auto failed = [&](std::string_view step) {
    error = lastError(step);
    LOG_DEBUG("{}", *error);
  };
  if (hasText(login_.password)) {
    const std::string& password = *login_.password;
    if (!methods || std::string_view(methods).contains("keyboard-interactive")) {
      if (finish([&] {
            return ::libssh2_userauth_keyboard_interactive_ex(session_, user.c_str(), length(user), answerWithPassword);
          }) == 0)
        return {};
      failed("ssh userauth keyboard interactive");
    }
    if (finish([&] {
          return ::libssh2_userauth_password_ex(session_, user.c_str(), length(user), password.c_str(),
                                                length(password), nullptr);
        }) == 0)
      return {};
    failed("ssh userauth password");
  }
  if (hasText(login_.privateKeyPath)) {
    if (finish([&] {
          return ::libssh2_userauth_publickey_fromfile_ex(session_, user.c_str(), length(user), nullptr,
                                                          login_.privateKeyPath->c_str(),
                                                          login_.passphrase.value_or("").c_str());
        }) == 0)
      return {};
    failed("userauth publickey");
    if (error->code() == LIBSSH2_ERROR_AUTHENTICATION_FAILED)
      error = error->errorWithModifiedDescription(
          error->description() +
          ". Current servers refuse RSA keys as used here: if this is one, use an Ed25519 or ECDSA key");
  }
  if (!error) return fail(errorDomain, -1, "SFTP: no password or private key path given");
  LOG_ERROR("SFTP login failed: {}", *error);
  return fail(*error);
}

Error SFTPServerImpl::lastError(std::string_view step) {
  if (refusal_) return *refusal_;
  char* text = nullptr;
  int session = ::libssh2_session_last_error(session_, &text, nullptr, 0);
  if (hasTimedOut_) session = LIBSSH2_ERROR_TIMEOUT;
  if (session == LIBSSH2_ERROR_SFTP_PROTOCOL && sftp_) {
    const unsigned long status = ::libssh2_sftp_last_error(sftp_);
    return Error(errorDomain, static_cast<int64_t>(status),
                 fmt::format("{}: {}", step,
                             status < kStatusTexts.size() ? kStatusTexts[status] : "Unknown SFTP error code"))
        .with("libssh2SessionError", session)
        .with("libssh2SFTPError", static_cast<int64_t>(status));
  }
  // Some of the library's numbers for a broken line mean something else to callers, such as that an object is missing
  // or that a job was told to stop.
  constexpr int64_t kTaken[] = {LIBSSH2_ERROR_BANNER_RECV, code::kStopped,       code::kRefused,
                                code::kArchived,           code::kWrongPassword, code::kDamaged};
  Error error = Error(errorDomain, std::ranges::count(kTaken, session) ? -1 : session,
                      fmt::format("{}: {}", step, session == LIBSSH2_ERROR_TIMEOUT ? "timeout" : text))
                    .with("libssh2SessionError", session);
  // The library has many names for a line that breaks during the login. Some say that the login was refused.
  if (session != LIBSSH2_ERROR_KEX_FAILURE && !error.isTransientError() && !isOpen())
    error = Error(errorDomain, LIBSSH2_ERROR_SOCKET_DISCONNECT, error.description())
                .with("libssh2SessionError", LIBSSH2_ERROR_SOCKET_DISCONNECT);
  // Later calls, such as closing a handle, would wait for the server again.
  if (error.isTransientError()) ::shutdown(socket_.get(), SHUT_RDWR);
  return error;
}

// --- Files ---

void SFTPServerImpl::HandleCloser::operator()(LIBSSH2_SFTP_HANDLE* handle) const {
  if (server->finish([&] { return ::libssh2_sftp_close_handle(handle); }) != 0)
    LOG_DEBUG("libssh2_sftp_close() failed");
}

SFTPServerImpl::Handle SFTPServerImpl::open(const std::string& path, unsigned long flags, int type) {
  return Handle(finish([&] { return ::libssh2_sftp_open_ex(sftp_, path.c_str(), length(path), flags, 0777, type); }),
                {this});
}

Result<std::string> SFTPServerImpl::realPathForPath(const std::string& path) {
  std::string real(65'536, '\0');
  const int size = finish([&] {
    return ::libssh2_sftp_symlink_ex(sftp_, path.c_str(), length(path), real.data(), length(real),
                                     LIBSSH2_SFTP_REALPATH);
  });
  if (size < 0) return fail(lastError(fmt::format("sftp realpath({})", path)));
  if (size == 0)  // Debian 12's libssh2 takes the first refusal for an empty path
    return fail(errorDomain, LIBSSH2_FX_NO_SUCH_FILE, fmt::format("{}: no such folder, or no permission", path));
  real.resize(static_cast<size_t>(size));
  if (!isUTF8(real)) return fail(errorDomain, -1, fmt::format("the real path of {} is not UTF-8", path));
  return real;
}

// Fails with -2 when there is nothing at the path.
Result<LIBSSH2_SFTP_ATTRIBUTES> SFTPServerImpl::attributesAtPath(const std::string& path, int statType) {
  LIBSSH2_SFTP_ATTRIBUTES attributes{};
  if (finish([&] { return ::libssh2_sftp_stat_ex(sftp_, path.c_str(), length(path), statType, &attributes); }) == 0)
    return attributes;
  const Error error = lastError(fmt::format("sftp lstat({})", path));
  if (error.code() != LIBSSH2_FX_NO_SUCH_FILE && error.code() != LIBSSH2_FX_PERMISSION_DENIED) return fail(error);
  // Some servers deny permission for what doesn't exist. All do for what lies in a directory closed to this user.
  const std::string above = stringByDeletingLastPathComponent(path);
  if (error.code() == LIBSSH2_FX_PERMISSION_DENIED && !open(above, 0, LIBSSH2_SFTP_OPENDIR)) {
    const auto directory = above == path ? fail(error) : attributesAtPath(above, LIBSSH2_SFTP_STAT);
    if (directory || !directory.error().isNotFound()) return fail(error);
  }
  return fail(errorDomain, code::kNotFound, path + ": not found");
}

// Whether a request failed because there is nothing at the path. Some servers deny permission then.
bool SFTPServerImpl::isMissing(const std::string& path, const Error& error) {
  if (error.code() != LIBSSH2_FX_PERMISSION_DENIED) return error.code() == LIBSSH2_FX_NO_SUCH_FILE;
  const auto attributes = attributesAtPath(path, LIBSSH2_SFTP_LSTAT);
  return !attributes && attributes.error().isNotFound();
}

Result<Item> SFTPServerImpl::itemAtPath(const std::string& path) {
  return itemWithAttributes(lastPathComponent(path), TRY(attributesAtPath(path, LIBSSH2_SFTP_LSTAT)));
}

Result<ItemsByName> SFTPServerImpl::itemsByNameInDirectory(const std::string& path) {
  const Handle directory = open(path, 0, LIBSSH2_SFTP_OPENDIR);
  if (!directory) {
    const Error error = lastError(fmt::format("sftp opendir({})", path));
    if (isMissing(path, error)) return ItemsByName();
    return fail(error);
  }

  ItemsByName items;
  std::string buffer(32'768, '\0');
  for (;;) {
    LIBSSH2_SFTP_ATTRIBUTES attributes{};
    const int size = finish([&] {
      return ::libssh2_sftp_readdir_ex(directory.get(), buffer.data(), buffer.size(), nullptr, 0, &attributes);
    });
    if (size < 0) return fail(lastError(fmt::format("sftp readdir({})", path)));
    if (size == 0) return items;
    const std::string name = buffer.substr(0, static_cast<size_t>(size));
    if (name == "." || name == ".." || !isUTF8(name)) continue;
    if ((attributes.flags & LIBSSH2_SFTP_ATTR_PERMISSIONS) && LIBSSH2_SFTP_S_ISLNK(attributes.permissions)) {
      const auto target = attributesAtPath(stringByAppendingPathComponent(path, name), LIBSSH2_SFTP_STAT);
      if (target && isDirectory(*target)) attributes = *target;
    }
    items[name] = TRY(itemWithAttributes(name, attributes));
  }
}

Result<> SFTPServerImpl::createDirectory(const std::string& path) {
  if (!path.starts_with('/'))
    return fail(errorDomain, -1, "can't create directory (doesn't begin with a slash): " + path);
  const auto make = [&] {
    return finish([&] { return ::libssh2_sftp_mkdir_ex(sftp_, path.c_str(), length(path), 0777); }) == 0;
  };
  if (make()) return {};
  // Servers differ in what they say of existing directories and of missing parents.
  Error error = lastError(fmt::format("sftp mkdir({})", path));
  auto existing = attributesAtPath(path, LIBSSH2_SFTP_STAT);
  if (!existing && existing.error().isNotFound() && path != "/") {
    TRY(createDirectory(stringByDeletingLastPathComponent(path)));
    if (make()) return {};
    error = lastError(fmt::format("sftp mkdir({})", path));
    existing = attributesAtPath(path, LIBSSH2_SFTP_STAT);  // somebody else was faster
  }
  if (!existing) return fail(error);
  if (!isDirectory(*existing)) return fail(errorDomain, -1, path + " already exists and is not a directory");
  return {};
}

Result<SFTPServerImpl::Handle> SFTPServerImpl::openForReading(const std::string& path) {
  Handle file = open(path, LIBSSH2_FXF_READ, LIBSSH2_SFTP_OPENFILE);
  if (file) return file;
  const Error error = lastError(fmt::format("sftp open({}) for reading", path));
  if (error.code() == LIBSSH2_FX_NO_SUCH_FILE) return fail(errorDomain, code::kNotFound, path + " not found");
  // Some servers give one of these errors for a file that doesn't exist.
  if (error.code() == LIBSSH2_FX_PERMISSION_DENIED || error.code() == LIBSSH2_FX_FAILURE)
    TRY(attributesAtPath(path, LIBSSH2_SFTP_STAT));
  return fail(error);
}

Result<uint64_t> SFTPServerImpl::lengthOfFile(const Handle& file, const std::string& path) {
  LIBSSH2_SFTP_ATTRIBUTES attributes{};
  if (finish([&] { return ::libssh2_sftp_fstat_ex(file.get(), &attributes, 0); }) != 0)
    return fail(lastError(fmt::format("sftp fstat({})", path)));
  const Item item = TRY(itemWithAttributes({}, attributes));
  if (item.isDirectory) return fail(errorDomain, -1, fmt::format("failed to read {} because it's a directory", path));
  return item.fileSize;
}

Result<Bytes> SFTPServerImpl::contentsOfFileAtPath(const std::string& path) {
  const Handle file = TRY(openForReading(path));
  const uint64_t length = TRY(lengthOfFile(file, path));
  TRY(checkObjectLength(length, path));
  Bytes contents(length);
  TRY(read(file, path, 0, contents));
  return contents;
}

Result<uint64_t> SFTPServerImpl::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                     ByteSpan buffer) {
  const Handle file = TRY(openForReading(path));
  if (!range) range = ByteRange{0, TRY(lengthOfFile(file, path))};
  if (buffer.size() < range->length) return fail(errorDomain, -1, "buffer smaller than requested range length");
  TRY(read(file, path, range->location, buffer.first(range->length)));
  return range->length;
}

Result<> SFTPServerImpl::read(const Handle& file, const std::string& path, uint64_t location, ByteSpan into) {
  ::libssh2_sftp_seek64(file.get(), location);
  for (size_t done = 0; done < into.size();) {
    const size_t rest = into.size() - done;
    const size_t room = std::min((rest + 3) / 4, kReadSize);  // the library asks for four times as much
    const ssize_t count =
        finish([&] { return ::libssh2_sftp_read(file.get(), reinterpret_cast<char*>(into.data() + done), room); });
    if (count < 0) return fail(lastError(fmt::format("sftp read({})", path)));
    if (count == 0)
      return fail(errorDomain, -1,
                  fmt::format("requested bytes at {} length {} but got {} bytes", location, into.size(), done));
    done += static_cast<size_t>(count);
  }
  return {};
}

Result<> SFTPServerImpl::createFile(ByteView contents, const std::string& path, DataTransferDelegate* dtd, bool syncs) {
  Handle file = open(path, LIBSSH2_FXF_WRITE | LIBSSH2_FXF_CREAT | LIBSSH2_FXF_TRUNC, LIBSSH2_SFTP_OPENFILE);
  if (!file) return fail(lastError(fmt::format("sftp create({}) for writing", path)));

  const HTTPThrottle throttle = (dtd ? dtd->dataTransferDelegateHTTPThrottle() : std::nullopt).value_or(HTTPThrottle());
  const size_t pieceSize = throttle.bytesPerSecond() ? throttle.bytesPerSecond() / 10 : kWriteSize;
  while (!contents.empty()) {
    const ByteView piece = contents.first(std::min(contents.size(), pieceSize));
    // The library may have sent more than it reports: the next call must go on right after the reported bytes.
    const ssize_t count = finish(
        [&] { return ::libssh2_sftp_write(file.get(), reinterpret_cast<const char*>(piece.data()), piece.size()); });
    if (count < 0) return fail(lastError(fmt::format("sftp write({})", path)));
    contents = contents.subspan(static_cast<size_t>(count));
    if (dtd) TRY(dtd->dataTransferDidUploadBytes(static_cast<uint64_t>(count)));
  }

  // Once the file is in place it counts as stored, whatever happens to the server's power.
  if (syncs && finish([&] { return ::libssh2_sftp_fsync(file.get()); }) != 0) {
    const Error error = lastError(fmt::format("sftp fsync({})", path));
    hasEndedAtSync_ = error.isTransientError();
    // Some hosters allow no requests but the common ones.
    if (error.code() != LIBSSH2_FX_OP_UNSUPPORTED && error.code() != LIBSSH2_FX_PERMISSION_DENIED) return fail(error);
  }
  LIBSSH2_SFTP_HANDLE* const handle = file.release();
  if (finish([&] { return ::libssh2_sftp_close_handle(handle); }) != 0)
    return fail(lastError(fmt::format("sftp close({})", path)));
  return {};
}

Result<> SFTPServerImpl::renameItemAtPath(const std::string& path, const std::string& toPath) {
  constexpr long kFlags = LIBSSH2_SFTP_RENAME_OVERWRITE | LIBSSH2_SFTP_RENAME_ATOMIC | LIBSSH2_SFTP_RENAME_NATIVE;
  if (finish([&] {
        return ::libssh2_sftp_rename_ex(sftp_, path.c_str(), length(path), toPath.c_str(), length(toPath), kFlags);
      }) == 0)
    return {};
  return fail(lastError(fmt::format("sftp rename({}, {})", path, toPath)));
}

Result<bool> SFTPServerImpl::removeFileAtPath(const std::string& path) {
  if (finish([&] { return ::libssh2_sftp_unlink_ex(sftp_, path.c_str(), length(path)); }) == 0) return true;
  const Error error = lastError(fmt::format("sftp unlink({})", path));
  if (isMissing(path, error)) return false;
  return fail(error);
}

Result<bool> SFTPServerImpl::removeDirectoryAtPath(const std::string& path) {
  if (finish([&] { return ::libssh2_sftp_rmdir_ex(sftp_, path.c_str(), length(path)); }) == 0) return true;
  const Error error = lastError(fmt::format("sftp rmdir({})", path));
  if (isMissing(path, error)) return false;
  return fail(error);
}

Result<uint64_t> SFTPServerImpl::freeBytesAtPath(const std::string& path) {
  LIBSSH2_SFTP_STATVFS space{};
  if (finish([&] { return ::libssh2_sftp_statvfs(sftp_, path.c_str(), path.size(), &space); }) == 0) {
    const uint64_t free = space.f_bavail * space.f_frsize;
    if (space.f_frsize > 0 && space.f_blocks > 0 && free < kRoomForAnyObject) return free;
  } else if (const Error error = lastError(fmt::format("sftp statvfs({})", path)); error.isTransientError()) {
    return fail(error);
  }
  return std::numeric_limits<int64_t>::max();
}

}  // namespace kiv
