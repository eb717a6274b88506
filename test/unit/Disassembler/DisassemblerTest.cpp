//===- DisassemblerTest.cpp - Test the disassembler -----------------------===//

#include "Disassembler/Disassembler.h"
#include "llvm/ADT/StringRef.h"
#include <gtest/gtest.h>
#include <random>

using llvm::StringRef;

namespace {
// Values for the generation argument of dump_instrs.
enum { Mk4 = 3, Mk5 = 4, Mk6 = 5 };
// One encoded instruction with the exact text expected for it. Cases without a generation are
// decoded as Mk6.
struct Case {
  uint64_t Word;
  const char *Text;
  unsigned Generation = Mk6;
};
} // namespace

class InstructionTextTest : public testing::TestWithParam<Case> {};

// Compares the whole string, so blanks, the order of flags and the closing semicolon count as
// well.
TEST_P(InstructionTextTest, NamesOperationFlagsAndOperands) {
  const Case &C = GetParam();
  EXPECT_EQ(dump_instrs(&C.Word, C.Generation), C.Text);
}

static const Case Flow[] = {
    {0x08000600'00000000, "(jp)(rpt6)nop;"},
    {0x00D00000'FFFFFFF6, "br !p0.z, #-10;"},
    {0x00A0E040'00000003, "braa p0.y, !p0.w, #3;"},
    {0x00A00300'00000005, "(tl)(fl)br p0.y, #5;"},
    {0x00A00300'00000005, "(rpt3)br p0.y, #5;", Mk5},
    {0x02520000'00000002, "getlast_multi.w8 #2;"},
    {0x02520000'00000002, "???;", Mk5},
    {0x06820000'00000007, "predt #7;"},
};
INSTANTIATE_TEST_SUITE_P(Flow, InstructionTextTest, testing::ValuesIn(Flow));

// A register number is four times its index plus the component, so 0x16 = 22 is c5.z. The bytes of
// gat's low word name its sources from the lowest up: 04, 05, 08 and 0F are r1.x, r1.y, r2.x and
// r3.w. The ten low bits of 0xFFF are an offset of 1023 on Mk5 but -1 on Mk4.
static const Case Moves[] = {
    {0x20444004'3FC00000, "mov.f32f32 r1.x, (1.5);"},
    {0x20400004'0000BC00, "mov.f16f16 hr1.x, h(-1.0);"},
    {0x20550404'FFFFFFFB, "cov.s32s16 (sat)hr1.x, -5;"},
    {0x21A44003'00000016, "cov.f32f32 (neg_infinity)r0.w, c5.z;"},
    {0x201100F4'0000000C, "mova a0, hr3.x;"},
    {0x200EC005'00000804, "mov.u32u32 r<a0 + 5>, r<a0 + 4>;"},
    {0x200CC005'00000FFF, "mov.u32u32 r1.y, c<a0 + 1023>;", Mk5},
    {0x200CC005'00000FFF, "mov.u32u32 r1.y, c<a0 - 1>;", Mk4},
    {0x200CC005'82800008, "movs.u32u32 r1.y, r2.x, 5;"},
    {0x24044100'0F080504, "gat.f32f32 r0.x, r1.x, r1.y, r2.x, r3.w;"},
    {0x260CC3C0'00000000, "movmsk.w128 sr48.x;"},
    {0x200CC0C4'000000F2, "getcycle sr49.x;"},
};
INSTANTIATE_TEST_SUITE_P(Moves, InstructionTextTest, testing::ValuesIn(Moves));

// Integer immediates are signed within their field: 0x7FF in 11 bits gives -1 for cmps.s, and the
// low byte 0x80 gives -128 for mad.s24.
static const Case Arithmetic[] = {
    {0x50701A04'6802C006,
     "(sy)(ss)(rpt2)mul.f r1.x, (absneg)(r)r1.z, (neg)(1.0);"},
    {0x42308804'80051015, "(nop1)add.s (shr)r1.x, c5.y, (abs)r1.y;"},
    {0x42B400F8'27FF0005, "cmps.s.eq p0.x, r1.y, -1;"},
    {0x4388400D'20FF440E, "(nop2)and.b r3.y, (not)(last)hr3.z, h(255);"},
    {0x47D00004'40040010, "addh.u32 r1.x, r4.x, (high)r1.x;"},
    {0x41000000'00000000, "???;"},
    {0x63872404'90050008, "(ul)mad.f32 (clamp)r1.x, r2.x, r3.z, (neg)c1.y;"},
    {0x63020004'07810008, "mad.f16 hr1.x, hr2.x, hr1.x, h(0.5);"},
    {0x62820004'06800008, "mad.s24 r1.x, r2.x, r1.x, -128;"},
    {0x658A0403'00043014, "shlg.b32 r0.w, 20, r5.x, r1.x;"},
    {0x61838004'000C6008, "pkmad.f16 r1.x, hr2.x, r1.w, r3.x;"},
    {0x80704007'00000007, "exp2 hr1.w, r1.w;"},
};
INSTANTIATE_TEST_SUITE_P(Arithmetic, InstructionTextTest,
                         testing::ValuesIn(Arithmetic));

// One field can be a number or a register: the word of saml.ilod with 3 on Mk6 is saml.clp with
// r0.w on Mk5, and register number 3 is r0.w.
static const Case Textures[] = {
    {0xA0001F08'06400009, "isam (f32)(xyzw)r2.x, r1.x, s#2, t#3;"},
    {0xA0DA0308'A1280C09,
     "sam.a.o.s2en.mode5.base2 (f16)(xyoo)hr2.x, r1.x, r1.z, r2.y;"},
    {0xA0F01F08'0641780B, "sam.o (f32)(xyzw)r2.x, r1.y, 188, s#2, t#3;"},
    {0xA0C06B08'0640000B, "sam.fb.3 r2.x, r1.y, s#2, t#3;"},
    {0xA1301F08'06400E0B, "samb (f32)(xyzw)r2.x, r1.y, 7, s#2, t#3;"},
    {0xA1401F08'0644060B, "saml.ilod (f32)(xyzw)r2.x, r1.y, 3, s#2, t#3;"},
    {0xA1401F08'0644060B, "saml.clp (f32)(xyzw)r2.x, r1.y, r0.w, s#2, t#3;",
     Mk5},
    {0xA0601F08'0644120B,
     "isaml.so.lodz (f32)(xyzw)r2.x, r1.y, r2.y, s#2, t#3;"},
    {0xA0241F08'0640120B, "isam.offset9.v (f32)(xyzw)r2.x, r1.y, s#2, t#3;"},
    {0xA7C03108'00100009, "brcst.active.w8 (u32)(xooo)r2.x, r1.x;"},
};
INSTANTIATE_TEST_SUITE_P(Textures, InstructionTextTest,
                         testing::ValuesIn(Textures));

// Address offsets are signed: 0x3FE1 >> 1 = 0x1FF0 is -16 in 13 bits, whereas 0x03E1 >> 1 = 0x1F0
// is 496.
static const Case Memory[] = {
    {0xC0020003'048103E1, "ldg.f32 r0.w, g[r1.x + 496], 4;"},
    {0xC00E0003'01813FE1, "ldg.s8 hr0.w, g[r1.x - 16], 1;"},
    {0xC0062803'02C17211, "ldg.a.u32 r0.w, g[c65.y + r2.x + 276], 2;"},
    {0xC0060003'02C13413, "ldg.a.u32 r0.w, g[r1.x + (r2.y << 3) + 2], 2;", Mk4},
    {0xC14601F0'01803E0C, "stp.u32 p[r0.x - 16], r1.z, 1;"},
    {0xC1120034'0180040C, "stl.f32 l[564], r1.z, 1;"},
    {0xC4160003'05010001, "atomic.add.u32.g.gpu r0.w, g[r1.x], r1.y;"},
    {0xC4E60003'05810000, "atomic.inc.rg.u32.gen.soc r0.w, gen[r1.x], r1.y;"},
    {0xC6E64203'05800008, "shfl.up.w4.u32 r0.w, r1.x, 5;"},
    {0xC022120C'0861BB44,
     "ldib.f32.2d.typed.unpacked.4.mode5.base2 r3.x, r2.x, r2.y;"},
    {0xC166120C'08E74020,
     "stib.u32.1d.untyped.unpacked.1.mode0.offset69 r3.x, r2.x, 9;"},
    {0xC026120C'08C79400, "ldc.z.2.mode0 r3.x, 8, 9;", Mk5},
};
INSTANTIATE_TEST_SUITE_P(Memory, InstructionTextTest,
                         testing::ValuesIn(Memory));

static const Case Synchronisation[] = {
    {0xF0001000'00000000, "(sy)(ss)bar;"},
    {0xE0F00000'00000000, "fence.g.w.ack;"},
    {0xE2900000'00000000, "ccinv;"},
    {0xE4240004'00000908, "alias.tex.f32.0 r1.x, r2.x, r2.y;"},
    {0xE4140004'3F800000, "alias.tex.f32.0 r1.x, (1.0);"},
};
INSTANTIATE_TEST_SUITE_P(Synchronisation, InstructionTextTest,
                         testing::ValuesIn(Synchronisation));

TEST(Disassembler, WritesTextForAnyWord) {
  // The fixed seed gives the same words on each run, so a failure can be repeated from the word in
  // the message.
  std::mt19937_64 Random(1);
  for (unsigned I = 0; I < 1000000; ++I) {
    const uint64_t Word = Random();
    // I % 8 also covers generation numbers outside Mk4 to Mk6.
    const std::string Text = dump_instrs(&Word, I % 8);
    ASSERT_TRUE(StringRef(Text).endswith(";")) << std::hex << Word;
    ASSERT_LT(Text.size(), 160u) << std::hex << Word;
  }
}
