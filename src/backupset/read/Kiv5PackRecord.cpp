#include "backupset/read/Kiv5PackRecord.h"

#include <fmt/format.h>

#include "core/io/FieldIO.h"

namespace kiv {

bool isPackOfVersion5(std::string_view relativePath) {
  constexpr std::string_view kDirectory = "/packsets/", kEnding = ".pack";
  constexpr size_t kNameLength = 40 + kEnding.size();
  const size_t name = relativePath.rfind('/') + 1;
  return relativePath.ends_with(kEnding) && relativePath.size() - name == kNameLength &&
         relativePath.contains(kDirectory);
}

bool isInPackOfVersion5(const BlobLoc& blobLoc) {
  return blobLoc.isPacked && isPackOfVersion5(*blobLoc.relativePath);
}

Result<uint64_t> dataOffsetOfPackRecord(uint64_t offset, uint64_t dataLength,
                                        const std::function<Result<>(uint64_t offset, ByteSpan into)>& read) {
  constexpr uint64_t kLongestText = 1 << 20;
  Bytes usual{0, 0}, header(kPackRecordHeaderLength);
  IntegerIO::writeUInt64(dataLength, usual);
  TRY(read(offset, header));
  if (header == usual) return offset + kPackRecordHeaderLength;

  const auto noRecord = [&] {
    return fail("PackSetErrorDomain", kNoPackRecord, fmt::format("invalid pack index entry offset -- {}", offset));
  };
  const auto number = [&](uint64_t at) -> Result<uint64_t> {
    Bytes bytes(8);
    TRY(read(at, bytes));
    DataInputStream stream(bytes);
    return IntegerIO::readUInt64(stream);
  };
  uint64_t at = offset;
  for (int text = 0; text < 2; ++text) {
    uint8_t isPresent = 0;
    TRY(read(at++, {&isPresent, 1}));
    if (!isPresent) continue;
    const uint64_t length = TRY(number(at));
    if (length > kLongestText) return noRecord();
    at += 8 + length;
  }
  if (TRY(number(at)) != dataLength) return noRecord();
  return at + 8;
}

}  // namespace kiv
