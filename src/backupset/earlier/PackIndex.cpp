/*
 * Reads the index of a pack, makes one from the pack itself, and writes it as a file. To make one,
 * the pack's objects are visited in turn and decrypted, because a pack doesn't store their names:
 * these are hashes that must be worked out again. The entries are collected in a map, which puts
 * them in the order by name that the file needs. A pack that is damaged in part still gives an
 * index, marked as incomplete.
 */
#include "backupset/earlier/PackIndex.h"

#include <algorithm>
#include <array>
#include <map>

#include "core/base/ZoLog.h"
#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/SHA1Hash.h"
#include "core/io/FieldIO.h"

namespace kiv {
namespace {

constexpr uint32_t kPackMagic = 0x5041434B, kIndexMagic = 0xFF744F63, kVersion = 2;
// The start is two numbers of 4 bytes and 256 counts of 4, together 1032. An entry is 8 + 8 + 20 +
// 4 = 40 bytes.
constexpr size_t kStartLength = 1032, kEntryLength = 40;
constexpr uint64_t kAbsurdCount = 1 << 24;
constexpr std::string_view kGeneratorErrorDomain = "PackIndexGeneratorErrorDomain";

Result<> checkLength(ByteView file, size_t needed, std::string_view of) {
  if (file.size() >= needed) return {};
  return fail("PackIndexErrorDomain", -1,
              fmt::format("pack index data length {} is smaller than size of {}", file.size(), of));
}

}  // namespace

Result<PackIndex> PackIndex::parse(std::string packSHA1, ByteView file, bool isInVault) {
  PackIndex index{.packSHA1 = std::move(packSHA1)};
  if (!isInVault) {
    // An empty file outside a vault is no error. It gives an index without entries, which
    // PackSetDB::insert passes over.
    if (file.empty()) {
      LOG_WARN("encounted a 0-length pack index file for {}; ignoring", index.packSHA1);
      return index;
    }
    TRY(checkLength(file, kStartLength, "pack_index"));
  }
  DataInputStream stream(file, "pack index");
  const uint32_t magic = TRY(IntegerIO::readUInt32(stream));
  if (isInVault && magic != kIndexMagic)
    return fail("GlacierPackIndexErrorDomain", -1, "invalid glacier pack index header");
  // Skips the version and the first 255 counts, 4 + 1020 = 1024 bytes. The last count covers names
  // with any first byte, so it is the number of objects.
  TRY(stream.readInPlace(kStartLength - 8));
  const uint32_t count = TRY(IntegerIO::readUInt32(stream));
  // Checked before the loop: 3 objects need at least 1032 + 120 = 1152 bytes. For packs in a
  // vault, the reads themselves fail when the file ends early.
  if (!isInVault) TRY(checkLength(file, kStartLength + count * kEntryLength, "pack_index + index_objects"));

  for (uint32_t i = 0; i < count; ++i) {
    const uint64_t offset = TRY(IntegerIO::readUInt64(stream));
    const uint64_t dataLength = TRY(IntegerIO::readUInt64(stream));
    const ByteView sha1 = TRY(stream.readInPlace(20));
    TRY(stream.readInPlace(4));
    index.entries.push_back({hexStringWithData(sha1), offset, dataLength});
  }
  if (isInVault) {
    index.archiveId = TRY(StringIO::read(stream));
    if (!index.archiveId) return fail("GlacierPackIndexErrorDomain", -1, "nil archiveId in Glacier pack index!");
  }
  // What is left after the last field must be the digest of all before it. Outside a vault, a
  // missing digest is refused too, because nothing doesn't equal 20 bytes, and so are additional
  // bytes at the end.
  const ByteView digest = stream.rest();
  if (isInVault && digest.empty()) return index;
  const ByteView content = file.first(file.size() - digest.size());
  if (!std::ranges::equal(digest, Digest::of(Digest::Kind::sha1, {content})))
    return fail("PackIndexErrorDomain", -1, fmt::format("the index of pack {} is damaged", index.packSHA1));
  return index;
}

// --- Making one ---

// The names that an object may have. There are several, because an object doesn't say how it is compressed.
static Result<std::vector<std::string>> possibleNames(ByteView stored, const Decryptor& decryptor, Buffer& buffer) {
  // With encryption version 1 the name is the hash of the stored bytes, so nothing is decrypted.
  // Later versions hash the salt and the uncompressed content.
  if (decryptor.keySet().encryptionVersion() == 1) return std::vector{SHA1Hash::hashData(stored)};
  const Bytes object = TRY(decryptor.decrypt(stored, true));
  const auto name = [&](ByteView content) { return SHA1Hash::hashData(decryptor.blobIdSalt(), content); };
  // Commits are stored uncompressed, so LZ4 isn't tried on them. When it succeeds on another
  // object, the result counts as its only name.
  if (!textOf(object).starts_with("CommitV"))
    if (const auto length = LZ4Compressor::lz4Inflate(object, buffer)) return std::vector{name(buffer.first(*length))};
  std::vector names{name(object)};
  // An object in gzip form was compressed by version 5, or is a user's own compressed file, stored as it is.
  if (const auto length = gzipInflate(object, buffer)) names.push_back(name(buffer.first(*length)));
  return names;
}

Result<> visitObjectsOfPack(const std::string& packSHA1, ByteView pack,
                            const std::function<void(uint64_t offset, ByteView stored)>& visit) {
  DataInputStream stream(pack, "pack " + packSHA1);
  if (TRY(IntegerIO::readUInt32(stream)) != kPackMagic)
    return fail(kGeneratorErrorDomain, -1, "PACK header doesn't say 'PACK'");
  if (const uint32_t version = TRY(IntegerIO::readUInt32(stream)); version != kVersion)
    return fail(kGeneratorErrorDomain, -1, fmt::format("unknown pack version {}", version));
  uint64_t count = TRY(IntegerIO::readUInt64(stream));
  // A 4-byte count of 5, read as 8 bytes, has the 5 in its upper half and is far above the limit.
  // The shift brings the 5 back, and reading goes on after 12 bytes: "PACK", version and the short
  // count.
  if (count >= kAbsurdCount) {
    LOG_WARN("detected possible 4-byte object count in pack instead of expected 8-byte object count");
    count >>= 32;
    stream.rewindStream();
    TRY(stream.readInPlace(12));
    if (count >= kAbsurdCount) {
      LOG_ERROR("4-byte object count is an absurd value: {}", count);
      return fail(kGeneratorErrorDomain, PackIndex::kUnusable, "unexpected data in pack file");
    }
  }
  for (; count > 0; --count) {
    // What is unread tells the position. It is taken before the two texts, so an offset points to
    // the beginning of the record and not to its data.
    const uint64_t offset = pack.size() - stream.rest().size();
    TRY(StringIO::readInPlace(stream));
    TRY(StringIO::readInPlace(stream));
    const uint64_t length = TRY(IntegerIO::readUInt64(stream));
    // The data is read before the visitor is called, so an object that is cut off is never
    // visited.
    visit(offset, TRY(stream.readInPlace(length)));
  }
  return {};
}

Result<PackIndex> PackIndex::ofPack(std::string packSHA1, ByteView pack, const Decryptor& decryptor) {
  std::map<std::string, Entry> entries;  // by name
  std::optional<Error> damage;
  Buffer buffer("pack index");
  const auto visited = visitObjectsOfPack(packSHA1, pack, [&](uint64_t offset, ByteView stored) {
    const auto names = possibleNames(stored, decryptor, buffer);
    // An object that can't be decrypted doesn't stop the visit; the others still get their
    // entries.
    if (!names) damage = names.error();  // of this object alone
    // An object with one name replaces an entry, while one with two names only fills gaps. So a
    // sure name wins over a possible one, whichever object comes first in the pack.
    for (const std::string& name : names.value_or(std::vector<std::string>()))
      if (names->size() == 1 || !entries.contains(name))  // an object with only one name takes precedence
        entries[name] = {name, offset, stored.size()};
  });
  if (!visited) damage = visited.error();
  // It fails only if no object could be named. Otherwise isComplete becomes false, and
  // PackSetDB::insert doesn't count the pack as known.
  if (damage && entries.empty()) return fail(*damage);  // perhaps a wrong password

  PackIndex index{.packSHA1 = std::move(packSHA1), .isComplete = !damage};
  for (auto& [name, entry] : entries) index.entries.push_back(std::move(entry));
  if (damage) LOG_ERROR("pack {} is damaged: {}", index.packSHA1, *damage);
  return index;
}

Bytes PackIndex::file() const {
  Bytes names, file;
  std::array<uint32_t, 256> counts{};
  for (const Entry& entry : entries) {
    // Each name must be 40 hex digits, since the loop below takes 20 bytes for every entry.
    const Bytes name = hexStringToData(entry.objectSHA1).value();
    ++counts[name[0]];
    names.insert(names.end(), name.begin(), name.end());
  }
  IntegerIO::writeUInt32(kIndexMagic, file);
  IntegerIO::writeUInt32(kVersion, file);
  // Writes running sums. Names that begin with 00, 00 and 02 give 2, 2, 3 and then 3 up to the
  // end, and parse() takes the last one as the number of entries.
  for (uint32_t sum = 0; const uint32_t count : counts) IntegerIO::writeUInt32(sum += count, file);
  for (auto name = names.begin(); const Entry& entry : entries) {
    IntegerIO::writeUInt64(entry.offset, file);
    IntegerIO::writeUInt64(entry.dataLength, file);
    file.insert(file.end(), name, name + 20);
    IntegerIO::writeUInt32(0, file);
    name += 20;
  }
  if (archiveId) StringIO::write(*archiveId, file);
  // Taken after everything else is written, because parse() compares it with the hash of all the
  // bytes before it.
  const Bytes digest = Digest::of(Digest::Kind::sha1, {file});
  file.insert(file.end(), digest.begin(), digest.end());
  return file;
}

}  // namespace kiv
