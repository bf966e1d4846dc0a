/*
 * Hashes each block of 4 MiB, the last of which may be shorter, and then the joined digests: 5 MiB
 * give two digests, 64 bytes to hash.
 */
#include "core/crypto/DropboxHash.h"

#include <algorithm>

#include "core/crypto/Encoding.h"
#include "core/crypto/SHA256Hash.h"

namespace kiv {

std::string DropboxHash::hashData(ByteView data) {
  constexpr size_t kBlock = 4 << 20;
  Bytes digests;
  for (; !data.empty(); data = data.subspan(std::min(kBlock, data.size()))) {
    const Bytes digest = SHA256Hash::hashData(data.first(std::min(kBlock, data.size())));
    digests.insert(digests.end(), digest.begin(), digest.end());
  }
  return hexStringWithData(SHA256Hash::hashData(digests));
}

}  // namespace kiv
