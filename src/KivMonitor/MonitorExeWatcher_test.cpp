/*
 * Installs small shell scripts in place of a program and checks that the watcher tells of another
 * version, but not of the same one again.
 */
#include "KivMonitor/MonitorExeWatcher.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "core/base/TestRoot.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

TEST(MonitorExeWatcherTest, TellsOfAnotherVersionOnly) {
  const std::string exe = kTestRoot.directory + "/program", asked = kTestRoot.directory + "/asked";
  const auto install = [&](std::string_view version) {
    // Prints the version and also notes it in `asked`, which shows the test that the watcher ran
    // the script.
    const std::string script = fmt::format("#!/bin/sh\necho {}\necho {} >>{}\n", version, version, asked);
    ASSERT_TRUE(writeAtomically(exe, bytesOf(script), 0755));
  };
  install("7.1");
  MainQueue queue, requests;
  std::promise<void> changed;
  auto change = changed.get_future();
  MonitorExeWatcher watcher(
      queue, requests, exe, [&] { changed.set_value(); }, "7.1");
  const std::jthread a([&] { queue.run(); }), b([&] { requests.run(); });

  install("7.1");
  while (!contentsOfFile(asked)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  // The comparison may post the callback to `queue`, so `requests` has to be through first and
  // `queue` after it.
  requests.runAndWait([] {});  // waits until the version was compared
  queue.runAndWait([] {});
  EXPECT_EQ(change.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  install("7.2");
  EXPECT_EQ(change.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  requests.stop();
  queue.stop();
}

}  // namespace
}  // namespace kiv
