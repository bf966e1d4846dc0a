#include "kivagent/source/KivReaderExecutor.h"

#include <linux/limits.h>
#include <unistd.h>

#include "core/base/ZoLog.h"
#include "kivagent/source/KivReaderProtocol.h"

namespace kiv {
namespace {

Bytes requestOf(uint32_t command) {
  Bytes request;
  IntegerIO::writeUInt32(command, request);
  return request;
}

}  // namespace

bool KivReaderExecutor::isNeededFor(const Volume& volume) {
  return volume.owner != 0 && volume.owner != ::geteuid();
}

KivReaderExecutor::KivReaderExecutor(uid_t owner, std::string program, OpDelegate* opDelegate,
                                     std::chrono::milliseconds longestAnswer)
    : owner_(owner), program_(std::move(program)), opDelegate_(opDelegate), longestAnswer_(longestAnswer) {}

Result<> KivReaderExecutor::launch() {
  if (helper_) return {};
  LOG_DEBUG("launching {} for user {}", program_, owner_);
  helper_ = TRY(HelperProcess::start(program_, owner_));
  ++launches_;
  return {};
}

// `receive` gets the result's length, and reads the result.
template <class Receive>
Result<> KivReaderExecutor::processRequest(const Bytes& request, const OpenFile* file, Receive receive) {
  const std::lock_guard lock(mutex_);
  if (!helper_) TRY(shouldContinue(opDelegate_));  // after a stop, requests that waited must not start the helper anew
  // Another process of the helper may use this number for another file.
  if (file && (!helper_ || file->launch != launches_))
    return fail(errorDomain, -1, "kivreader ended while the file was open");
  TRY(launch());

  std::optional<Error> refusal;
  const auto exchange = [&]() -> Result<> {
    BufferedInputStream& in = *TRY(helper_->ask(request, longestAnswer_, opDelegate_));
    if (const bool isDone = TRY(BooleanIO::read(in)); isDone) {
      const uint64_t length = TRY(IntegerIO::readUInt64(in));
      return receive(in, length);
    }
    refusal = TRY(NSErrorIO::read(in));
    if (!refusal) return fail(errorDomain, -1, "failed to read error info");
    return {};
  };
  if (auto exchanged = exchange(); !exchanged) {
    LOG_ERROR("terminating kivreader: {}", exchanged.error());
    helper_.reset();
    return exchanged;
  }
  if (refusal) return fail(*std::move(refusal));
  return {};
}

Result<Bytes> KivReaderExecutor::ask(uint32_t command, const std::string& path, std::optional<uint64_t> most) {
  Bytes request = requestOf(command), result;
  StringIO::write(path, request);
  if (most) IntegerIO::writeUInt64(*most, request);
  TRY(processRequest(request, nullptr, [&](BufferedInputStream& in, uint64_t length) -> Result<> {
    result = TRY(in.readExactly(length));
    return {};
  }));
  return result;
}

Result<FileStatus> KivReaderExecutor::lstat(const std::string& path) {
  const Bytes result = TRY(ask(reader::kLstat, path));
  DataInputStream in(result);
  return reader::readStatus(in);
}

Result<std::vector<std::string>> KivReaderExecutor::contentsOfDirectoryAtPath(const std::string& path) {
  const Bytes result = TRY(ask(reader::kContentsOfDirectory, path));
  DataInputStream in(result);
  std::vector<std::string> names;
  for (uint64_t left = TRY(IntegerIO::readUInt64(in)); left > 0; --left) {
    auto name = TRY(reader::readPath(in));
    names.push_back(std::move(name));
  }
  return names;
}

Result<std::optional<std::string>> KivReaderExecutor::aclTextForPath(const std::string& path) {
  const Bytes result = TRY(ask(reader::kACLText, path));
  DataInputStream in(result);
  return StringIO::read(in);
}

Result<std::string> KivReaderExecutor::readlinkAtPath(const std::string& path) {
  const Bytes target = TRY(ask(reader::kReadlink, path, PATH_MAX));
  if (target.size() > PATH_MAX) return fail(errorDomain, -1, "readlink buffer too small");
  return std::string(textOf(target));
}

Result<KivReaderExecutor::OpenFile> KivReaderExecutor::openPath(const std::string& path) {
  Bytes request = requestOf(reader::kOpen);
  StringIO::write(path, request);
  Bytes result;
  uint64_t launch = 0;
  TRY(processRequest(request, nullptr, [&](BufferedInputStream& in, uint64_t length) -> Result<> {
    result = TRY(in.readExactly(length));
    launch = launches_;
    return {};
  }));
  DataInputStream in(result);
  const int32_t number = TRY(IntegerIO::readInt32(in));
  return OpenFile{number, launch};
}

Result<size_t> KivReaderExecutor::read(const OpenFile& from, ByteSpan into) {
  Bytes request = requestOf(reader::kRead);
  IntegerIO::writeInt32(from.number, request);
  IntegerIO::writeUInt64(into.size(), request);
  TRY(processRequest(request, &from, [&](BufferedInputStream& in, uint64_t length) -> Result<> {
    if (length > into.size()) return fail(errorDomain, -1, "kivreader sent more than it was asked for");
    into = into.first(length);
    return in.readExactly(into);
  }));
  return into.size();
}

Result<> KivReaderExecutor::close(const OpenFile& file) {
  Bytes request = requestOf(reader::kClose);
  IntegerIO::writeInt32(file.number, request);
  return processRequest(request, &file, [](BufferedInputStream& in, uint64_t length) -> Result<> {
    TRY(in.readExactly(length));
    return {};
  });
}

Result<XattrSet> KivReaderExecutor::xattrSetForPath(const std::string& path) {
  const Bytes result = TRY(ask(reader::kXattrs, path));
  return XattrSet::fromData(result);
}

Result<std::vector<Hole>> KivReaderExecutor::holeMapForPath(const std::string& path) {
  const Bytes result = TRY(ask(reader::kHoleMap, path));
  DataInputStream in(result);
  std::vector<Hole> holes;
  for (uint64_t left = TRY(IntegerIO::readUInt64(in)); left > 0; --left) {
    const uint64_t offset = TRY(IntegerIO::readUInt64(in));
    const uint64_t length = TRY(IntegerIO::readUInt64(in));
    holes.push_back({offset, length});
  }
  return holes;
}

}  // namespace kiv
