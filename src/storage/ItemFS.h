#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Result.h"
#include "core/http/DataTransferDelegate.h"
#include "core/io/InputStream.h"
#include "platform/FileStatus.h"
#include "platform/XattrSet.h"
#include "storage/Item.h"

namespace kiv {

struct ByteRange {
  uint64_t location = 0;
  uint64_t length = 0;
};

// The one contract between the storage-independent code and every provider: objects by full path. Any number of threads
// may use one instance.
//
// - A path that does not exist fails with -2, in whatever domain. Listing a missing directory, and removing what is
//   missing, may succeed or answer -2, by provider.
// - Writing creates the directories above and replaces an existing object; the result is there whole or not at all.
// - Storage class and lock date are hints; providers without them ignore them.
// - Both delegates may be absent. The op delegate is asked before work is done.
// - What a provider lacks fails with -1 and a fixed text, which is what these defaults do.
class ItemFS {
 public:
  virtual ~ItemFS() = default;
  virtual std::string errorDomain() const = 0;

  virtual Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                     OpDelegate* opDelegate) = 0;
  virtual Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) = 0;
  // Providers that address objects by identifier refresh their cache and look again before they answer "not found".
  virtual Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                             DataTransferDelegate* dtd, OpDelegate* opDelegate) = 0;
  // Without a range, reads the whole object. Returns the number of bytes placed in the buffer: an object store may have
  // sent more than asked for, but never more than the buffer holds.
  virtual Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                               DataTransferDelegate* dtd, OpDelegate* opDelegate) = 0;
  virtual Result<Item> createFile(ByteView contents, const std::string& path,
                                  const std::optional<std::string>& storageClass, std::optional<Date> lockUntil,
                                  DataTransferDelegate* dtd, OpDelegate* opDelegate) = 0;
  virtual Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                                    OpDelegate* opDelegate) = 0;
  virtual Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) = 0;
  virtual Result<uint64_t> freeBytesAtPath(const std::string& path);  // no limit: the largest signed 64-bit value
  virtual Result<> clearItemIdCache();
  // For callers that remove what a listing lacks: makes the next listings of the directory, and of all directories
  // below it, come from the provider, not from a cache.
  virtual Result<> forgetListings(const std::string& directory);

  // Versions and locks, which only some object stores have.
  virtual Result<Bytes> contentsOfFileAtPathWithGeneration(const std::string& path, const std::string& generation,
                                                           DataTransferDelegate* dtd, OpDelegate* opDelegate);
  virtual Result<> rewriteFileAtPath(const std::string& path, const std::string& fromGeneration,
                                     std::optional<Date> lockUntil, OpDelegate* opDelegate);
  virtual Result<> recoverDeletedFileAtPath(const std::string& path, const std::string& versionIds,
                                            OpDelegate* opDelegate);
  virtual Result<bool> isObjectLockEnabledForPath(const std::string& path);
  virtual Result<> lockFileAtPath(const std::string& path, Date until, OpDelegate* opDelegate);

  // Whether the provider still accepts the login. Refused: false, with the provider's own error in `refusal`.
  virtual Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal);

  // For reading a user's own files, which only folders support. Nothing calls these functions so far.
  virtual Result<std::vector<std::string>> itemNamesInDirectory(const std::string& path);
  virtual Result<FileStatus> lstatPath(const std::string& path);
  virtual Result<std::optional<std::string>> aclTextForPath(const std::string& path);
  virtual Result<XattrSet> xattrSetForPath(const std::string& path);
  virtual Result<std::string> readlinkAtPath(const std::string& path);
  virtual Result<std::unique_ptr<InputStream>> openPath(const std::string& path);

 protected:
  std::unexpected<Error> unsupported(std::string text) const { return fail(errorDomain(), -1, std::move(text)); }
  // For providers whose listings have no deleted items.
  Result<> refuseDeletedItems(bool includeDeletedItems) const;
  // For providers with tokens: tests the token by listing the directory. Errors with `refusalCodes` mean a refused
  // login.
  Result<bool> testTokenByListing(const std::string& path, std::initializer_list<int64_t> refusalCodes,
                                  std::optional<Error>& refusal);
};

}  // namespace kiv
