/*
 * Feeds a length-limited stream of the file to an MD5 digest and returns the result as hex.
 */
#include "core/crypto/MD5Hash.h"

#include "core/io/FileInputStream.h"

namespace kiv {

Result<std::string> MD5Hash::hashFile(const std::string& path, uint64_t length) {
  FileInputStream file(path, 0, length);
  Digest digest(Digest::Kind::md5);
  TRY(digest.update(file));
  return hexStringWithData(digest.finish());
}

}  // namespace kiv
