/*
 * Calls intrinsics with %a, %b and constants, and compares %r with C++ code for the same function.
 * A helper builds both the call and its declaration from a single argument list, so the two can't
 * disagree. Where an intrinsic is only expected to match on part of its domain, a predicate
 * restricts the operands, and the elementary functions are also allowed a tolerance. Several
 * intrinsics take a constant mode operand, and these are called once for each mode under test.
 */
#include "RunFixture.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

/// %r = a call of \p Name with %a, %b and constants.
template <typename Result, typename Operand, typename Function>
static void checkCall(std::string Name, const char *Arguments,
                      Function Expected,
                      std::function<bool(Operand, Operand)> IsDefined = nullptr,
                      double Tolerance = 0) {
  // Keeps the first word of each argument: "i32 %a, i32 7" becomes "i32, i32". The arguments have
  // to be separated by exactly ", ", and %a and %b need the IR type of Operand.
  std::string Types;
  SmallVector<StringRef, 4> Parts;
  StringRef(Arguments).split(Parts, ", ");
  for (StringRef Part : Parts)
    Types += (Types.empty() ? "" : ", ") + Part.split(' ').first.str();
  std::string Result_ = getIRTypeName<Result>();
  check<Result, Operand>(
      "%r = call " + Result_ + " @" + Name + "(" + Arguments + ")", Expected,
      "declare " + Result_ + " @" + Name + "(" + Types + ")", IsDefined,
      Tolerance);
}

TEST(Select, ElementaryFunctions) {
  // Leaves out zero, negative numbers and NaN, for which the reciprocal, roots and logarithm have
  // no ordinary result.
  auto Positive = OF(A >= 1e-6f && A < 1e10f);
  auto Small = OF(std::abs(A) < 130);
  auto Call = [](const char *Name, float (*Expected)(float),
                 std::function<bool(float, float)> Range) {
    checkCall<float, float>(Name, "float %a", OF(Expected(A)), Range, 1e-5);
  };
  Call(
      "llvm.kgpu.rcp.f32", [](float A) { return 1 / A; }, Positive);
  Call(
      "llvm.kgpu.rsq.f32", [](float A) { return 1 / std::sqrt(A); }, Positive);
  Call(
      "llvm.sqrt.f32", [](float A) { return std::sqrt(A); }, Positive);
  Call(
      "llvm.log2.f32", [](float A) { return std::log2(A); }, Positive);
  // The bound keeps results between 2^-100 and 2^100, well inside the range of normal floats.
  Call(
      "llvm.exp2.f32", [](float A) { return std::exp2(A); },
      OF(std::abs(A) < 100));
  Call(
      "llvm.kgpu.floor.f32", [](float A) { return std::floor(A); }, Small);
  Call(
      "llvm.kgpu.fceil.f32", [](float A) { return std::ceil(A); }, Small);
  Call(
      "llvm.kgpu.trunc.f32", [](float A) { return std::trunc(A); }, Small);
  Call(
      "llvm.fabs.f32", [](float A) { return std::abs(A); }, Small);
  // The fraction is measured from the floor, so it isn't negative: -0.25 gives 0.75.
  Call(
      "llvm.kgpu.fract.f32", [](float A) { return A - std::floor(A); }, Small);
}

TEST(Select, MinimumAndMaximum) {
  checkCall<i32, i32>("llvm.kgpu.imin.i32", "i32 %a, i32 %b",
                      OF(std::min(A, B)));
  checkCall<i32, i32>("llvm.kgpu.imax.i32", "i32 %a, i32 100000",
                      OF(std::max(A, 100000)));
  // Same IR type as the signed minimum, but u32 operands: for -1 and 1 the signed minimum is -1,
  // the unsigned one 1.
  checkCall<u32, u32>("llvm.kgpu.umin.i32", "i32 %a, i32 %b",
                      OF(std::min(A, B)));
  checkCall<u16, u16>("llvm.kgpu.umax.i16", "i16 %a, i16 %b",
                      OF(std::max(A, B)));
  // std::fmin returns the other operand if one is NaN, so a NaN in %a has to give 0.5.
  checkCall<float, float>("llvm.kgpu.min.f32", "float %a, float 0.5",
                          OF(std::fmin(A, 0.5f)));
  checkCall<float, float>("llvm.kgpu.max.f32", "float %a, float %b",
                          OF(std::fmax(A, B)));
}

