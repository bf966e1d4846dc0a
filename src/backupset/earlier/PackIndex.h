#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/crypto/Decryptor.h"

namespace kiv {

// What is in a pack of version 5. The pack, called after its own SHA-1:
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
  bool isComplete = true;  // false when the pack is damaged: it had more

  static constexpr int64_t kUnusable = -33;  // there is no index, and none can be made that has everything

  // Refuses a damaged file: of an object that it lacks, nobody would know.
  static Result<PackIndex> parse(std::string packSHA1, ByteView file, bool isInVault);
  // For a pack whose index is lost or damaged.
  static Result<PackIndex> ofPack(std::string packSHA1, ByteView pack, const Decryptor& decryptor);
  // The content of the file. The entries must be in order, as they are after both of these.
  Bytes file() const;
};

// Visits the objects of a pack, as they are stored, up to damage, which is the answer.
Result<> visitObjectsOfPack(const std::string& packSHA1, ByteView pack,
                            const std::function<void(uint64_t offset, ByteView stored)>& visit);

}  // namespace kiv
