#include "online/LogFileSender.h"

#include <algorithm>

#include "core/codec/LZ4Compressor.h"
#include "core/io/FieldIO.h"
#include "core/io/Files.h"
#include "platform/Computer.h"

namespace kiv {
namespace {

// A log file can have a gigabyte: each is gone from memory before the next is read.
Result<> append(const std::string& path, Bytes& upload) {
  const auto log = contentsOfFile(path);
  if (!log && log.error().isNotFound()) return {};  // the agent has begun a new one and deleted the oldest
  if (!log) return fail(log.error());
  Buffer compressed("log file");
  const uint64_t length = TRY(LZ4Compressor::lz4Deflate(*log, compressed));
  BooleanIO::write(true, upload);
  DataIO::write(compressed.first(length), upload);
  return {};
}

}  // namespace

Result<> LogFileSender::sendAgentLogFiles(const std::optional<std::string>& emailAddress) const {
  Bytes upload;
  StringIO::write(emailAddress, upload);
  StringIO::write("unused", upload);
  StringIO::write(Computer::name(), upload);
  auto names = TRY(contentsOfDirectory(constants_.agentLogsDir));
  std::ranges::sort(names);
  for (const std::string& name : names)
    if (name.starts_with(constants_.appBundleIdentifier) && name.ends_with(".log"))
      TRY(append(constants_.agentLogsDir + "/" + name, upload));
  BooleanIO::write(false, upload);
  return service_.sendAgentLog(std::move(upload));
}

}  // namespace kiv
