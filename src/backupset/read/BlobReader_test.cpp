#include "backupset/read/BlobReader.h"

#include <gtest/gtest.h>

#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Encryptor.h"

namespace kiv {
namespace {

TEST(BlobReader, OpensEveryForm) {
  const auto keySet = std::make_shared<const KeySet>(KeySet::withRandomKeys({}));
  const auto encryptor = Encryptor::create(keySet).value();
  const auto decryptor = Decryptor::create(keySet).value();
  const std::string text(5000, 'x');
  BufferSet buffers("test");
  for (bool encrypted : {false, true})
    for (auto [type, object] : {std::pair(BlobLoc::kNone, Bytes(text.begin(), text.end())),
                                {BlobLoc::kGzip, gzipDeflate(bytesOf(text)).value()},
                                {BlobLoc::kLZ4, LZ4Compressor::lz4Deflate(bytesOf(text)).value()}}) {
      if (encrypted) object = encryptor->encrypt(object, true).value();
      std::ranges::copy(object, buffers.encryptedCompressedBuffer.bytes());

      const BlobReader reader(encrypted ? decryptor.get() : nullptr);
      auto read = [&](int32_t as, bool keepsStored) {
        return reader.decryptAndUncompressBufferSet(buffers, object.size(), true, as, keepsStored);
      };
      EXPECT_FALSE(read(3, true));
      for (const bool keepsStored : {true, false})
        EXPECT_EQ(textOf(read(type, keepsStored).value()), text) << encrypted << type << keepsStored;
    }
}

TEST(BlobReader, FindsDamageByTheNameWhereNoEncryptionTells) {
  const auto keySet = std::make_shared<const KeySet>(1, secretBytes(bytesOf("password")), SecretBytes(),
                                                     secretBytes(bytesOf("salt of8")), SecretBytes());
  const auto encryptor = Encryptor::create(keySet).value();
  const auto decryptor = Decryptor::create(keySet).value();
  const ByteView text = bytesOf("sixteen and more bytes"), salt = bytesOf("salt of8");
  const Bytes plain(text.begin(), text.end()), sealed = encryptor->encrypt(text, true).value();
  BufferSet buffers("test");
  const auto read = [&](const Decryptor* decryptor, const Bytes& object, const Bytes& name) {
    std::ranges::copy(object, buffers.encryptedCompressedBuffer.bytes());
    return BlobReader(decryptor).decryptAndUncompressBufferSet(
        buffers, object.size(), {.blobIdentifier = hexStringWithData(name), .compressionType = BlobLoc::kNone});
  };
  using enum Digest::Kind;
  for (const auto& [keys, object, name] : std::initializer_list<std::tuple<const Decryptor*, Bytes, Bytes>>{
           {nullptr, plain, Digest::of(sha1, {plain})},
           {nullptr, plain, Digest::of(sha256, {plain})},
           {decryptor.get(), sealed, Digest::of(sha1, {sealed})},            // of version 5
           {decryptor.get(), sealed, Digest::of(sha256, {salt, sealed})},    // a blob that came later
           {decryptor.get(), sealed, Digest::of(sha256, {salt, plain})}}) {  // a tree
    EXPECT_EQ(textOf(read(keys, object, name).value()), textOf(text));
    Bytes damaged = object;
    damaged[0] ^= 1;
    EXPECT_TRUE(read(keys, damaged, name).error().isErrorWithDomain(Decryptor::errorDomain, code::kDamaged));
  }
}

}  // namespace
}  // namespace kiv
