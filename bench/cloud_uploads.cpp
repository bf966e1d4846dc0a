// Eight threads store 1,000 objects of 100 KB at each cloud provider's stand-in, whose replies take 50 ms. "times one
// request" is 1 when each object costs only the time of one reply. To compare, rclone does the same at B2's stand-in.
#include <benchmark/benchmark.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "core/base/TestRoot.h"
#include "core/crypto/Random.h"
#include "storage/amazondrive/AmazonDrive.h"
#include "storage/amazondrive/TestAmazonDrive.h"
#include "storage/b2/B2ItemFS.h"
#include "storage/b2/TestB2.h"
#include "storage/cloud/CloudClient.h"
#include "storage/cloud/MultipartRelated.h"
#include "storage/cloud/TestGoogleTokens.h"
#include "storage/cloud/TestIdDrive.h"
#include "storage/dropbox/Dropbox.h"
#include "storage/dropbox/TestDropbox.h"
#include "storage/googlecloud/GoogleCloudStorage.h"
#include "storage/googlecloud/TestGoogleCloudStorage.h"
#include "storage/googledrive/GoogleDrive.h"
#include "storage/googledrive/TestGoogleDrive.h"
#include "storage/kivpremium/KivPremiumStorage.h"
#include "storage/kivpremium/TestKivPremium.h"
#include "storage/listing/ListingCaches.h"
#include "storage/msgraph/MSGraph.h"
#include "storage/msgraph/TestMSGraph.h"
#include "storage/pcloud/PCloud.h"
#include "storage/pcloud/TestPCloud.h"

