#include "backupset/read/BlobReader.h"

#include <gtest/gtest.h>

#include "core/codec/Compression.h"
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
    for (int32_t type : {kNotCompressed, kGzipCompressed, kLZ4Compressed}) {
      Bytes object = compress(bytesOf(text), type).value();
      if (encrypted) object = encryptor->encrypt(object, true).value();
      std::ranges::copy(object, buffers.encryptedCompressedBuffer.bytes());

      const BlobReader reader(encrypted ? decryptor.get() : nullptr);
      auto read = [&](int32_t as) { return reader.decryptAndUncompressBufferSet(buffers, object.size(), true, as); };
      EXPECT_EQ(textOf(read(type).value()), text) << encrypted << type;
      EXPECT_FALSE(read(3));
    }
}

}  // namespace
}  // namespace kiv
