// Reads files for the agent with the rights of the user that runs it. KivReaderProtocol.h says how the two talk.
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <map>

#include "core/base/ZoLog.h"
#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "kivagent/source/KivReaderProtocol.h"
#include "kivagent/source/LocalSource.h"
#include "platform/FileACL.h"
#include "platform/System.h"

namespace kiv {
namespace {

constexpr std::string_view kErrorDomain = "KivReaderErrorDomain";
constexpr Program kKivreader{"com.pellworth.kivreader", "kivreader"};
constexpr uint64_t kLongestRead = 1 << 20;

struct Request {
  uint32_t command = 0;
  std::string path;
  int32_t number = 0;
  uint64_t most = 0;
};

Result<> start(BufferedInputStream& in) {
  const auto logs = TRY(StringIO::read(in));
  const uint32_t level = TRY(IntegerIO::readUInt32(in));
  const uint32_t uid = TRY(IntegerIO::readUInt32(in));
  if (uid != ::geteuid()) return fail(kErrorDomain, -1, fmt::format("not started as user {}", uid));
  const auto logging = ZoLog::shared().initializeWithLogsDir(logs.value_or(""), kKivreader,
                                                             System::productVersion().value_or("unknown system"));
  ZoLog::shared().setZoLogLevel(static_cast<int32_t>(level));
  if (!logging) LOG_DEBUG("kivreader has no log: {}", logging.error());  // not every user has a home
  return {};
}

Result<Request> readRequest(uint32_t command, BufferedInputStream& in) {
  Request request{.command = command};
  switch (command) {
    case reader::kRead:
    case reader::kClose:
      request.number = TRY(IntegerIO::readInt32(in));
      break;
    case reader::kLstat:
    case reader::kContentsOfDirectory:
    case reader::kACLText:
    case reader::kReadlink:
    case reader::kOpen:
    case reader::kXattrs:
    case reader::kHoleMap:
      request.path = TRY(reader::readPath(in));
      break;
    default:
      return fail(kErrorDomain, -1, fmt::format("unknown command {:#x}", command));
  }
  if (command == reader::kRead || command == reader::kReadlink) request.most = TRY(IntegerIO::readUInt64(in));
  return request;
}

class Files {
 public:
  Result<Bytes> perform(const Request& request) {
    LocalSource source(request.path);
    Bytes result;
    switch (request.command) {
      case reader::kLstat: {
        const FileStatus status = TRY(source.statusOf("/"));
        reader::writeStatus(status, result);
        break;
      }
      case reader::kContentsOfDirectory: {
        const auto directory = TRY(source.openDirectory("/"));
        const auto names = TRY(directory->names());
        IntegerIO::writeUInt64(names.size(), result);
        for (const std::string& name : names) StringIO::write(name, result);
        break;
      }
      case reader::kACLText: {
        const auto text = TRY(FileACL::aclTextForPath(request.path));
        StringIO::write(text, result);
        break;
      }
      case reader::kReadlink: {
        const std::string target = TRY(source.readLink("/")).target;
        const auto length = std::min<uint64_t>(target.size(), request.most);
        result.assign(target.data(), target.data() + length);
        break;
      }
      case reader::kOpen: {
        auto file = TRY(source.openFile("/"));
        open_[++last_] = std::move(file);
        IntegerIO::writeInt32(last_, result);
        break;
      }
      case reader::kRead: {
        const auto file = open_.find(request.number);
        if (file == open_.end()) return fail(kErrorDomain, -1, "no such open file");
        result.resize(std::min(request.most, kLongestRead));
        const size_t length = TRY(file->second->read(result));
        result.resize(length);
        break;
      }
      case reader::kClose:
        open_.erase(request.number);
        break;
      case reader::kXattrs: {
        const XattrSet xattrs = TRY(XattrSet::fromPath(request.path));
        result = xattrs.toData();
        break;
      }
      case reader::kHoleMap: {
        const auto file = TRY(source.openFile("/"));
        const auto holes = file->holes();
        IntegerIO::writeUInt64(holes.size(), result);
        for (const Hole& hole : holes) {
          IntegerIO::writeUInt64(hole.offset, result);
          IntegerIO::writeUInt64(hole.length, result);
        }
        break;
      }
    }
    return result;
  }

 private:
  std::map<int32_t, std::unique_ptr<Source::File>> open_;
  int32_t last_ = 0;
};

// Ends when the agent does, and after a request that can't be read, because then nobody knows where the next one
// begins.
Result<> serve() {
  FDInputStream requests(STDIN_FILENO, "requests");
  SimpleBufferedInputStream in(requests);
  FDOutputStream out(STDOUT_FILENO);
  TRY(start(in));
  Files files;
  while (true) {
    const uint32_t command = TRY(IntegerIO::readUInt32(in));
    const auto request = readRequest(command, in);
    const auto result = request ? files.perform(*request) : fail(request.error());
    Bytes reply;
    BooleanIO::write(result.has_value(), reply);
    if (result)
      DataIO::write(*result, reply);
    else
      NSErrorIO::write(result.error(), reply);
    TRY(out.writeFully(reply));
    if (!request) return fail(request.error());
  }
}

}  // namespace
}  // namespace kiv

int main() {
  const auto ended = kiv::serve();
  LOG_DEBUG("kivreader ends: {}", ended.error());
  return 0;
}