namespace kiv {
namespace {

// store and storeLarge each start a TestCloud, let the caller make a client for it, and have eight
// threads send objects through that one client. Only the span from just before the threads start
// until all have ended is reported, by SetIterationTime, which is why the benchmarks are
// registered with UseManualTime. store spreads a common list of small objects over the threads and
// makes replies slow, so it shows waiting; storeLarge adds no delay, so it shows the cost of
// moving bytes. A client has to bear calls from all threads at once.
constexpr int kThreads = 8, kObjects = 1'000;
constexpr std::chrono::milliseconds kDelay(50);

// Eight threads that wait 50 ms for each of 1,000 objects need 1,000 * 0.05 / 8 = 6.25 s at best.
// A run of 12.5 s therefore gives 2, about what a provider with two requests for each object comes
// to.
void report(benchmark::State& state, double seconds) {
  state.SetIterationTime(seconds);
  state.counters["times one request"] = seconds / (kObjects * std::chrono::duration<double>(kDelay).count() / kThreads);
}

// `Open` makes the provider's item file system.
template <class Service, class Open>
void store(benchmark::State& state, Open open, const std::string& folder = "/Kiv Backup Data") {
  const Bytes object = dataWithRandomBytesOfLength(100'000);
  for (auto _ : state) {
    // Each iteration gets a new cloud, so no objects are left from the one before.
    CloudClock clock;
    TestCloud cloud;
    cloud.add<Service>();
    cloud.add<TestGoogleTokens>();
    CloudServices services{clock, {}, cloud.url(), ServiceSettings(TestGoogleTokens::settings())};
    const std::unique_ptr<ItemFS> fs = open(services);
    // This object goes ahead while replies still come at once, so that what a client does only the
    // first time, such as getting a token or making the folder, isn't timed. SkipWithError marks
    // the benchmark as failed but doesn't leave the function.
    if (!fs->createFile(object, folder + "/first", {}, {}, nullptr, nullptr)) state.SkipWithError("refused");
    cloud.delay = kDelay;
    std::atomic<int> next = 0;
    const auto begin = clock.now();
    {
      // A jthread joins when it is destroyed, so the end of this block waits until all objects are
      // stored.
      std::vector<std::jthread> threads;
      for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
          // Each number is handed out once, to whichever thread is free, so a slow request doesn't
          // hold up the others' work. A thread ends when it draws 1,000 or more.
          for (int number; (number = next++) < kObjects;)
            if (!fs->createFile(object, fmt::format("{}/{}", folder, number), {}, {}, nullptr, nullptr))
              state.SkipWithError("an object was refused");
        });
    }
    // The count is used as seconds, so the clock's durations have to be in seconds.
    report(state, (clock.now() - begin).count());
  }
}

void dropbox(benchmark::State& state) {
  store<TestDropbox>(state, [](CloudServices& services) {
    return std::make_unique<Dropbox>(services, StorageLocationOptions(), "token");
  });
}
BENCHMARK(dropbox)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void b2(benchmark::State& state) {
  // The bucket has to be there before store puts its first object below "/bucket".
  const auto open = [](CloudServices& services) {
    (void)B2(services, {}, "id", "key").createBucket("bucket", true, nullptr);
    return std::make_unique<B2ItemFS>(services, StorageLocationOptions(), "id", "key",
                                      ItemDBFactory().cache(1).value());
  };
  store<TestB2>(state, open, "/bucket");
}
BENCHMARK(b2)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void b2ByRclone(benchmark::State& state) {
  const std::string directory = kTestRoot.directory + "/objects";
  std::filesystem::create_directory(directory);
  const Bytes object = dataWithRandomBytesOfLength(100'000);
  // The files are written before the loop, so making them isn't part of rclone's time.
  for (int number = 0; number < kObjects; ++number)
    std::ofstream(fmt::format("{}/{}", directory, number)) << textOf(object);
  for (auto _ : state) {
    CloudClock clock;
    TestCloud cloud;
    cloud.add<TestB2>().addBucket("bucket");
    // The delay holds from the beginning here, and the time includes starting the shell and rclone
    // and all of its requests. The figure thus contains setup that store leaves out for our
    // clients.
    cloud.delay = kDelay;
    // What follows the last colon is the port: an address that ends in ":8080" gives "8080".
    const std::string port = cloud.url().substr(cloud.url().rfind(':') + 1);
    // The empty --config keeps rclone from using a configuration file; the remote is described
    // wholly in the command. The single quotes keep the shell from touching the double quotes
    // within.
    const std::string command = fmt::format(
        "rclone --config '' copy --transfers {} {} ':b2,account=id,key=key,endpoint=\"http://localhost:{}\":bucket'",
        kThreads, directory, port);
    const auto begin = clock.now();
    if (std::system(command.c_str()) != 0) state.SkipWithError("rclone failed");
    report(state, (clock.now() - begin).count());
  }
}
BENCHMARK(b2ByRclone)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void googleCloudStorage(benchmark::State& state) {
  store<TestGoogleCloudStorage>(
      state,
      [](CloudServices& services) {
        auto storage = std::make_unique<GoogleCloudStorage>(services, StorageLocationOptions(), "refresh");
        // Both names come back in the folder given to store, "/7/backups". The lambda has no
        // benchmark state to report a failure to, so it aborts.
        if (!storage->createBucket("backups", "7", "", "", nullptr)) std::abort();
        return storage;
      },
      "/7/backups");
}
BENCHMARK(googleCloudStorage)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void oneDrive(benchmark::State& state) {  // two requests for each object
  store<TestMSGraph>(state, [](CloudServices& services) {
    // store fills in the settings for Google's tokens. They have to be replaced before the client
    // is made from the services.
    services.settings = ServiceSettings(TestMSGraph::settings());
    return std::make_unique<MSGraph>(services, StorageLocationOptions(), false,
                                     std::make_shared<MSGraphLogin>("microsoft-refresh"));
  });
}
BENCHMARK(oneDrive)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void googleDrive(benchmark::State& state) {
  const auto open = [](CloudServices& services) {
    // The folder below starts with the same "/me" that the drive is opened with, so change both
    // together.
    const GoogleDrive::Account account{"anna@example.com", "refresh"};
    return openIdDrive(std::make_unique<GoogleDrive>(services, StorageLocationOptions(), account, "/me"),
                       services.clock);
  };
  store<TestGoogleDrive>(state, open, "/me/Kiv Backup Data");
}
BENCHMARK(googleDrive)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void pCloud(benchmark::State& state) {  // two requests for each object
  store<TestPCloud>(state, [](CloudServices& services) {
    return openIdDrive(std::make_unique<PCloud>(services, StorageLocationOptions(), "token", "api.pcloud.com"),
                       services.clock);
  });
}
BENCHMARK(pCloud)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

void amazonDrive(benchmark::State& state) {
  store<TestAmazonDrive>(state, [](CloudServices& services) {
    // The client's id and secret have to be in the settings before AmazonDrive::open gets the
    // services.
    services.settings = ServiceSettings(Json{{"amazonDrive", {{"clientId", "id"}, {"clientSecret", "secret"}}}});
    return openIdDrive(AmazonDrive::open(services, {}, "refresh", {}, nullptr).value(), services.clock);
  });
}
BENCHMARK(amazonDrive)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

// largeInPlainPosts repeats this host name in its Host header, so the two have to stay alike.
constexpr const char* kPremiumURL = "https://us.storage.kiv.test";
const KivPremiumStorage::Account kPremiumAccount{"premium-credentials", "serial"};

void kivPremium(benchmark::State& state) {
  store<TestKivPremium>(
      state,
      [](CloudServices& services) {
        return std::make_unique<KivPremiumStorage>(services, StorageLocationOptions(), kPremiumAccount, kPremiumURL);
      },
      "/bucket");
}
BENCHMARK(kivPremium)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

// --- Large objects, and a service that answers at once ---

// Eight threads each store an object of their own. `makeStore` returns the function that stores it once.
template <class MakeStore>
void storeLarge(benchmark::State& state, MakeStore makeStore) {
  constexpr int kRounds = 20;
  // This is 4,194,304 bytes. All rounds of the eight threads together send 8 * 20 * 4,194,304
  // bytes, about 671 MB, so 2 s would give 335.5 MB/s.
  constexpr size_t kSize = 4 << 20;
  const Bytes object = dataWithRandomBytesOfLength(kSize);
  for (auto _ : state) {
    CloudClock clock;
    TestCloud cloud;
    cloud.add<TestKivPremium>();
    CloudServices services{clock, {}, cloud.url()};
    // Whatever makeStore does, such as making the client or hashing the object, is done before the
    // clock starts. The function it returns is called by all threads at the same time.
    const auto storeOne = makeStore(services, object);
    const auto begin = clock.now();
    {
      std::vector<std::jthread> threads;
      for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&, i] {
          for (int round = 0; round < kRounds; ++round)
            if (!storeOne(fmt::format("object{}", i))) state.SkipWithError("an object was refused");
        });
    }
    const double seconds = (clock.now() - begin).count();
    state.SetIterationTime(seconds);
    state.counters["MB/s"] = kThreads * kRounds * kSize / 1e6 / seconds;
  }
}

