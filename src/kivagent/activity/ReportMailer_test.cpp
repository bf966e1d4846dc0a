#include "kivagent/activity/ReportMailer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/asio/ip/tcp.hpp>
#include <fstream>
#include <thread>

#include "core/base/TestRoot.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"

namespace kiv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Serves one connection on loopback. Greets with the given extensions, and answers each command as asked or with 250.
class SMTPServer {
 public:
  using Answers = std::map<std::string, std::string>;  // by the beginning of the command

  explicit SMTPServer(std::string extensions = "", Answers answers = {}) : answers_(std::move(answers)) {
    answers_["EHLO"] = extensions + "250 test";
    answers_.emplace("DATA", "354 go on");
    thread_ = std::thread([this] {
      boost::asio::ip::tcp::iostream client;
      acceptor_.accept(client.socket());
      serve(client);
    });
  }
  ~SMTPServer() { end(); }

  uint16_t port() const { return acceptor_.local_endpoint().port(); }

  // What the client said, and the mail's lines.
  const std::vector<std::string>& end() {
    if (thread_.joinable()) {
      boost::asio::ip::tcp::iostream unblock(acceptor_.local_endpoint());
      unblock.close();
      thread_.join();
    }
    return lines_;
  }
  std::string html() {
    std::string encoded;
    const auto& lines = end();
    for (auto line = std::ranges::find(lines, "Content-Transfer-Encoding: base64"); line != lines.end(); ++line)
      if (!line->contains(':') && !line->starts_with("--")) encoded += *line;
    return std::string(textOf(decodeBase64(encoded)));
  }

 private:
  void serve(std::iostream& client) {
    client << "220 test\r\n" << std::flush;
    bool inMail = false;
    for (std::string line; std::getline(client, line);) {
      line.pop_back();
      lines_.push_back(line);
      if (inMail && line != ".") continue;
      inMail = line == "DATA";
      const auto answer = std::ranges::find_if(answers_, [&](auto& a) { return line.starts_with(a.first); });
      client << (answer == answers_.end() ? "250 fine" : answer->second) << "\r\n" << std::flush;
      if (line == "QUIT") return;
    }
  }

  boost::asio::io_context context_;
  boost::asio::ip::tcp::acceptor acceptor_{context_, {boost::asio::ip::address_v4::loopback(), 0}};
  Answers answers_;
  std::vector<std::string> lines_;
  std::thread thread_;
};

Json settings(const SMTPServer& server, Json more = Json::object()) {
  Json settings = {{"type", "smtp"},
                   {"hostname", " 127.0.0.1\n"},
                   {"port", server.port()},
                   {"fromAddress", "kiv@example.com"},
                   {"toAddress", "a@example.com; b@example.com;"}};
  settings.update(more);
  return settings;
}

TEST(ReportMailer, SendsTheReportOfABackup) {
  const std::string path = kTestRoot.directory + "/log";
  std::ofstream(path) << "first <line>\nsecond\n\xFF" << std::string(2'000'000, 'x') << "end";
  BackupPlan plan;
  plan.name = "Mum & Dad";
  StorageLocation location;
  location.providerType = "s3";
  Activity activity{.countOfBytes = 1'500'000, .countOfFiles = 1234, .activityLogPath = path, .errorCount = 1};

  SMTPServer server;
  const ReportMailer mailer(settings(server, {{"subject", "Bericht\r\nBcc: x@example.com, Rechner 1ü"}}), "secret", {});
  ASSERT_TRUE(mailer.send(plan, location, now(), now(), activity));
  const auto& lines = server.end();
  EXPECT_EQ(lines[0], "EHLO [127.0.0.1]");
  EXPECT_THAT(lines, Contains("MAIL FROM:<kiv@example.com>"));
  EXPECT_THAT(lines, Contains("RCPT TO:<a@example.com>"));
  EXPECT_THAT(lines, Contains("RCPT TO:<b@example.com>"));
  EXPECT_THAT(lines, Contains("To: a@example.com, b@example.com"));
  const auto subject = std::ranges::find_if(lines, [](auto& line) { return line.starts_with("Subject: "); });
  const auto word = [](std::string_view text) { return "=?UTF-8?B?" + encodeBase64(bytesOf(text)) + "?="; };
  EXPECT_EQ(subject[0], "Subject: " + word("Bericht  Bcc: x@example.com, Rechner 1"));
  EXPECT_EQ(subject[1], " " + word("ü (1 error)"));

  const std::string html = server.html();
  for (const char* part : {"Mum &amp; Dad", "1.5 MB", ">1,234<", "(Log file is truncated to 2000000 bytes)",
                           "first &lt;line&gt;<br />second<br />\uFFFDxxx"})
    EXPECT_THAT(html, HasSubstr(part));
  for (const char* part : {"end", "Uploaded", "Aborted"}) EXPECT_THAT(html, Not(HasSubstr(part))) << part;
}