TEST(Select, Products) {
  // The upper half of the 64-bit product: 0x80000000 * 2 is 2^32 and gives 1. Widening one factor
  // before the multiplication is essential.
  checkCall<u32, u32>("llvm.kgpu.mulhi", "i32 %a, i32 %b",
                      OF(uint64_t(A) * B >> 32));
  checkCall<i32, i32>("llvm.kgpu.mulshi", "i32 %a, i32 %b",
                      OF(int64_t(A) * B >> 32));
  // Two 24-bit factors can have a product of up to 47 bits. Multiplying as u32 keeps the low 32
  // bits without signed overflow.
  checkCall<i32, i32>("llvm.kgpu.smul24.i32", "i32 %a, i32 %b",
                      OF(u32(A) * u32(B)), OF(isInt<24>(A) && isInt<24>(B)));
  checkCall<u32, u32>("llvm.kgpu.umul24.i32", "i32 %a, i32 %b", OF(A * B),
                      OF(isUInt<24>(A) && isUInt<24>(B)));
  checkCall<u32, u32>("llvm.kgpu.umad24.i32", "i32 %a, i32 %b, i32 77",
                      OF(A * B + 77), OF(isUInt<24>(A) && isUInt<24>(B)));
  checkCall<float, float>("llvm.kgpu.mad.f32", "float %a, float %b, float 2.0",
                          OF(A * B + 2));
}

TEST(Select, Bits) {
  checkCall<u32, u32>("llvm.ctpop.i32", "i32 %a", OF(countPopulation(A)));
  checkCall<u16, u16>("llvm.ctpop.i16", "i16 %a", OF(countPopulation(A)));
  checkCall<u8, u8>("llvm.ctpop.i8", "i8 %a", OF(countPopulation(A)));
  checkCall<u32, u32>("llvm.clz.i32", "i32 %a", OF(countLeadingZeros(A)));
  checkCall<u16, u16>("llvm.clz.i16", "i16 %a", OF(countLeadingZeros(A)));
  // A has to keep its narrow type, because the count depends on it: 1 has 7 leading zeros as u8
  // and 31 as u32. For zero the count is the full width.
  checkCall<u8, u8>("llvm.clz.i8", "i8 %a", OF(countLeadingZeros(A)));
  checkCall<u32, u32>("llvm.ctz.i32", "i32 %a", OF(countTrailingZeros(A)));
  checkCall<u8, u8>("llvm.ctz.i8", "i8 %a", OF(countTrailingZeros(A)));
  checkCall<u32, u32>("llvm.bswap.i32", "i32 %a", OF(ByteSwap_32(A)));
  checkCall<u16, u16>("llvm.bswap.i16", "i16 %a", OF(ByteSwap_16(A)));
  checkCall<u32, u32>("llvm.kgpu.bfrev.i32", "i32 %a", OF(reverseBits(A)));
  // Inserts the low 5 bits of a at bit 3 of b, and 0xF8 is the mask of these bits. With a = 3 and
  // b = 0 the result is 0x18.
  checkCall<u32, u32>("llvm.kgpu.bfi.i32", "i32 5, i32 3, i32 %a, i32 %b",
                      OF((A << 3 & 0xF8) | (B & ~0xF8)));
}

