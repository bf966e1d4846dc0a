/*
 * Supplies the region tables that the templates in the header search, and estimates storage prices
 * for AWS. Each provider's regions() hands out a view of its own constant table, and the lookups
 * by name and by host return pointers to rows in it. The same region name can stand in several
 * tables for different places, so a lookup must go through the type of the right provider.
 */
#include "model/S3Regions.h"

#include <utility>

namespace kiv {

// The second value of a row is the monthly price of a GB in the STANDARD class. Rows without one
// take the default of 0.025 from the header.
std::span<const AWSRegion> AWSRegion::regions() {
  // Static, because the span and the pointers that lookups return must outlive the call. A display
  // name needs " (" and a closing bracket as its last character: shortDisplayName cuts at these
  // places without checking.
  static constexpr AWSRegion kRegions[] = {
      {{"us-east-1", "US East (N. Virginia)"}, 0.023},
      {{"us-east-2", "US East (Ohio)"}, 0.023},
      {{"us-west-1", "US West (N. California)"}, 0.026},
      {{"us-west-2", "US West (Oregon)"}, 0.023},
      {{"ca-central-1", "Canada (Central)"}},
      {{"ca-west-1", "Canada West (Calgary)"}},
      {{"mx-central-1", "Mexico (Central)"}},
      {{"sa-east-1", "South America (São Paulo)"}, 0.0405},
      {{"eu-west-1", "Europe (Ireland)"}, 0.023},
      {{"eu-west-2", "Europe (London)"}, 0.024},
      {{"eu-west-3", "Europe (Paris)"}, 0.024},
      {{"eu-central-1", "Europe (Frankfurt)"}, 0.0245},
      {{"eu-central-2", "Europe (Zurich)"}, 0.027},
      {{"eu-north-1", "Europe (Stockholm)"}, 0.023},
      {{"eu-south-1", "Europe (Milan)"}, 0.024},
      {{"eu-south-2", "Europe (Spain)"}, 0.023},
      {{"af-south-1", "Africa (Cape Town)"}, 0.0274},
      {{"me-south-1", "Middle East (Bahrain)"}},
      {{"me-central-1", "Middle East (UAE)"}},
      {{"il-central-1", "Israel (Tel Aviv)"}},
      {{"ap-south-1", "Asia Pacific (Mumbai)"}},
      {{"ap-south-2", "Asia Pacific (Hyderabad)"}},
      {{"ap-southeast-1", "Asia Pacific (Singapore)"}},
      {{"ap-southeast-2", "Asia Pacific (Sydney)"}},
      {{"ap-southeast-3", "Asia Pacific (Jakarta)"}},
      {{"ap-southeast-4", "Asia Pacific (Melbourne)"}},
      {{"ap-southeast-5", "Asia Pacific (Malaysia)"}},
      {{"ap-southeast-6", "Asia Pacific (New Zealand)"}},
      {{"ap-southeast-7", "Asia Pacific (Thailand)"}},
      {{"ap-northeast-1", "Asia Pacific (Tokyo)"}},
      {{"ap-northeast-2", "Asia Pacific (Seoul)"}},
      {{"ap-northeast-3", "Asia Pacific (Osaka)"}},
      {{"ap-east-1", "Asia Pacific (Hong Kong)"}},
      {{"ap-east-2", "Asia Pacific (Taipei)"}},
  };
  return kRegions;
}

// Scales the region's standard price by the ratio of the class to STANDARD in us-east-1. GLACIER
// in sa-east-1 gives 0.0036 / 0.023 * 0.0405, about 0.0063.
double AWSRegion::dollarsPerGBForStorageClass(std::string_view storageClass) const {
  // Prices in us-east-1. In other regions, all classes are taken to cost more or less in the same proportion.
  static constexpr std::pair<std::string_view, double> kPrices[] = {
      {"STANDARD", 0.023},   {"STANDARD_IA", 0.0125},   {"ONEZONE_IA", 0.01},      {"GLACIER", 0.0036},
      {"GLACIER_IR", 0.004}, {"DEEP_ARCHIVE", 0.00099}, {"GLACIER_VAULT", 0.0036},
  };
  // STANDARD must stay the first entry, since its price is the divisor. For STANDARD itself the
  // ratio is 1, which leaves the region's own price.
  for (const auto& [name, price] : kPrices)
    if (name == storageClass) return price / kPrices[0].second * standardDollarsPerGB;
  // Names are compared exactly, so "standard" in lower case ends here too.
  return 0;
}

// "eu-west-2" is Paris here but London at AWS. Short names are not unique: us-east-1 and us-east-2
// both shorten to "N. Virginia".
std::span<const WasabiRegion> WasabiRegion::regions() {
  // The us-east-1 row also serves the host without a region, "s3.wasabisys.com", which
  // regionWithHostname maps to that name.
  static constexpr WasabiRegion kRegions[] = {
      {{"us-east-1", "US East 1 (N. Virginia)"}},
      {{"us-east-2", "US East 2 (N. Virginia)"}},
      {{"us-central-1", "US Central 1 (Texas)"}},
      {{"us-west-1", "US West 1 (Oregon)"}},
      {{"ca-central-1", "Canada Central 1 (Toronto)"}},
      {{"eu-central-1", "EU Central 1 (Amsterdam)"}},
      {{"eu-central-2", "EU Central 2 (Frankfurt)"}},
      {{"eu-west-1", "EU West 1 (London)"}},
      {{"eu-west-2", "EU West 2 (Paris)"}},
      {{"eu-south-1", "EU South 1 (Milan)"}},
      {{"ap-northeast-1", "AP Northeast 1 (Tokyo)"}},
      {{"ap-northeast-2", "AP Northeast 2 (Osaka)"}},
      {{"ap-southeast-1", "AP Southeast 1 (Singapore)"}},
      {{"ap-southeast-2", "AP Southeast 2 (Sydney)"}},
  };
  return kRegions;
}

// These hosts start with "cos.", as in "cos.ap-tokyo.myqcloud.com". There is no us-east-1, so a
// host without a region finds nothing.
std::span<const TencentCloudStorageRegion> TencentCloudStorageRegion::regions() {
  // The inner braces fill the S3Region base, which holds both names. This type adds no fields of
  // its own.
  static constexpr TencentCloudStorageRegion kRegions[] = {
      {{"ap-beijing", "Asia Pacific (Beijing)"}},
      {{"ap-nanjing", "Asia Pacific (Nanjing)"}},
      {{"ap-shanghai", "Asia Pacific (Shanghai)"}},
      {{"ap-guangzhou", "Asia Pacific (Guangzhou)"}},
      {{"ap-chengdu", "Asia Pacific (Chengdu)"}},
      {{"ap-chongqing", "Asia Pacific (Chongqing)"}},
      {{"ap-hongkong", "Asia Pacific (Hong Kong)"}},
      {{"ap-singapore", "Asia Pacific (Singapore)"}},
      {{"ap-mumbai", "Asia Pacific (Mumbai)"}},
      {{"ap-jakarta", "Asia Pacific (Jakarta)"}},
      {{"ap-seoul", "Asia Pacific (Seoul)"}},
      {{"ap-bangkok", "Asia Pacific (Bangkok)"}},
      {{"ap-tokyo", "Asia Pacific (Tokyo)"}},
      {{"na-siliconvalley", "North America (Silicon Valley)"}},
      {{"na-ashburn", "North America (Ashburn)"}},
      {{"na-toronto", "North America (Toronto)"}},
      {{"sa-saopaulo", "South America (São Paulo)"}},
      {{"eu-frankfurt", "Europe (Frankfurt)"}},
      {{"eu-moscow", "Europe (Moscow)"}},
  };
  return kRegions;
}

}  // namespace kiv
