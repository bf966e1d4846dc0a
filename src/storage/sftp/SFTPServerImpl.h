#pragma once

#define LIBSSH2_DISABLE_DEPRECATION  // libssh2 1.10 has only libssh2_session_callback_set
#include <libssh2_sftp.h>

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "core/http/DataTransferDelegate.h"
#include "core/io/Descriptor.h"
#include "storage/ItemFS.h"

namespace kiv {

// Where to connect to, and as whom. An empty text counts as absent.
struct SFTPLogin {
  std::string hostname;
  int32_t port = 22;
  std::string username;
  std::optional<std::string> password;
  std::optional<std::string> privateKeyPath;
  std::optional<std::string> passphrase;  // of the private key
  bool operator==(const SFTPLogin&) const = default;
};

// One authenticated connection to an SFTP server, for one thread at a time. It never reconnects: after a transient
// error it is closed, and everything else fails at once.
//
// The first connection to a host name stores the fingerprint of the server's key; later ones refuse another key.
// Failures of the library and of the server carry "libssh2SessionError", and "libssh2SFTPError" when the server refused
// a request, whose status is the code then.
class SFTPServerImpl final {
 public:
  static constexpr std::string_view errorDomain = "SFTPServerErrorDomain";
  static constexpr std::chrono::milliseconds kTimeout = std::chrono::minutes(5);

  // To be called once, by main, before the first connection.
  static Result<> initializeLibrary();

  // Waits for the server no longer than the time-out, here and in each request. With updateFingerprint, the server's
  // present key is stored as the right one.
  static Result<std::unique_ptr<SFTPServerImpl>> connect(SFTPLogin login, bool updateFingerprint = false,
                                                         std::chrono::milliseconds timeout = kTimeout,
                                                         OpDelegate* opDelegate = nullptr);
  ~SFTPServerImpl();  // doesn't wait for the server

  const SFTPLogin& login() const { return login_; }
  bool isOpen() const;  // as far as this side knows
  // The op delegate is asked while the server is silent. If it refuses to go on, the connection ends.
  void setOpDelegate(OpDelegate* opDelegate) { opDelegate_ = opDelegate; }

  // The server's absolute form of a path.
  Result<std::string> realPathForPath(const std::string& path);
  // Lists nothing for a missing directory. A link to a directory counts as one.
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path);
  Result<Item> itemAtPath(const std::string& path);   // doesn't follow links; -2 when there is nothing
  Result<> createDirectory(const std::string& path);  // with all missing directories above it

  Result<Bytes> contentsOfFileAtPath(const std::string& path);
  // Without a range, reads the whole file. The bytes must fit into the buffer; returns their number.
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer);
  // The directory must exist. After an error, part of the file may be there.
  Result<> createFile(ByteView contents, const std::string& path, DataTransferDelegate* dtd, bool syncs = true);
  // True if the line broke when the server was asked to sync a file. Some servers don't know that request, and hang up.
  bool hasEndedAtSync() const { return hasEndedAtSync_; }
  Result<> renameItemAtPath(const std::string& path, const std::string& toPath);  // many servers replace no file
  // False if there was nothing to remove. A directory must be empty.
  Result<bool> removeFileAtPath(const std::string& path);
  Result<bool> removeDirectoryAtPath(const std::string& path);
  // The largest signed 64-bit value, so that small servers get backups, too, unless the server is all but full. Then
  // old backups must make room.
  Result<uint64_t> freeBytesAtPath(const std::string& path);

 private:
  using Clock = std::chrono::steady_clock;
  struct HandleCloser {
    void operator()(LIBSSH2_SFTP_HANDLE* handle) const;
    SFTPServerImpl* server;
  };
  using Handle = std::unique_ptr<LIBSSH2_SFTP_HANDLE, HandleCloser>;

  SFTPServerImpl(SFTPLogin login, std::chrono::milliseconds timeout, OpDelegate* opDelegate)
      : login_(std::move(login)), timeout_(timeout), opDelegate_(opDelegate) {}
  // Calls the library until it needn't wait for the server any more.
  template <class Call>
  std::invoke_result_t<Call> finish(Call call);
  bool wait(Clock::time_point since, short event);
  static ssize_t send(int socket, const void* packet, size_t size, int flags, void** server);  // for the library
  static ssize_t receive(int socket, void* buffer, size_t size, int flags, void** server);     // for the library
  Result<> openSocket();
  Result<> checkFingerprint(bool update);
  Result<> authenticate();

  Error lastError(std::string_view step);
  Handle open(const std::string& path, unsigned long flags, int type);
  Result<Handle> openForReading(const std::string& path);
  Result<uint64_t> lengthOfFile(const Handle& file, const std::string& path);
  Result<> read(const Handle& file, const std::string& path, uint64_t location, ByteSpan into);
  Result<LIBSSH2_SFTP_ATTRIBUTES> attributesAtPath(const std::string& path, int statType);
  bool isMissing(const std::string& path, const Error& error);

  const SFTPLogin login_;
  const std::chrono::milliseconds timeout_;
  OpDelegate* opDelegate_;
  std::optional<Error> refusal_;  // the op delegate's
  Descriptor socket_;
  LIBSSH2_SESSION* session_ = nullptr;
  LIBSSH2_SFTP* sftp_ = nullptr;
  bool hasTimedOut_ = false, hasEndedAtSync_ = false;
};

}  // namespace kiv
