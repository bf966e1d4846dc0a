/*
 * Reads and writes the location of a stored blob, in the binary form of trees and as JSON. The
 * identifier is handled apart from the other fields, since its absence is a failure in both forms,
 * while the rest passes through one list of fields. Only the binary reader has limits for offset
 * and length.
 */
#include "backupset/format/BlobLoc.h"

#include "backupset/format/JSONFields.h"
#include "backupset/format/TreeIO.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "BlobLocErrorDomain";
constexpr uint64_t kLargestValue = 1'000'000'000;

// Visits the fields after the identifier, in stored order.
void fields(auto& loc, auto&& visit) {
  visit("isPacked", loc.isPacked);
  visit("isLargePack", loc.isLargePack, 2);
  visit("relativePath", loc.relativePath);
  visit("offset", loc.offset);
  visit("length", loc.length);
  visit("stretchEncryptionKey", loc.stretchEncryptionKey);
  visit("compressionType", loc.compressionType);
}

Result<BlobLoc> startWith(std::optional<std::string> identifier) {
  if (!identifier) {
    LOG_ERROR("missing blob identifier!");
    return fail(kErrorDomain, -1, "missing blob identifier");
  }
  BlobLoc loc;
  loc.blobIdentifier = *std::move(identifier);
  return loc;
}

}  // namespace

std::string BlobLoc::description() const {
  // With offset 10 and length 5 the range reads 10-15, its end being exclusive.
  return fmt::format("<{} {}:{}-{}{}>", blobIdentifier, *relativePath, offset, offset + length,
                     isLargePack ? ",largepacked"
                     : isPacked  ? ",packed"
                                 : "");
}

Result<BlobLoc> BlobLoc::read(TreeInput& from) {
  auto identifier = TRY(StringIO::read(from.stream));
  BlobLoc loc = TRY(startWith(std::move(identifier)));
  fields(loc, from);
  // A visitor returns nothing, so the failure of a field is kept in from.error and must be looked
  // at before the values are used.
  if (from.error) return fail(*from.error);
  if (loc.offset > kLargestValue) return fail(kErrorDomain, -1, "absurd offset value in BlobLoc");
  if (loc.length > kLargestValue) return fail(kErrorDomain, -1, "absurd length value in BlobLoc");
  return loc;
}

void BlobLoc::write(Bytes& to) const {
  StringIO::write(blobIdentifier, to);
  fields(*this, TreeOutput{to});
}

Result<BlobLoc> BlobLoc::fromJSON(const Json& json) {
  BlobLoc loc = TRY(startWith(json::text(json, "blobIdentifier")));
  // Missing keys replace the defaults of the struct: stretchEncryptionKey becomes false and
  // compressionType kNone.
  fields(loc, ReadFromJSON{json});
  return loc;
}

Json BlobLoc::toJSON() const {
  Json json = {{"blobIdentifier", blobIdentifier}};
  fields(*this, WriteToJSON{json});
  return json;
}

}  // namespace kiv
