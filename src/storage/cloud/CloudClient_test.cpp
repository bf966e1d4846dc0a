#include "storage/cloud/CloudClient.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "core/base/ZoLog.h"
#include "core/http/TestHTTPServer.h"
#include "storage/cloud/TestCloudClock.h"

namespace kiv {
namespace {

constexpr std::string_view kDomain = "GoogleCloudStorageErrorDomain";  // its codes say what is transient

std::optional<Error> errorOf(const CloudRequest&, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  return Error(kDomain, reply.status == 404 ? -2 : reply.status, std::string(textOf(reply.body)));
}

constexpr CloudRules kRules{
    .errorDomain = kDomain,
    .errorOf = errorOf,
    .isTokenRefused = [](const Error& error) { return error.code() == 401; },
    .isRepeatedUnasked = [](const Error& error, int) { return error.code() == 429; },
    .timeLimit = CloudRules::Seconds(600),
};

struct Delegate final : OpDelegate {
  Result<> opShouldContinue() override {
    if (clock && clock->now() >= refusesAfter) return fail("Test", 77, "stopped");
    return {};
  }
  const CloudClock* clock = nullptr;
  CloudClock::Seconds refusesAfter{0};
};

struct CountingDTD final : DataTransferDelegate {
  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override { return {}; }
  Result<> dataTransferShouldContinue() override { return {}; }
  Result<> dataTransferDidUploadBytes(uint64_t count) override {
    uploaded += count;
    if (uploaded > most) return fail("Test", 78, "enough");
    return {};
  }
  void dataTransferDidRestart() override {
    uploaded = 0;
    ++restarts;
  }
  void dataTransferDidCompleteWithError(const Error* error) override { ends.push_back(error ? error->code() : 0); }

  uint64_t uploaded = 0, most = UINT64_MAX;
  int restarts = 0;
  std::vector<int64_t> ends;
};

class CloudClientTest : public testing::Test {
 protected:
  CloudClient client(const CloudRules& rules = kRules) {
    return CloudClient::withTokens(rules, services_, {}, "account", [this](OpDelegate*) -> Result<AccessToken> {
      return AccessToken{.text = fmt::format("token{}", ++grants_)};
    });
  }
  CloudRequest request() const { return {.method = "PUT", .url = server_.url("/object")}; }

