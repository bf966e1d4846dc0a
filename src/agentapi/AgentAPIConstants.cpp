/*
 * Reads the key file anew at every call, and falls back to deriving a key from the password when
 * the file gives none.
 */
#include "agentapi/AgentAPIConstants.h"

#include <algorithm>
#include <filesystem>

#include "core/crypto/Encoding.h"
#include "core/io/Files.h"

namespace kiv {

std::optional<SecretBytes> AgentAPIConstants::readClientKey() const {
  const auto content = contentsOfFile(clientKeyPath);
  if (!content) return {};
  constexpr std::string_view space = " \t\r\n\v\f";
  std::string_view text = textOf(*content);
  // For a text of nothing but space, find_first_not_of() gives npos, which min() turns into the
  // text's length. In the next line npos + 1 is 0, so the text stays empty and fails the check of
  // its length.
  text.remove_prefix(std::min(text.find_first_not_of(space), text.size()));
  text = text.substr(0, text.find_last_not_of(space) + 1);
  const Bytes key = decodeBase64(text);
  // The decoder is lenient. A damaged key must not pass for another one.
  if (key.size() != 64 || encodeBase64(key) != text) return {};
  return secretBytes(key);
}

bool AgentAPIConstants::clientKeyExistsButIsUnreadable() const {
  // With an error code, exists() returns false on failure instead of throwing.
  std::error_code ignored;
  return std::filesystem::exists(clientKeyPath, ignored) && !readClientKey();
}

Result<APIAuthenticator> AgentAPIConstants::clientAPIAuthenticatorForAppPassword(std::string_view appPassword) const {
  if (appPassword == settings::kDefaultAppPassword)
    if (const auto key = readClientKey()) return APIAuthenticator::withDerivedAppPassword(*key);
  return APIAuthenticator::withAppPassword(appPassword);
}

}  // namespace kiv
