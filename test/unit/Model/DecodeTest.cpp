//===- DecodeTest.cpp - Decoding of instruction words ---------------------===//

#include "Instruction.h"
#include "Words.h"

using namespace model;

// These words were encoded manually, not with Words.h.
TEST(ModelDecode, KnownWords) {
  // The whole text is compared, so registers, offsets and signs count as well: the low 32 bits of
  // the br word, 0xFFFFFFF6, have to appear as -10.
  const struct {
    uint64_t Word;
    const char *Text;
  } Cases[] = {
      {0x4230000500021050, "add.s r1.y, c20.x, r0.z"},
      {0xC006000801840021, "ldg.u32 r2.x, [r4.x + 16]"},
      {0xC0C6211001800010, "stg.u32 [r4.x + 16], r2.x"},
      {0x00900000FFFFFFF6, "br !p0.x, -10"},
      {0x1000000000000000, "(sy)nop"},
      {0x0300000000000000, "end"},
      {0x204CC00500000005, "mov.u32u32 r1.y, 0x5"},
  };
  for (const auto &C : Cases) {
    Instruction I = decode(C.Word, {});
    EXPECT_EQ(toString(I), C.Text);
    EXPECT_EQ(I.Problem, nullptr) << C.Text;
  }
}

TEST(ModelDecode, AnyWordIsDecodedOrRefused) {
  // A fixed start gives the same words in every run. It must not be 0, from which the shifts below
  // would never get away.
  uint64_t Word = 0x9E3779B97F4A7C15;
  for (unsigned N = 0; N < 200000; ++N) {
    Word ^= Word << 13;
    Word ^= Word >> 7;
    Word ^= Word << 17;
    Instruction I = decode(Word, {});
    // A refused word needs a text, too.
    EXPECT_TRUE(I.Problem || I.Code != Op::Unknown);
    EXPECT_FALSE(toString(I).empty());
  }
}
