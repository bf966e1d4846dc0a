#include "storage/ItemFS.h"

#include <algorithm>
#include <limits>

namespace kiv {

Result<> ItemFS::refuseDeletedItems(bool includeDeletedItems) const {
  if (includeDeletedItems) return unsupported("includeDeletedItems not supported for this storage type");
  return {};
}

Result<uint64_t> ItemFS::freeBytesAtPath(const std::string&) {
  return std::numeric_limits<int64_t>::max();
}
Result<> ItemFS::clearItemIdCache() {
  return {};
}
Result<> ItemFS::forgetListings(const std::string&) {
  return {};
}

Result<Bytes> ItemFS::contentsOfFileAtPathWithGeneration(const std::string&, const std::string&, DataTransferDelegate*,
                                                         OpDelegate*) {
  return unsupported("generation-aware read not supported for this storage type");
}
Result<> ItemFS::rewriteFileAtPath(const std::string&, const std::string&, std::optional<Date>, OpDelegate*) {
  return unsupported("rewrite not supported for this storage type");
}
Result<> ItemFS::recoverDeletedFileAtPath(const std::string&, const std::string&, OpDelegate*) {
  return unsupported("recover not supported for this storage type");
}
Result<bool> ItemFS::isObjectLockEnabledForPath(const std::string&) {
  return false;
}
Result<> ItemFS::lockFileAtPath(const std::string&, Date, OpDelegate*) {
  return unsupported("object lock not available");
}

Result<bool> ItemFS::oauthTokenIsValidAtPath(const std::string&, std::optional<Error>&) {
  return true;
}

Result<bool> ItemFS::testTokenByListing(const std::string& path, std::initializer_list<int64_t> refusalCodes,
                                        std::optional<Error>& refusal) {
  const auto items = itemsByNameInDirectory(path, false, nullptr);
  if (items) return true;
  if (std::ranges::find(refusalCodes, items.error().code()) == refusalCodes.end()) return fail(items.error());
  refusal = items.error();
  return false;
}

Result<std::vector<std::string>> ItemFS::itemNamesInDirectory(const std::string&) {
  return unsupported("itemNamesInDirectory not available");
}
Result<FileStatus> ItemFS::lstatPath(const std::string&) {
  return unsupported("lstat not available");
}
Result<std::optional<std::string>> ItemFS::aclTextForPath(const std::string&) {
  return unsupported("aclTextForPath not available");
}
Result<XattrSet> ItemFS::xattrSetForPath(const std::string&) {
  return unsupported("xattrSetForPath not available");
}
Result<std::string> ItemFS::readlinkAtPath(const std::string&) {
  return unsupported("readlinkAtPath not available");
}
Result<std::unique_ptr<InputStream>> ItemFS::openPath(const std::string&) {
  return unsupported("openPath not available");
}

}  // namespace kiv
