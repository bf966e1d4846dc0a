#pragma once

#include <map>
#include <string>

#include "core/crypto/Decryptor.h"
#include "model/Kiv5Commit.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// All commits that a folder of version 5 still has, by name. For when the chain of commits or an index is broken: reads
// all packs of trees, and uses neither. A damaged pack gives the commits that can still be read. A pack that can't be
// read now fails the whole, because the result would lack commits.
Result<std::map<std::string, Kiv5Commit>> readAllKiv5Commits(const StorageLocationFS& slfs,
                                                             const std::string& computerUUID,
                                                             const std::string& bucketUUID, const Decryptor& decryptor,
                                                             OpDelegate* opDelegate);

}  // namespace kiv