/// The sum of the products of the bytes.
static u32 getDotProduct(u32 A, u32 B, bool SignedA) {
  // The bytes of B are always unsigned; SignedA affects only those of A. For A = 0xFF and B = 2
  // the sum is 510, or -2 as a u32 if A is signed.
  u32 Sum = 0;
  for (int Shift = 0; Shift != 32; Shift += 8)
    Sum += (SignedA ? int8_t(A >> Shift) : u8(A >> Shift)) * u8(B >> Shift);
  return Sum;
}

TEST(Select, SumsOfProducts) {
  // Restricts both factors to signed 16-bit values.
  auto Fits = OF(isInt<16>(i32(A)) && isInt<16>(i32(B)));
  checkCall<u32, u32>("llvm.kgpu.imad.i32", "i32 %a, i32 %b, i32 %a",
                      OF(A * B + A), Fits);
  checkCall<u32, u32>("llvm.kgpu.sad.i32", "i32 %a, i32 %b, i32 %a, i32 0",
                      OF(A + B + A));
  checkCall<u32, u32>("llvm.kgpu.sad.i32", "i32 %a, i32 %b, i32 %a, i32 2",
                      OF(A - B + A));
  checkCall<float, float>("llvm.kgpu.add.mul2", "float %a, float %b",
                          OF((A + B) * 2));
  checkCall<float, float>("llvm.kgpu.add.div2", "float %a, float %b",
                          OF((A + B) / 2));
  // Both expansions of the dot product clamp the sum.
  auto Small = OF(i32(A) < 1 << 24);
  checkCall<u32, u32>("llvm.kgpu.dp4acc", "i32 %a, i32 %b, i32 100, i32 0",
                      OF(getDotProduct(A, B, false) + 100));
  checkCall<u32, u32>("llvm.kgpu.dp4acc", "i32 %a, i32 %b, i32 100, i32 1",
                      OF(getDotProduct(A, B, true) + 100));
  // The four products add up to at most 4 * 255 * 255 = 260100. With the accumulator a below 2^24,
  // the sum stays far from the limit of i32.
  checkCall<u32, u32>("llvm.kgpu.dot.product.acc",
                      "i32 0, i32 %a, i32 %b, i32 %a",
                      OF(getDotProduct(A, B, false) + A), Small);
}

TEST(Select, ComparesAndSelectsAsCalls) {
  // The last operand selects the test: 0 asks whether a is nonzero, 1 whether it is at least 0 as
  // a signed number. For a = 0 the first picks 7 and the second b.
  checkCall<u32, u32>("llvm.kgpu.iselx.i32", "i32 %a, i32 %b, i32 7, i32 0",
                      OF(A ? B : 7));
  checkCall<u32, u32>("llvm.kgpu.iselx.i32", "i32 %a, i32 %b, i32 7, i32 1",
                      OF(i32(A) >= 0 ? B : 7));
  checkCall<u32, u32>("llvm.kgpu.iselge.i32", "i32 %a, i32 %b, i32 7",
                      OF(i32(A) >= 0 ? B : 7));
  // Differs from the previous call only at a = 0, which gives 7 here and b there.
  checkCall<u32, u32>("llvm.kgpu.iselgt.i32", "i32 %a, i32 %b, i32 7",
                      OF(i32(A) > 0 ? B : 7));
  checkCall<float, float>("llvm.kgpu.selgt.f32",
                          "float %a, float %b, float 2.0", OF(A > 0 ? B : 2));
  // Predicate 38 is "signed greater", 34 "unsigned greater".
  checkCall<u32, i32>("llvm.kgpu.icmpx.i32.i32",
                      "i32 %a, i32 %b, i32 38, i32 0", OF(A > B ? ~0u : 0));
  // The last operand sets the form of true: ~0 above, where it is 0, and 1 here. The operands are
  // u32 so that the C++ comparison is unsigned as well.
  checkCall<u32, u32>("llvm.kgpu.icmpx.i32.i32",
                      "i32 %a, i32 %b, i32 34, i32 1", OF(A > B));
}
