#pragma once

#include <utility>

#include "core/crypto/Decryptor.h"
#include "core/crypto/Encryptor.h"

namespace kiv {

using Cryptors = std::pair<std::unique_ptr<Encryptor>, std::unique_ptr<Decryptor>>;

// Makes the encryptor and decryptor of a key set. Takes the result of opening the set, and hands its error up:
//   std::tie(encryptor, decryptor) = TRY(cryptorsFor(openPlanKeySet(...)));
inline Result<Cryptors> cryptorsFor(Result<KeySet> opened) {
  if (!opened) return fail(std::move(opened).error());
  const auto keySet = std::make_shared<const KeySet>(*std::move(opened));
  auto encryptor = TRY(Encryptor::create(keySet));
  auto decryptor = TRY(Decryptor::create(keySet));
  return Cryptors(std::move(encryptor), std::move(decryptor));
}

}  // namespace kiv
