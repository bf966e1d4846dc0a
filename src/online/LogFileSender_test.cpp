#include "online/LogFileSender.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/base/TestRoot.h"
#include "core/codec/LZ4Compressor.h"
#include "core/http/TestHTTPServer.h"
#include "core/io/FieldIO.h"
#include "core/io/Files.h"
#include "platform/Computer.h"

namespace kiv {
namespace {

TEST(LogFileSender, SendsTheAgentsLogsInOrder) {
  const KivAgentConstants constants;
  const std::string directory = constants.agentLogsDir + "/", prefix = constants.appBundleIdentifier;
  ASSERT_TRUE(ensureDirectoryExists(constants.agentLogsDir));
  for (const auto& [name, text] : {std::pair(prefix + " 2.log", std::string(100'000, 'b')),
                                   {prefix + " 1.log", "a"},
                                   {prefix + " 3.log", ""},
                                   {prefix + " 1.txt", "no"},
                                   {"other.log", "no"}})
    ASSERT_TRUE(writeAtomically(directory + name, bytesOf(text), 0644));
  std::filesystem::create_symlink("gone", directory + prefix + " 0.log");  // listed, but not there

  TestHTTPServer server([](const TestHTTPRequest&) { return TestHTTPResponse{}; });
  const ServiceSettings settings(Json{{"online", {{"url", server.url("")}, {"supportSecret", "s"}}}});
  const KivService service(settings);
  const LogFileSender sender(service, constants);
  ASSERT_TRUE(sender.sendAgentLogFiles("a@b"));
  const std::string sent = server.requests().at(0).body;
  DataInputStream upload{bytesOf(sent)};
  EXPECT_EQ(StringIO::read(upload).value(), "a@b");
  EXPECT_EQ(StringIO::read(upload).value(), "unused");
  EXPECT_EQ(StringIO::read(upload).value(), Computer::name());
  for (const std::string& text : {std::string("a"), std::string(100'000, 'b'), std::string()}) {
    EXPECT_TRUE(BooleanIO::read(upload).value());
    const Bytes file = DataIO::read(upload).value();
    EXPECT_EQ(textOf(LZ4Compressor::lz4Inflate(file).value()), text);
  }
  EXPECT_FALSE(BooleanIO::read(upload).value());
  EXPECT_FALSE(BooleanIO::read(upload).has_value());

  ASSERT_TRUE(sender.sendAgentLogFiles({}));
  EXPECT_EQ(server.requests().at(1).body[0], '\0');
}

}  // namespace
}  // namespace kiv
