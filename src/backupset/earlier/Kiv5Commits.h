#pragma once

#include <map>
#include <string>

#include "core/crypto/Decryptor.h"
#include "model/Kiv5Commit.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// All commits that a folder of version 5 still has, by name, whatever the chain and the indexes say of them. For who
// has found one of these broken: reads all packs of trees. One that is damaged gives what it can; one that can't be
// read now fails the whole, as the rest isn't all that there is.
Result<std::map<std::string, Kiv5Commit>> readAllKiv5Commits(const StorageLocationFS& slfs,
                                                             const std::string& computerUUID,
                                                             const std::string& bucketUUID, const Decryptor& decryptor,
                                                             OpDelegate* opDelegate);

}  // namespace kiv