void largeByKivPremium(benchmark::State& state) {
  storeLarge(state, [](CloudServices& services, const Bytes& object) {
    // The returned lambda shares ownership, which keeps the client alive after makeStore has
    // returned. The object is only referred to; it belongs to storeLarge and outlives the threads.
    auto fs = std::make_shared<KivPremiumStorage>(services, StorageLocationOptions(), kPremiumAccount, kPremiumURL);
    return [fs, &object](const std::string& name) {
      return fs->createFile(object, "/bucket/" + name, {}, {}, nullptr, nullptr).has_value();
    };
  });
}
BENCHMARK(largeByKivPremium)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(5);

// Sends the same requests as largeByKivPremium, made beforehand.
void largeInPlainPosts(benchmark::State& state) {
  storeLarge(state, [](CloudServices& services, const Bytes& object) {
    // All requests carry the same object, so one hash, made before the timing, serves them all.
    const std::string hash = MD5Hash::hashDataBase64Encode(object);
    return [&services, &object, hash](const std::string& name) {
      // The content type names the boundary that separates the parts of the body, so the header
      // and the body below have to come from the same MultipartRelated.
      const MultipartRelated upload(Json{{"name", name}});
      WriteBuffer reply;
      HTTPTransactionImpl post(services.cloudURL, "POST", reply);
      // Mind the order of setRequestHeader's arguments: the value comes first, then the name.
      for (const auto& [key, value] : HTTPHeaders{{"Host", "us.storage.kiv.test"},
                                                  {"Date", "today"},
                                                  {"X-Kiv-Command", "createFile2"},
                                                  {"X-Kiv-GCSCreds", kPremiumAccount.gcsCreds},
                                                  {"X-Kiv-ComputerSerial", kPremiumAccount.computerSerial},
                                                  {"x-kiv-request-uuid", stringWithRandomUUID()},
                                                  {"x-kiv-bucket-name", "bucket"},
                                                  {"x-kiv-relative-path", name},
                                                  {"x-kiv-content-type", upload.contentType()},
                                                  {"x-kiv-md5-base64", hash}})
        post.setRequestHeader(value, key);
      // The response code is asked for only when the transaction itself succeeded.
      return post.executeTransaction(upload.around(object)) && post.responseCode() == 200;
    };
  });
}
BENCHMARK(largeInPlainPosts)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(5);

}  // namespace
}  // namespace kiv

BENCHMARK_MAIN();
