#pragma once

#include "storage/ItemFSContract.h"
#include "storage/cloud/CloudClient.h"
#include "storage/cloud/TestCloud.h"
#include "storage/cloud/TestCloudClock.h"

namespace kiv {

// A place for the contract suite at a provider's stand-in. The provider says how it is opened, and where.
template <class Service>
class TestCloudPlace : public ItemFSPlace {
 public:
  ~TestCloudPlace() override { EXPECT_THAT(service.store.leftovers(), testing::IsEmpty()); }
  bool disturbNextWrite() override {
    cloud.fail({.on = service.uploads(), .kind = TestCloudFault::Kind::cutAfter});
    return true;
  }

  TestCloudClock clock;
  TestCloud cloud;
  Service& service = cloud.template add<Service>();
  CloudServices services{clock, {}, cloud.url()};
};

}  // namespace kiv
