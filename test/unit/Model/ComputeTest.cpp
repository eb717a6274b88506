//===- ComputeTest.cpp - Results of the ALU and of conversions ------------===//

#include "ALU.h"
#include "Arithmetic.h"
#include "Words.h"

using namespace model;

// Checks the model's arithmetic on single instructions, on a sequence of them and on bare
// conversions. The helper here decodes a word, expects no problem with it, and computes with the
// operands in lane 5 of otherwise zero sources, whose result it returns. The tests of instructions
// go through it, so they depend on the decoder too, while the conversions call convert() directly.
// Floats are passed and compared as their bits, which makes the checks exact, even for a NaN.
static uint32_t run(uint64_t Word, uint32_t A, uint32_t B, uint32_t C) {
  Instruction I = decode(Word, {});
  EXPECT_EQ(I.Problem, nullptr) << toString(I);
  Lanes Sources[3] = {}, Result = {};
  Sources[0].V[5] = A;
  Sources[1].V[5] = B;
  Sources[2].V[5] = C;
  compute(I, Sources, Result);
  return Result.V[5];
}

// The bits of 1.0 and of a quiet NaN in single precision.
constexpr uint32_t F1 = 0x3F800000, FNaN = 0x7FC00000;

TEST(ModelCompute, ALU) {
  // What these fields do depends on the opcode. In mad32.u16 they select the high halves of the
  // operands: 0x30000, 0x50000 and 0x70000 give 3 * 5 + 7 = 22.
  const uint64_t H0 = alu3::Negate0::put(1), H1 = alu3::Negate1::put(1),
                 H2 = alu3::Negate2::put(1);
  // Many rows use operands for which a likely mistake changes the result. In "add.u halved keeps
  // the carry", 0xFFFFFFFF + 1 is 0x100000000 and its half 0x80000000; a sum cut to 32 bits would
  // give 0. In "mul.s of 24 bits", 0x800000 is negative as a 24-bit number, so twice its value is
  // 0xFF000000.
  const struct {
    const char *What;
    uint64_t Word;
    // Operands that an instruction doesn't use are 0.
    uint32_t A, B, C, Result;
  } Cases[] = {
      {"add.s saturates", two(17, 0, 0, 0) | SAT, 0x7FFFFFFF, 1, 0, 0x7FFFFFFF},
      {"sub.u saturates at 0", two(18, 0, 0, 0) | SAT, 1, 2, 0, 0},
      {"add.u halved keeps the carry", two(16, 0, 0) | alu2::Halve::put(1), ~0u,
       1, 0, 0x80000000},
      {"sub.u halved", two(18, 0, 0) | alu2::Halve::put(1), 1, 3, 0, ~0u},
      {"add.s to a half", two(17, 0, 0) | CVT, 0x18000, 0, 0, 0x8000},
      {"add.s from halves", (two(17, 0, 0) ^ HALF) | CVT, 0xFFFF, 0, 0, ~0u},
      {"add.u from halves", (two(16, 0, 0) ^ HALF) | CVT, 0xFFFF, 0, 0, 0xFFFF},
      {"cmps.s", two(21, 0, 0) | cond(LT), ~0u, 0, 0, 1},
      {"cmps.u", two(20, 0, 0) | cond(LT), ~0u, 0, 0, 0},
      {"cmpv.s inverted", two(34, 0, 0) | cond(EQ) | SAT, 3, 4, 0, ~0u},
      {"cmps.f ne with a NaN", two(5, 0, 0) | cond(NE), FNaN, F1, 0, 1},
      {"cmps.f ge with a NaN", two(5, 0, 0) | cond(GE), FNaN, F1, 0, 0},
      {"and.b with a complement", two(28, 0, 0, Neg), 0xFF, 0x0F, 0, 0xF0},
      {"shl.b by a negated amount", two(54, 0, 0, Neg), 3, ~1u, 0, 12},
      {"shl.b counts modulo 32", two(54, 0, 0), 3, 33, 0, 6},
      {"ashr.b", two(56, 0, 0), 0x80000000, 31, 0, ~0u},
      {"mul.s of 24 bits", two(49, 0, 0), 0x800000, 2, 0, 0xFF000000},
      {"mul.u from halves", (two(48, 0, 0) ^ HALF) | CVT, 0xFFFF, 0xFFFF, 0,
       0xFFFE0001},
      {"mull.u", two(50, 0, 0), 0x1FFFF, 0x2FFFF, 0, 0xFFFE0001},
      {"clz.b of 0", two(53, 0, 0), 0, 0, 0, ~0u},
      {"clz.s", two(52, 0, 0), ~1u, 0, 0, 31},
      {"bfrev.b", two(51, 0, 0), 6, 0, 0, 0x60000000},
      {"mgen.b", two(58, 0, 0), 4, 8, 0, 0xF00},
      {"addh.u32 takes the high half", two(62, 0, 0, Neg), 5, 0x30002, 0, 8},
      {"cat.u32", two(63, 0, Neg, 0), 0xAAAABBBB, 0xCCCCDDDD, 0, 0xAAAADDDD},
      {"max.f ignores a NaN", two(2, 0, 0), FNaN, F1, 0, F1},
      {"add.f subtracts", two(0, 0, 0, Neg), F1, F1, 0, 0},
      {"mul.f saturates a NaN", two(3, 0, 0) | SAT, FNaN, F1, 0, 0},
      {"add.f to a half rounds toward zero", two(0, 0, 0) | CVT, 0x3FFFFFFF, 0,
       0, 0x3FFF},
      {"add.f of halves", two(0, 0, 0) ^ HALF, 0x3C00, 0x3C00, 0, 0x4000},
      {"rndne.f", two(11, 0, 0), 0x40200000, 0, 0, 0x40000000},
      {"rndaz.f", two(12, 0, 0), 0x40200000, 0, 0, 0x40400000},
      // (1 + 2^-12)^2 - 1 without the product's last bit.
      {"mad.f32 rounds twice", three(7, 0, 0, 0, 0), 0x3F800800, 0x3F800800,
       0xBF800000, 0x3A000000},
      {"madsh.u16", three(1, 0, 0, 0, 0), 3, 0x50000, 7, 0xF0007},
      {"mad32.u16 of the high halves", three(16, 0, 0, 0, 0) | H0 | H1 | H2,
       0x30000, 0x50000, 0x70000, 22},
      {"sel.b32 takes the first", three(9, 0, 0, 0, 0), 1, 2, 3, 1},
      {"sel.s32 takes the last", three(11, 0, 0, 0, 0), 1, ~0u, 3, 3},
      {"sad.s32 adds three", three(15, 0, 0, 0, 0), 1, 2, 3, 6},
      {"sad.s32 of a difference", three(15, 0, 0, 0, 0) | H0 | H1, 1, 5, 10,
       14},
      {"shlg.b32", three(27, 0, 0, 0, 0) | SAT, 8, 0x12, 0x34, 0x1234},
      {"shrm.b32", three(24, 0, 0, 0, 0) | SAT, 8, 0x1234, 0xF, 2},
      {"dp4acc of signed and unsigned bytes",
       three(29, 0, 0, 0, 0) | alu3::Convert::put(1) | H0, 0x000100FF,
       0x00020003, 10, 9},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(run(Case.Word, Case.A, Case.B, Case.C), Case.Result) << Case.What;
}

// Computes a 64-bit product with the instructions that the compiler generates
// for it, which combine halves of their operands.
TEST(ModelCompute, HighProduct) {
  // As in the ALU test, each field selects the high half of one operand of mad32.u16; without it
  // the low half is used.
  const uint64_t H0 = alu3::Negate0::put(1), H1 = alu3::Negate1::put(1),
                 H2 = alu3::Negate2::put(1);
  const uint64_t Mad = three(16, 0, 0, 0, 0);
  // All ones make the partial products and their carries as large as possible. A step still fits
  // in 32 bits: 0xFFFF * 0xFFFF + 0xFFFF = 0xFFFF0000.
  for (uint32_t A : {0xFFFFFFFFu, 0x12345678u, 0x80000001u})
    for (uint32_t B : {0xFFFFFFFFu, 0x9ABCDEF0u, 3u}) {
      // The product of the low halves. For A = 0xFFFFFFFF and B = 3 it is 0xFFFF * 3 = 0x2FFFD.
      uint32_t T1 = run(two(50, 0, 0), A, B, 0);
      // High half of A times low half of B, plus the carry from T1: 0xFFFF * 3 + 2 = 0x2FFFF.
      uint32_t T2 = run(Mad | H0 | H2, A, B, T1);
      // The product of the high halves takes the upper part of T2: 0 + 2 = 2.
      uint32_t T3 = run(Mad | H0 | H1 | H2, A, B, T2);
      // The other mixed product takes the lower part of T2, so that neither part is counted twice:
      // 0 + 0xFFFF = 0xFFFF.
      uint32_t T4 = run(Mad | H1, A, B, T2);
      // The cast comes first, as a 32-bit multiplication would lose the upper half.
      uint64_t Product = uint64_t(A) * B;
      // The high word is T3 plus the high half of T4, here 2 + 0 = 2.
      EXPECT_EQ(run(two(62, 0, 0, Neg), T3, T4, 0), Product >> 32);
      // The low word joins the low halves of T4 and T1, here 0xFFFF and 0xFFFD, to 0xFFFFFFFD.
      EXPECT_EQ(run(two(63, 0, 0), T4, T1, 0), uint32_t(Product));
    }
}

TEST(ModelCompute, Conversions) {
  using DT = DataType;
  const struct {
    // Bits to be read as Type, which may use only the lower ones: 0x3F0 as S8Full counts as 0xF0,
    // that is -16.
    uint32_t From;
    DT Type, To;
    // Matters between integers: -5 to U16 wraps to 0xFFFB without it and becomes 0 with it. Floats
    // out of range are clamped even without it, as 2^32 to U32 shows.
    bool Saturate;
    // Decides between neighbours: -1.5 becomes -1 toward zero but -2 downward. 65520 lies midway
    // between the largest half, 65504, and 65536, so NearestEven gives infinity and TowardZero
    // 0x7BFF.
    Rounding R;
    uint32_t Result;
  } Cases[] = {
      {0xBFC00000, DT::F32, DT::S32, false, TowardZero, ~0u},
      {0xBFC00000, DT::F32, DT::S32, false, Down, ~1u},
      {0xBF800000, DT::F32, DT::U32, false, TowardZero, 0},
      {0x4F800000, DT::F32, DT::U32, false, TowardZero, ~0u},
      {0x4B800001, DT::F32, DT::U16, false, TowardZero, 0xFFFF},
      {FNaN, DT::F32, DT::S32, false, NearestEven, 0},
      {16777217, DT::U32, DT::F32, false, NearestEven, 0x4B800000},
      {16777217, DT::U32, DT::F32, false, Up, 0x4B800001},
      {0x80000000, DT::S32, DT::F32, false, TowardZero, 0xCF000000},
      {65520, DT::U32, DT::F16, false, NearestEven, 0x7C00},
      {65520, DT::U32, DT::F16, false, TowardZero, 0x7BFF},
      {0xFFFFFFFB, DT::S32, DT::U16, false, TowardZero, 0xFFFB},
      {0xFFFFFFFB, DT::S32, DT::U16, true, TowardZero, 0},
      {0x12345, DT::U32, DT::S16, true, TowardZero, 0x7FFF},
      {0xFFFF, DT::S16, DT::U32, false, TowardZero, ~0u},
      {0x3F0, DT::S8Full, DT::S32, false, TowardZero, 0xFFFFFFF0},
      {0x3C00, DT::F16, DT::F32, false, TowardZero, F1},
      {0x33800000, DT::F32, DT::F16, false, TowardZero, 1},
  };
  for (const auto &C : Cases)
    EXPECT_EQ(convert(C.From, C.Type, C.To, C.Saturate, C.R), C.Result)
        << std::hex << C.From;
}