  std::vector<int> statuses_;  // of the next replies, the last one also of all later ones; 0 breaks the connection
  TestHTTPServer server_{[this](const TestHTTPRequest&) {
    const int status = statuses_.front();
    if (statuses_.size() > 1) statuses_.erase(statuses_.begin());
    return TestHTTPResponse{.status = status, .body = "text", .disconnect = status == 0};
  }};
  TestCloudClock clock_;
  CloudServices services_{clock_, {}};
  std::atomic<int> grants_ = 0;
};

TEST_F(CloudClientTest, RepeatsWhatMayHelp) {
  // An idle connection that breaks doesn't count here: the HTTP layer replaces it without a pause.
  struct Case {
    std::vector<int> statuses;
    bool withDelegate;
    size_t requests;
    int64_t code;
    double leastPause, mostPause;
  };
  const std::vector<int> six503(6, 503);
  for (const auto& [statuses, withDelegate, requests, code, leastPause, mostPause] : {
           Case{{200}, false, 1, 0, 0, 0},
           {{404}, true, 1, -2, 0, 0},
           {{400}, true, 1, 400, 0, 0},
           {{503, 200}, false, 1, 503, 0, 0},
           {{503, 200}, true, 2, 0, 1, 2},
           {{503}, true, 7, 503, 1 + 2 + 4 + 8 + 16 + 16, 47 + 6},
           {{429, 429, 200}, false, 3, 0, 3, 5},
           {{401, 200}, false, 2, 0, 0, 0},
           {{401, 401, 200}, false, 3, 0, 2, 3},
           {{0, 0, 0, 0, 0, 0, 0, 0, 0, 200}, true, 10, 0, 70, 104},  // broken connections count only after hours
       }) {
    SCOPED_TRACE(testing::PrintToString(statuses));
    statuses_ = statuses;
    const size_t before = server_.requests().size();
    const auto start = clock_.now();
    Delegate delegate;
    const auto reply = client().perform(request(), nullptr, withDelegate ? &delegate : nullptr);
    EXPECT_EQ(reply ? 0 : reply.error().code(), code);
    EXPECT_EQ(server_.requests().size() - before, requests);
    const double pause = (clock_.now() - start).count();
    EXPECT_GE(pause, leastPause);
    EXPECT_LE(pause, mostPause + 0.001);
  }
}

TEST_F(CloudClientTest, GivesUpWhereEveryConnectionBreaks) {
  statuses_ = {0};
  const auto start = clock_.now();
  Delegate delegate;
  EXPECT_EQ(client().perform(request(), nullptr, &delegate).error().code(), url::kConnectionLost);
  EXPECT_GT((clock_.now() - start).count(), 6 * 3600);
}

TEST_F(CloudClientTest, AnswersSoonWhenSomebodyWaits) {
  struct : OpDelegate {
    Result<> opShouldContinue() override { return {}; }
    bool isAwaited() const override { return true; }
  } delegate;
  for (OpDelegate* opDelegate : {static_cast<OpDelegate*>(nullptr), static_cast<OpDelegate*>(&delegate)})
    for (const int status : {0, 429}) {
      statuses_ = {status};
      const auto start = clock_.now();
      const size_t before = server_.requests().size();
      EXPECT_EQ(client().perform(request(), nullptr, opDelegate).error().code(), status ? status : -1005);
      EXPECT_LE((clock_.now() - start).count(), 15);
      EXPECT_GE(server_.requests().size() - before, 3);
    }
}

TEST_F(CloudClientTest, EndsAnswersThatAreTooLong) {
  statuses_ = {200};
  CloudRules rules = kRules;
  rules.longestAnswer = 3;
  Delegate delegate;
  EXPECT_EQ(client(rules).perform(request(), nullptr, &delegate).error().code(), WriteBuffer::kTooSmall);
  EXPECT_EQ(server_.requests().size(), 1);
  CloudRequest download = request();
  download.isDownload = true;
  EXPECT_TRUE(client(rules).perform(download, nullptr, &delegate));
}

TEST_F(CloudClientTest, ShowsSecretsToNobodyElse) {
  statuses_ = {200};
  for (const int status : {302, 307}) {
    TestHTTPServer moved([&](const TestHTTPRequest&) {
      return TestHTTPResponse{.status = status, .headers = {{"Location", server_.url("/token")}}};
    });
    const auto reply =
        client().perform(CloudRequest::forToken(moved.url("/token"), "refresh_token=secret"), nullptr, nullptr);
    EXPECT_EQ(reply.error().code(), status);
  }
  EXPECT_EQ(server_.requests().size(), 0);
}

TEST_F(CloudClientTest, AsksWhileAServiceIsSilent) {
  TestHTTPServer silent([](const TestHTTPRequest&) { return TestHTTPResponse{.delay = std::chrono::seconds(5)}; });
  const CloudClock clock;  // the true time
  const auto start = clock.now();
  Delegate delegate;
  delegate.clock = &clock;
  delegate.refusesAfter = start + CloudClock::Seconds(0.2);
  EXPECT_EQ(client().perform({.method = "GET", .url = silent.url()}, nullptr, &delegate).error().code(), 77);
  EXPECT_LE((clock.now() - start).count(), 3);
}

TEST_F(CloudClientTest, AsksDuringPauses) {
  statuses_ = {503};
  Delegate delegate;
  delegate.clock = &clock_;
  delegate.refusesAfter = CloudClock::Seconds(9);
  EXPECT_EQ(client().perform(request(), nullptr, &delegate).error().code(), 77);
  EXPECT_LE(clock_.now().count(), 9.5);
}

TEST_F(CloudClientTest, TellsTheObjectsOwnBytes) {
  const std::string head(1'000, 'h'), tail(500, 't');
  const Bytes content(300'000, 'c');
  CloudRequest upload = request();
  upload.body = HTTPBody(bytesOf(head), content, bytesOf(tail));

  statuses_ = {429, 0, 200};
  CountingDTD dtd;
  ASSERT_TRUE(client().perform(upload, &dtd, nullptr));
  EXPECT_EQ(dtd.uploaded, content.size());
  EXPECT_GE(dtd.restarts, 1);
  EXPECT_THAT(dtd.ends, testing::ElementsAre(0));
  EXPECT_EQ(server_.requests().back().body, head + std::string(textOf(content)) + tail);

  CountingDTD refusing;
  refusing.most = 10;
  EXPECT_EQ(client().perform(upload, &refusing, nullptr).error().code(), 78);
  EXPECT_THAT(refusing.ends, testing::ElementsAre(78));
}

TEST_F(CloudClientTest, OneThreadRenewsForAll) {
  AccessTokens tokens;
  const auto grant = [this](OpDelegate*) -> Result<AccessToken> {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return AccessToken{.text = fmt::format("token{}", ++grants_)};
  };
  const auto ask = [&](const std::string& refused) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&] {
        if (!refused.empty()) tokens.refuse("key", refused);
        (void)tokens.token("key", grant, nullptr);
      });
  };
  ask("");
  EXPECT_EQ(grants_, 1);
  ask("token1");
  EXPECT_EQ(grants_, 2);
  ask("token1");  // long replaced
  EXPECT_EQ(grants_, 2);
}

TEST_F(CloudClientTest, UsesATokenThatHoldsWhenThereIsNoNewOne) {
  AccessTokens tokens;
  const auto use = [&](Result<AccessToken> granted) {
    const auto token = tokens.token(
        "key", [&](OpDelegate*) { return granted; }, nullptr);
    return token ? token->text : "none";
  };
  const auto refused = fail("Test", 500, "later");
  EXPECT_EQ(use(AccessToken{"old", now() + std::chrono::minutes(5)}), "old");
  EXPECT_EQ(use(refused), "old");
  EXPECT_EQ(use(AccessToken{"ended", now()}), "ended");
  EXPECT_EQ(use(refused), "none");
}

}  // namespace
}  // namespace kiv
