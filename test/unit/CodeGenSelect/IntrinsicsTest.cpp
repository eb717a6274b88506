/*
 * Tests instruction selection one intrinsic call at a time. checkCall writes the call and its
 * declaration as IR text and passes both to check, together with a C++ expression for the expected
 * result. In that expression A and B correspond to %a and %b, while constants in the argument text
 * have to be repeated by hand. A case can also bring a condition on its operands and a tolerance,
 * which are null and 0 otherwise.
 */
#include "RunFixture.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

using i16 = int16_t;
using i32 = int32_t;
using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;

/// %r = the call of \p Name with %a, %b and constants.
template <typename Result, typename Operand, typename Function>
static void checkCall(std::string Name, const char *Arguments,
                      Function Expected,
                      std::function<bool(Operand, Operand)> IsDefined = nullptr,
                      double Tolerance = 0) {
  std::string Types;
  SmallVector<StringRef, 4> Parts;
  StringRef(Arguments).split(Parts, ", ");
  // The declaration needs types without operands, so the first word of each argument is kept: "i32
  // %a, i32 100000" gives "i32, i32". The split relies on a comma followed by one blank.
  for (StringRef Part : Parts)
    Types += (Types.empty() ? "" : ", ") + Part.split(' ').first.str();
  std::string Result_ = getTypeName<Result>();
  check<Result, Operand>(
      "%r = call " + Result_ + " @" + Name + "(" + Arguments + ")", Expected,
      "declare " + Result_ + " @" + Name + "(" + Types + ")", IsDefined,
      Tolerance);
}

TEST(Select, ElementaryFunctions) {
  // Keeps out zero, negative numbers and NaN, for which the comparisons are false.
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
  // 2^100 and 2^-100 are both normal floats, so results neither overflow nor become denormal.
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
  Call(
      "llvm.kgpu.fract.f32", [](float A) { return A - std::floor(A); }, Small);
}

TEST(Select, MinimumAndMaximum) {
  checkCall<i32, i32>("llvm.kgpu.imin.i32", "i32 %a, i32 %b",
                      OF(std::min(A, B)));
  checkCall<i32, i32>("llvm.kgpu.imax.i32", "i32 %a, i32 100000",
                      OF(std::max(A, 100000)));
  // The IR type is i32 here too; u32 makes std::min compare unsigned, so that 0xFFFFFFFF and 1
  // give 1.
  checkCall<u32, u32>("llvm.kgpu.umin.i32", "i32 %a, i32 %b",
                      OF(std::min(A, B)));
  checkCall<u16, u16>("llvm.kgpu.umax.i16", "i16 %a, i16 %b",
                      OF(std::max(A, B)));
  checkCall<float, float>("llvm.kgpu.min.f32", "float %a, float 0.5",
                          OF(std::fmin(A, 0.5f)));
  checkCall<float, float>("llvm.kgpu.max.f32", "float %a, float %b",
                          OF(std::fmax(A, B)));
}

TEST(Select, Products) {
  // The cast comes before the product, whose upper half would be lost otherwise: 0x80000000 * 2
  // gives 1.
  checkCall<u32, u32>("llvm.kgpu.mulhi", "i32 %a, i32 %b",
                      OF(uint64_t(A) * B >> 32));
  checkCall<i32, i32>("llvm.kgpu.mulshi", "i32 %a, i32 %b",
                      OF(int64_t(A) * B >> 32));
  // Multiplying as u32 avoids signed overflow on the host, and the low 32 bits are the same: -2 *
  // 3 gives 0xFFFFFFFA.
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
  // The count depends on the width of A: 1 has 7 leading zeros as u8 and 31 as u32.
  checkCall<u8, u8>("llvm.clz.i8", "i8 %a", OF(countLeadingZeros(A)));
  checkCall<u32, u32>("llvm.ctz.i32", "i32 %a", OF(countTrailingZeros(A)));
  checkCall<u8, u8>("llvm.ctz.i8", "i8 %a", OF(countTrailingZeros(A)));
  checkCall<u32, u32>("llvm.bswap.i32", "i32 %a", OF(ByteSwap_32(A)));
  checkCall<u16, u16>("llvm.bswap.i16", "i16 %a", OF(ByteSwap_16(A)));
  checkCall<u32, u32>("llvm.kgpu.bfrev.i32", "i32 %a", OF(reverseBits(A)));
  // Width 5 and offset 3 give the mask 0x1F << 3 = 0xF8. With A = 1 and B = 0xFFFFFFFF, the result
  // is 0xFFFFFF0F.
  checkCall<u32, u32>("llvm.kgpu.bfi.i32", "i32 5, i32 3, i32 %a, i32 %b",
                      OF((A << 3 & 0xF8) | (B & ~0xF8)));
}
