// The stand-in for the cloud providers as a program, for whole agents (KIV_CLOUD_URL) and other clients:
//
//   testcloud PORT
//
// It says "ready", and runs until it is killed. What can be asked of it while it runs: storage/cloud/TestCloud.h.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "storage/amazondrive/TestAmazonDrive.h"
#include "storage/b2/TestB2.h"
#include "storage/cloud/TestGoogleTokens.h"
#include "storage/dropbox/TestDropbox.h"
#include "storage/googlecloud/TestGoogleCloudStorage.h"
#include "storage/googledrive/TestGoogleDrive.h"
#include "storage/kivpremium/TestKivPremium.h"
#include "storage/msgraph/TestMSGraph.h"
#include "storage/pcloud/TestPCloud.h"

int main(int argc, char** argv) {
  using namespace kiv;
  if (argc != 2) return std::fprintf(stderr, "usage: testcloud PORT\n"), 2;
  TestCloud cloud(static_cast<uint16_t>(std::atoi(argv[1])));
  cloud.add<TestDropbox>();
  cloud.add<TestB2>();
  cloud.add<TestGoogleCloudStorage>();
  cloud.add<TestMSGraph>();
  cloud.add<TestGoogleTokens>();
  cloud.add<TestGoogleDrive>().addSharedDrive("Team");
  cloud.add<TestPCloud>();
  cloud.add<TestAmazonDrive>();
  cloud.add<TestKivPremium>();
  std::puts("ready");
  std::fflush(stdout);
  for (;;) ::pause();
}
