#include "kivagent/management/ProSync.h"

#include "kivagent/management/ProGroup.h"
#include "kivagent/management/TestManagement.h"

namespace kiv {
namespace {

using ProSyncTest = TestManagement;

TEST_F(ProSyncTest, begins_a_cycle_when_somebody_waits_for_it) {
  ProSync sync(*server_, [] {});
  EXPECT_FALSE(sync.waitForNextCycle());
  valueOf(sync.start());
  valueOf(sync.start());
  const auto begin = std::chrono::steady_clock::now();
  for (int i = 0; i < 4; ++i) valueOf(sync.waitForNextCycle());
  status_ = 400;
  EXPECT_FALSE(sync.waitForNextCycle());
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(4));
  EXPECT_TRUE(sync.stop(std::chrono::seconds(1)));
  EXPECT_FALSE(sync.start());
}

TEST_F(ProSyncTest, stops_in_the_middle_of_a_request) {
  delay_ = std::chrono::seconds(3);
  ProSync sync(*server_, [] {});
  valueOf(sync.start());
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_TRUE(sync.stop(std::chrono::milliseconds(1500)));
}

TEST_F(ProSyncTest, a_computer_without_credentials_stays_unknown) {
  std::filesystem::remove(server_->constants.applicationSupportDir + "/computerKeys.json");
  ProSync sync(*server_, [] {});
  for (const auto& [id, key] : {std::pair("", ""), {"key 1", "not a key"}})
    EXPECT_FALSE(setProGroup(*server_, sync, id, key));
  EXPECT_FALSE(server_->identity.isManaged());
  EXPECT_TRUE(request_.is_null());
}

}  // namespace
}  // namespace kiv
