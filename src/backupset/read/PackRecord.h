#pragma once

#include <functional>
#include <string_view>

#include "backupset/format/BlobLoc.h"
#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// Packs of version 5 have records, in front of whose data stand two texts, which nearly all of them lack, and the
// length (StringIO, DataIO). An index knows where a record begins; locations count these 10 bytes for what is in front,
// and are wrong where there are texts.

inline constexpr uint64_t kPackRecordHeaderLength = 10;

// As a path at the storage location: .../packsets/{bucket}-{trees or blobs}/{40 digits}.pack
bool isPackOfVersion5(std::string_view relativePath);
bool isInPackOfVersion5(const BlobLoc& blobLoc);

inline constexpr int64_t kNoPackRecord = -29;  // the index is wrong

// Where the data begins of the record at this offset. Fails with that code when there is none with so much data. `read`
// gives bytes of the pack.
Result<uint64_t> dataOffsetOfPackRecord(uint64_t offset, uint64_t dataLength,
                                        const std::function<Result<>(uint64_t offset, ByteSpan into)>& read);

}  // namespace kiv
