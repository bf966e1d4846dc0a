#pragma once

#include <functional>
#include <string_view>

#include "backupset/format/BlobLoc.h"
#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// Packs of version 5 consist of records: two texts (StringIO), which nearly all records lack, and the data with its
// length (DataIO). An index knows where a record begins. Blob locations name the place 10 bytes later, where the data
// begin if there are no texts. If there are, that place is wrong.

inline constexpr uint64_t kPackRecordHeaderLength = 10;

// Whether the path at the storage location is .../packsets/{bucket}-{trees or blobs}/{40 digits}.pack
bool isPackOfVersion5(std::string_view relativePath);
bool isInPackOfVersion5(const BlobLoc& blobLoc);

inline constexpr int64_t kNoPackRecord = -29;  // the index is wrong

// Where the data of the record at this offset begin. Fails with kNoPackRecord when there is no record with so much
// data. `read` reads bytes of the pack.
Result<uint64_t> dataOffsetOfPackRecord(uint64_t offset, uint64_t dataLength,
                                        const std::function<Result<>(uint64_t offset, ByteSpan into)>& read);

}  // namespace kiv
