#include <tavrik/lib/digest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "lib/crypto/blocks.h"

namespace Tavrik::Lib {
namespace {

using Bytes = std::vector<uint8_t>;

template <class Context, size_t digestSize>
struct Functions {
   void (*init)(Context*);
   void (*update)(Context*, void const*, uint32_t);
   void (*final)(uint8_t*, Context*);

   // Feeds the message in pieces of one size.
   Bytes operator()(Bytes const& message, size_t pieceSize = SIZE_MAX) const {
      Context context;
      init(&context);
      for (size_t at = 0; at < message.size();) {
         size_t const size = std::min(pieceSize, message.size() - at);
         update(&context, message.data() + at, size);
         update(&context, nullptr, 0);
         at += size;
      }
      Bytes digest(digestSize);
      final(digest.data(), &context);
      Context const cleared = {};
      EXPECT_EQ(memcmp(&context, &cleared, sizeof context), 0);
      return digest;
   }
};

Functions<MD5Context, 16> constexpr kMd5{MD5Init, MD5Update, MD5Final};
Functions<SHA1Context, 20> constexpr kSha1{SHA1Init, SHA1Update, SHA1Final};
Functions<SHA256Context, 32> constexpr kSha256{SHA256_Init, SHA256_Update, SHA256_Final};

std::string Hex(Bytes const& bytes) {
   std::string text;
   for (uint8_t byte : bytes)
      text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
   return text;
}

Bytes Message(size_t size) {
   Bytes message;
   for (size_t i = 0; i < size; ++i) message.push_back(7 * i + size);
   return message;
}

// One digest over those of all messages up to 199 bytes: no way to fill the last block is left out.
template <class Digest>
std::string DigestOfAllLengths(Digest digest) {
   Bytes all;
   for (size_t size = 0; size < 200; ++size) {
      Bytes const one = digest(Message(size));
      all.insert(all.end(), one.begin(), one.end());
   }
   return Hex(digest(all));
}

TEST(WordSizeDigest, GivesTheStandardDigests) {
   Bytes const abc{'a', 'b', 'c'};
   EXPECT_EQ(Hex(kMd5(abc)), "900150983cd24fb0d6963f7d28e17f72");
   EXPECT_EQ(Hex(kSha1(abc)), "a9993e364706816aba3e25717850c26c9cd0d89d");
   EXPECT_EQ(Hex(kSha256(abc)), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");

   EXPECT_EQ(DigestOfAllLengths(kMd5), "0e31983fb09e7f80b96e5ec823d6bb1a");
   EXPECT_EQ(DigestOfAllLengths(kSha1), "c2add6cb3908952ddaf192d7f14c30588649e3b5");
   EXPECT_EQ(DigestOfAllLengths(kSha256),
             "8c7c9ff69da76fc28823a1cb97268672663e628e1ea955868b16db46bab0545d");
}

TEST(Digest, PiecesMakeNoDifference) {
   Bytes const message = Message(1000);
   for (size_t pieceSize : {1, 63, 64, 65, 128, 200}) {
      EXPECT_EQ(kMd5(message, pieceSize), kMd5(message));
      EXPECT_EQ(kSha1(message, pieceSize), kSha1(message));
      EXPECT_EQ(kSha256(message, pieceSize), kSha256(message));
   }
}

// A digest must not depend on the machine that computes it.
TEST(Digest, AllProcessorsAgree) {
   if (!HasShaInstructions()) GTEST_SKIP() << "no instructions to compare with";
   Bytes const blocks = Message(5 * kBlockSize);
   using Both = std::pair<Compress*, Compress*>;
   for (auto [portable, native] :
        {Both(CompressSHA1, CompressSHA1Native), Both(CompressSHA256, CompressSHA256Native)}) {
      uint32_t expected[8] = {1, 2, 3, 4, 5, 6, 7, 8};
      uint32_t state[8] = {1, 2, 3, 4, 5, 6, 7, 8};
      portable(expected, blocks.data(), 5);
      native(state, blocks.data(), 5);
      EXPECT_TRUE(std::ranges::equal(state, expected));
   }
}

}
}
