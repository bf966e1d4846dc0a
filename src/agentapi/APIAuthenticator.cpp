#include "agentapi/APIAuthenticator.h"

#include "core/crypto/Encoding.h"
#include "core/crypto/KeyDerivation.h"

namespace kiv {

Result<APIAuthenticator> APIAuthenticator::withAppPassword(std::string_view appPassword) {
  const auto salt = hexStringToData(settings::kApiKeySalt);
  if (!salt || salt->size() != 8) return fail(errorDomain, -1, "error deriving key from app password");
  return APIAuthenticator(pbkdf2(Digest::Kind::sha1, appPassword, *salt, 200'000, 64));
}

}  // namespace kiv
