// Eight threads store 1,000 objects of 100 KB at each cloud provider's stand-in, whose replies take 50 ms. Beside the
// time stands how many times it is that of one request for each object.
#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>

#include "core/crypto/Random.h"
#include "storage/cloud/CloudClient.h"
#include "storage/dropbox/Dropbox.h"
#include "storage/dropbox/TestDropbox.h"

namespace kiv {
namespace {

constexpr int kThreads = 8, kObjects = 1'000;
constexpr std::chrono::milliseconds kDelay(50);

// `Open` makes the provider's item file system.
template <class Service, class Open>
void store(benchmark::State& state, Open open) {
  const Bytes object = dataWithRandomBytesOfLength(100'000);
  double seconds = 0;
  for (auto _ : state) {
    CloudClock clock;
    TestCloud cloud;
    cloud.add<Service>();
    CloudServices services{clock, {}, cloud.url()};
    const std::unique_ptr<ItemFS> fs = open(services);
    if (!fs->createFile(object, "/Kiv Backup Data/first", {}, {}, nullptr, nullptr)) state.SkipWithError("refused");
    cloud.delay = kDelay;
    std::atomic<int> next = 0;
    const auto begin = clock.now();
    {
      std::vector<std::jthread> threads;
      for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
          for (int number; (number = next++) < kObjects;)
            if (!fs->createFile(object, fmt::format("/Kiv Backup Data/{}", number), {}, {}, nullptr, nullptr))
              state.SkipWithError("an object was refused");
        });
    }
    seconds = (clock.now() - begin).count();
    state.SetIterationTime(seconds);
  }
  state.counters["times one request"] = seconds / (kObjects * std::chrono::duration<double>(kDelay).count() / kThreads);
}

void dropbox(benchmark::State& state) {
  store<TestDropbox>(state, [](CloudServices& services) {
    return std::make_unique<Dropbox>(services, StorageLocationOptions(), "token");
  });
}
BENCHMARK(dropbox)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(1);

}  // namespace
}  // namespace kiv

BENCHMARK_MAIN();
