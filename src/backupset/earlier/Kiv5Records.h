#pragma once

#include "model/Kiv5Commit.h"
#include "model/Kiv5Tree.h"

// The stored forms of version-5 commits and trees, decrypted and uncompressed. Kiv5Records.cpp draws them.
namespace kiv {

Result<Kiv5Commit> readKiv5Commit(ByteView bytes);
Result<Kiv5Tree> readKiv5Tree(ByteView bytes);

}  // namespace kiv
