/*
 * Checks the region lookups by host and by name, the short names, the price estimate, and how a
 * storage location describes its region. The cases are tables of inputs and expected texts, in
 * which an empty text stands for no region.
 */
#include "model/S3Regions.h"

#include <gtest/gtest.h>

#include "model/StorageLocation.h"

namespace kiv {
namespace {

// Turns null into an empty text, so that a failure prints names instead of addresses.
template <class Region>
std::string nameOf(const Region* region) {
  return region ? std::string(region->regionName) : "";
}

TEST(S3Regions, AreKnownByTheirHosts) {
  // Compares addresses, so the lookup must return the very row of the table. s3Hostname uses just
  // the first host start, "s3."; the other forms follow below.
  for (const auto& region : AWSRegion::regions())
    EXPECT_EQ(AWSRegion::regionWithHostname(region.s3Hostname()), &region) << region.regionName;
  // For the dualstack host, "s3." matches first and leaves "dualstack.ap-east-1", which is no
  // region. The search must then go on to the longer start.
  const std::pair<const char*, const char*> hosts[] = {
      {"s3.amazonaws.com", "us-east-1"},
      {"s3-eu-west-1.amazonaws.com", "eu-west-1"},
      {"s3.dualstack.ap-east-1.amazonaws.com", "ap-east-1"},
      {"S3.EU-West-1.amazonaws.com", "eu-west-1"},
      {"s3.moon-1.amazonaws.com", ""},
      {"s3.eu-west-1.amazonaws.com.example.org", ""},
      {"s3.eu-west-1.wasabisys.com", ""},
  };
  for (const auto& [host, name] : hosts) EXPECT_EQ(nameOf(AWSRegion::regionWithHostname(host)), name) << host;
  EXPECT_EQ(nameOf(WasabiRegion::regionWithHostname("s3.wasabisys.com")), "us-east-1");
  EXPECT_EQ(nameOf(TencentCloudStorageRegion::regionWithHostname("cos.eu-moscow.myqcloud.com")), "eu-moscow");
  // Without its suffix this host is "s3", which stands for us-east-1, a region that this table
  // lacks.
  EXPECT_EQ(TencentCloudStorageRegion::regionWithHostname("s3.myqcloud.com"), nullptr);
}

TEST(S3Regions, HaveShortNamesAndPrices) {
  const std::pair<const char*, const char*> names[] = {
      {"us-east-1", "N. Virginia"}, {"ca-central-1", "Canada"}, {"mx-central-1", "Mexico"}, {"ca-west-1", "Calgary"}};
  for (const auto& [name, shortName] : names) EXPECT_EQ(AWSRegion::regionWithName(name)->shortDisplayName(), shortName);
  const AWSRegion& saoPaulo = *AWSRegion::regionWithName("sa-east-1");
  EXPECT_DOUBLE_EQ(saoPaulo.dollarsPerGBForStorageClass("STANDARD"), 0.0405);
  // The code divides before it multiplies, so the last bits may differ from this product.
  // EXPECT_DOUBLE_EQ tolerates that.
  EXPECT_DOUBLE_EQ(saoPaulo.dollarsPerGBForStorageClass("GLACIER"), 0.0036 * 0.0405 / 0.023);
}

TEST(S3Regions, DescribeStorageLocations) {
  // Type, host, region name and expected description. Where no table applies or the region is
  // unknown, the name comes back unchanged, as for "moon-1" and for a server outside AWS.
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"s3", "s3.eu-west-1.amazonaws.com", "eu-west-1", "Europe (Ireland)"},
      {"s3", "s3.moon-1.amazonaws.com", "moon-1", "moon-1"},
      {"s3", "minio.example.org", "eu-west-1", "eu-west-1"},
      {"wasabi", "", "eu-west-1", "EU West 1 (London)"},
      {"wasabi", "", "eu-west-9", "eu-west-9"},
      {"tencent", "", "ap-tokyo", "Asia Pacific (Tokyo)"},
      {"storj", "", "us-east-1", "us-east-1"},
  };
  for (const auto& [type, host, region, description] : cases) {
    StorageLocation location;
    location.providerType = type;
    location.hostname = host;
    location.regionName = region;
    EXPECT_EQ(location.regionDescription(), description) << type << host;
  }
  EXPECT_EQ(StorageLocation{.providerType = "wasabi"}.regionDescription(), std::nullopt);
}

}  // namespace
}  // namespace kiv
