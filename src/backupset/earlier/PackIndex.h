#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/crypto/Decryptor.h"

namespace kiv {

// The index of a pack of version 5. The pack, named after its own SHA-1:
//
//     0   4  "PACK"
//     4   4  version, 2
//     8   8  number of objects; 4 bytes in some packs
//    16      the objects, in any order: two texts that most of them lack (StringIO), data (DataIO)
//
// Its index, in a file beside it:
//
//     0   4  0xFF744F63
//     4   4  version, 2
//     8      256 numbers of 32 bits: how many objects have a name that begins with a byte up to this one
//  1032      each object, ordered by name: its place in the pack (8), length of its data (8), SHA-1, 4 zeros
//            the archive's id (StringIO), only for packs in a vault
//            SHA-1 of all that; some packs in a vault lack it
struct PackIndex {
  struct Entry {
    std::string objectSHA1;
    uint64_t offset, dataLength;
    bool operator==(const Entry&) const = default;
  };

  std::string packSHA1;
  std::optional<std::string> archiveId;
  std::vector<Entry> entries;
  bool isComplete = true;  // false when the pack is damaged, and had more objects

  static constexpr int64_t kUnusable = -33;  // there is no index, and none can be made that has everything

  // Refuses a damaged file: nobody would know of the objects that it lacks.
  static Result<PackIndex> parse(std::string packSHA1, ByteView file, bool isInVault);
  // Makes the index of a pack that has lost it, or whose index is damaged.
  static Result<PackIndex> ofPack(std::string packSHA1, ByteView pack, const Decryptor& decryptor);
  // The content of the file. The entries must be in the order that parse() and ofPack() give them.
  Bytes file() const;
};

// Visits the objects of a pack, as they are stored. Stops at damage, and fails with it.
Result<> visitObjectsOfPack(const std::string& packSHA1, ByteView pack,
                            const std::function<void(uint64_t offset, ByteView stored)>& visit);

}  // namespace kiv
