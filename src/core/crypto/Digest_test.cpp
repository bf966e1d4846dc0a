/*
 * Checks the digest, HMAC and cloud hash functions against fixed values, and then what fixed
 * values don't show: that pieces give the same result as the whole, that threads with their own
 * contexts don't mix, and how SHA1Hash treats short streams and JPEG files. The photo test writes
 * a real file into the test directory and removes it at the end.
 */
#include "core/crypto/Digest.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/crypto/DropboxHash.h"
#include "core/crypto/HMAC.h"
#include "core/crypto/MD5Hash.h"
#include "core/crypto/QuickXorHash.h"
#include "core/crypto/SHA1Hash.h"
#include "core/crypto/SHA256Hash.h"
#include "core/io/BufferedInputStream.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

const ByteView kText = bytesOf("The quick brown fox jumps over the lazy dog.");
const ByteView kSalt = bytesOf("\x10\x11\x12\x13\x14\x15\x16\x17");

TEST(Digest, KnownValues) {
  EXPECT_EQ(MD5Hash::hashData(kText), "e4d909c290d0fb1ca068ffaddf22cbd0");
  EXPECT_EQ(MD5Hash::hashDataBase64Encode(kText), "5NkJwpDQ+xygaP+t3yLL0A==");
  EXPECT_EQ(SHA1Hash::hashData(kSalt, kText), "32538924e1a3122a68ebb217820e60f518dd7e4e");
  EXPECT_EQ(hexStringWithData(SHA256Hash::hashData(kSalt, kText)),
            "99c5b7004d0c9840b748cbcdcac99569812168e92119e49606b7562cc050825d");
  EXPECT_EQ(hexStringWithData(SHA256Hash::hashData({})),
            "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
  // The message is passed in two parts, which must give the HMAC of the whole text.
  EXPECT_EQ(hexStringWithData(hmacSHA256(bytesOf("key"), {kText.first(5), kText.subspan(5)})),
            "e98139c39d76eb80d8db982552b44b251b94f312987f91ee72d12ef673caa813");
}

TEST(Digest, ThoseOfCloudServices) {
  // One byte more than a Dropbox block of 4 MiB, so `block` needs one inner digest and `big` needs
  // two. Empty data has none, and its Dropbox hash is therefore the plain SHA-256 of nothing.
  const Bytes big((4 << 20) + 1, 'x');
  const ByteView block = ByteView(big).first(4 << 20);
  for (const auto& [data, dropbox, quickXor] :
       {std::tuple<ByteView, std::string, std::string>{
            {}, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855", "AAAAAAAAAAAAAAAAAAAAAAAAAAA="},
        {bytesOf("\x01"), "9c12cfdc04c74584d787ac3d23772132c18524bc7ab28dec4219b8fc5b425f70",
         "AQAAAAAAAAAAAAAAAQAAAAAAAAA="},
        {kText, "a51a910ecba8a599555b32133bf1829455d55fe576677b49cb561d874077385c", "bMSlbysmxJL6S75XxvMcQZOpcuI="},
        {block, "7cb1633b75c3caf1295e18a48aeb3f8bd7f74c5bafa25b4211433cfb2de6de12", "29jGNraxjW0UoxjFKEZxilGMYhQ="},
        {big, "656e7e27f7d0459e319264cdccb61f6667e8e964f8e763c332f35d36ee1cb924", "29jGNraxjW1soxjFKUZxilGMYhQ="}}) {
    EXPECT_EQ(DropboxHash::hashData(data), dropbox);
    EXPECT_EQ(QuickXorHash::hashData(data), quickXor);
  }
  // Where the data is cut must not change the hash.
  QuickXorHash pieces;
  pieces.update(block.first(100));
  pieces.update(block.subspan(100));
  EXPECT_EQ(encodeBase64(pieces.finish()), QuickXorHash::hashData(block));
}

TEST(Digest, ThreadsDontDisturbEachOther) {
  std::vector<std::jthread> threads;
  // The threads are joined when the vector goes out of scope, so their checks are done before the
  // test ends.
  for (int i = 0; i < 4; i++)
    threads.emplace_back([i] {
      // Each thread has its own fill byte, so state shared between threads would show as a wrong
      // digest.
      const Bytes data(1000, static_cast<uint8_t>(i));
      const auto expected = SHA1Hash::hashData(data);
      const auto signature = hmacSHA256(data, {data});
      for (int round = 0; round < 200; round++) {
        ASSERT_EQ(SHA1Hash::hashData(data), expected);
        ASSERT_EQ(hmacSHA256(data, {data}), signature);
      }
    });
}

TEST(SHA1Hash, StreamsThatEndEarlyAreAnError) {
  DataInputStream stream(kText);
  EXPECT_EQ(SHA1Hash::hashStream(stream, 9).value(), SHA1Hash::hashData(kText.first(9)));
  // The text has 44 bytes and 9 are read, so 35 are left where 100 are asked for. The stream must
  // be rewound before it can be hashed whole.
  EXPECT_EQ(SHA1Hash::hashStream(stream, 100).error().code(), -4);
  stream.rewindStream();
  EXPECT_EQ(SHA1Hash::hashStream(stream).value(), SHA1Hash::hashData(kText));
}

TEST(SHA1Hash, PhotoIsItsImageData) {
  const std::string path = testing::TempDir() + "/kivPhoto.jpg";
  auto hashOf = [&](std::string_view content) {
    EXPECT_TRUE(writeAtomically(path, bytesOf(content), 0600));
    return SHA1Hash::hashPhoto(path).value();
  };
  using namespace std::string_literals;
  // The length 00 04 counts its own two bytes and "xx". The expected hash begins behind that
  // length and stops before the end marker FF D9. The s suffix keeps the zero byte from ending the
  // string.
  const std::string scan = "\xFF\xDA\x00\x04xxpixels"s, end = "\xFF\xD9", start = "\xFF\xD8";
  const auto expected = SHA1Hash::hashData(bytesOf("xxpixels"));
  EXPECT_EQ(hashOf(start + scan + end), expected);
  // A segment in front of the scan must not change the hash. Its length 5 is 2 for itself and 3
  // for "abc", which stands in a literal of its own because its letters would otherwise be read as
  // hex digits of \x05.
  EXPECT_EQ(hashOf(start +
                   "\xFF\xE1\x00\x05"
                   "abc"s +
                   scan + end),
            expected);

  // Content that does not count as a photo is hashed whole: no markers at all, a segment of length
  // 2 with nothing in it, or a scan that breaks off after its length.
  const std::string notPhotos[] = {"", "abc", "a text", start + "\xFF\xE1\x00\x02"s + scan + end,
                                   start + scan.substr(0, 4)};
  for (const std::string& content : notPhotos) EXPECT_EQ(hashOf(content), SHA1Hash::hashData(bytesOf(content)));
  ASSERT_EQ(::unlink(path.c_str()), 0);
  EXPECT_TRUE(SHA1Hash::hashPhoto(path).error().isNotFound());
}

}  // namespace
}  // namespace kiv
