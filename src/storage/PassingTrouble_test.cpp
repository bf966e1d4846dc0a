/*
 * Sorts sample errors into those that may pass and those that won't, as isPassingTrouble() must
 * see them.
 */
#include "storage/PassingTrouble.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "core/base/ZoLog.h"

namespace kiv {
namespace {

TEST(PassingTrouble, IsNoDamage) {
  // The status lies in the details and the code is -51002, so the numeric checks for 5xx don't
  // match and isTransientError() and isRefusalByS3() decide.
  const auto s3 = [](int64_t status, const char* code) {
    return Error("S3ServiceErrorDomain", -51002, {{"HTTPStatusCode", status}, {"AmazonCode", code}});
  };
  for (const Error& error : {Error("PCloudErrorDomain", 503, ""), Error("GoogleJWTErrorDomain", 500, ""),
                             Error("GoogleDriveErrorDomain", 429, ""), Error("KPSRequestErrorDomain", 503, ""),
                             Error("UNCVolumeErrorDomain", code::kConnectionLost, ""),
                             Error("LocalItemFSErrorDomain", code::kNotMounted, ""), s3(503, ""), s3(400, "SlowDown")})
    EXPECT_TRUE(isPassingTrouble(error)) << fmt::format("{}", error);
  // 404 is neither 408 nor 429 and lies below 500.
  for (const Error& error : {Error("PCloudErrorDomain", 404, ""), Error("DecryptorErrorDomain", code::kDamaged, ""),
                             posixError(EIO, ""), s3(403, "AccessDenied")})
    EXPECT_FALSE(isPassingTrouble(error)) << fmt::format("{}", error);
}

}  // namespace
}  // namespace kiv