TEST(ReportMailer, SaysInTheSubjectHowTheBackupWent) {
  const std::pair<Activity, const char*> cases[] = {
      {{}, "Subject: Kiv backup report (0 errors)"},
      {{.aborted = true, .errorCount = 3}, "Subject: Kiv backup report (aborted)"},
  };
  for (const auto& [activity, subject] : cases) {
    SMTPServer server;
    ASSERT_TRUE(ReportMailer(settings(server), {}, {}).send({}, {}, now(), now(), activity));
    EXPECT_THAT(server.end(), Contains(subject));
  }
}

TEST(ReportMailer, SendsNothingInTheClearWhenEncryptionIsWanted) {
  const std::pair<const char*, SMTPServer::Answers> cases[] = {{"", {}},
                                                               {"250-STARTTLS\r\n", {{"STARTTLS", "454 not now"}}}};
  for (const auto& [extensions, answers] : cases) {
    SMTPServer server(std::string("250-AUTH PLAIN\r\n") + extensions, answers);
    const Json wanted = {{"startTLS", true}, {"authenticationType", "saslplain"}, {"username", "me"}};
    EXPECT_FALSE(ReportMailer(settings(server, wanted), "secret", {}).sendTestEmail());
    for (const auto& line : server.end())
      EXPECT_TRUE(line.starts_with("EHLO") || line == "STARTTLS" || line == "QUIT") << line;
  }
}

TEST(ReportMailer, KeepsThePasswordOutOfEveryLog) {
  const std::string plain = encodeBase64(bytesOf(std::string_view("\0me\0secret", 10)));
  const std::string name = encodeBase64(bytesOf("me")), password = encodeBase64(bytesOf("secret"));
  const std::tuple<const char*, const char*, std::vector<std::string>> cases[] = {
      {"saslplain", "PLAIN", {"AUTH PLAIN", plain}},
      {"saslplain", "LOGIN", {"AUTH LOGIN", name, password}},
      {"sasllogin", "PLAIN LOGIN", {"AUTH LOGIN", name, password}},
  };
  ZoLog::shared().setZoLogLevel(5);
  testing::internal::CaptureStderr();
  for (const auto& [type, offered, said] : cases) {
    SMTPServer server(fmt::format("250-AUTH {}\r\n", offered),
                      {{"AUTH", "334 "}, {name, "334 "}, {password, "535 who are you?"}, {plain, "535 who are you?"}});
    const ReportMailer mailer(settings(server, {{"authenticationType", type}, {"username", "me"}}), "secret", {});
    const auto sent = mailer.sendTestEmail();
    ASSERT_FALSE(sent);
    EXPECT_EQ(sent.error().code(), 535);
    EXPECT_THAT(sent.error().description(), HasSubstr("535 who are you?"));
    const std::string log = sent.error().text("ConnectionLog").value();
    EXPECT_THAT(log, HasSubstr("EHLO"));
    for (const auto& secret : {plain, password, std::string("secret")}) EXPECT_THAT(log, Not(HasSubstr(secret)));
    const auto& lines = server.end();
    EXPECT_EQ(std::vector(lines.begin() + 1, lines.begin() + 1 + said.size()), said);
  }
  const std::string agentLog = testing::internal::GetCapturedStderr();
  ZoLog::shared().setZoLogLevel(3);
  EXPECT_THAT(agentLog, HasSubstr("connection log: "));
  for (const auto& secret : {plain, password, std::string("secret")}) EXPECT_THAT(agentLog, Not(HasSubstr(secret)));
}

TEST(ReportMailer, SaysWhyTheServerRefuses) {
  SMTPServer server("", {{"RCPT", "550 who is that?"}, {"QUIT", "221 bye"}});
  const auto sent = ReportMailer(settings(server), {}, {}).sendTestEmail();
  EXPECT_THAT(sent.error().description(), testing::EndsWith("550 who is that?"));
}

TEST(ReportMailer, RefusesWhatItCannotSend) {
  // Stands in for the maker's service, which some plans send their mail through.
  const auto refuse = [](const std::string&, const std::string& subject) { return fail("Test", -1, subject); };
  const std::pair<Json, const char*> cases[] = {
      {{{"toAddress", " ; "}}, "missing to-address for email report"},
      {{{"fromAddress", ""}}, "missing from-address for email report"},
      {{{"connectionSecurity", "TLS"}}, R"("connectionSecurity" is "TLS", not "starttls", "tls" or "none")"},
      {{{"type", "kivpremium"}}, "Kiv Backup test email"},
  };
  for (const auto& [more, text] : cases) {
    SMTPServer server;
    const auto sent = ReportMailer(settings(server, more), {}, refuse).sendTestEmail();
    ASSERT_FALSE(sent);
    EXPECT_EQ(sent.error().description(), text);
    EXPECT_THAT(server.end(), ElementsAre());
  }
}

}  // namespace
}  // namespace kiv
