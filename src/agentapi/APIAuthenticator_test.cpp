#include "agentapi/APIAuthenticator.h"

#include <gtest/gtest.h>

#include "core/crypto/Encoding.h"

namespace kiv {
namespace {

TEST(APIAuthenticatorTest, DerivesTheKeyThatClientsDerive) {
  if (settings::kApiKeySalt != "b46f996d7b38d36b") GTEST_SKIP() << "built with another salt";
  EXPECT_EQ(hexStringWithData(APIAuthenticator::withAppPassword("a secret")->derivedAppPassword()),
            "c12439fa18324c12f4299bb5cd8b6f5671f089b2bd4559a13edf69411687544123574fb938475fe99da5f4b7d0ec3f54"
            "5a7793a888ecfac1f4fb614b0edce687");
}

}  // namespace
}  // namespace kiv
