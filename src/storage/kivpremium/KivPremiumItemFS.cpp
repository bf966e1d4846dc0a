#include "storage/kivpremium/KivPremiumItemFS.h"

#include <algorithm>

#include "core/base/ZoLog.h"
#include "online/KivService.h"

namespace kiv {

Result<ItemsByName> KivPremiumItemFS::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                             OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  return storage_.itemsByNameInDirectory(path, opDelegate);
}

Result<Item> KivPremiumItemFS::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return storage_.itemAtPath(path, opDelegate);
}

Result<Bytes> KivPremiumItemFS::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                                     OpDelegate* opDelegate) {
  return storage_.contentsOfRange({}, path, opDelegate);
}

Result<uint64_t> KivPremiumItemFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                       ByteSpan buffer, DataTransferDelegate*, OpDelegate* opDelegate) {
  if (range && range->length > buffer.size())
    return unsupported(fmt::format("range of {} bytes for a buffer of {}", range->length, buffer.size()));
  const Bytes contents = TRY(storage_.contentsOfRange(range, path, opDelegate));
  const size_t count = std::min(contents.size(), buffer.size());
  std::copy_n(contents.begin(), count, buffer.begin());
  return count;
}

Result<Item> KivPremiumItemFS::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                          std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return storage_.createFile(contents, path, dtd, opDelegate);
}

Result<> KivPremiumItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                                            OpDelegate* opDelegate) {
  return storage_.removeFileAtPath(path, opDelegate);
}

Result<bool> KivPremiumItemFS::oauthTokenIsValidAtPath(const std::string&, std::optional<Error>& refusal) {
  const auto status = KivService(settings_).checkComputerStatus(account_.gcsCreds, account_.computerSerial);
  if (!status) LOG_ERROR("checkComputerStatus error: {}", status.error().description());
  if (!status || *status != "removed") return true;
  refusal = Error(errorDomain(), -26, "This computer was removed from the Kiv Premium subscription.");
  return false;
}

}  // namespace kiv
