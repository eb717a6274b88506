// Compares integer functions with wider integers of the host.

#include "HostProgram.h"
#include "llvm/ADT/Twine.h"
#include "gtest/gtest.h"
#include <random>

using namespace llvm;

namespace {

using Wide = __int128;

struct IntegerFunction {
  const char *Type, *Text; ///< OpenCL C expression of x, y and z.
  Wide (*Exact)(Wide, Wide, Wide);
};

#define EXACT(EXPRESSION)                                                      \
  [](Wide x, Wide y, Wide z) -> Wide { return EXPRESSION; }

Wide clamp(Wide X, Wide Low, Wide High) {
  return std::min(std::max(X, Low), High);
}
unsigned countZeros(Wide X, unsigned Width) {
  return X ? __builtin_clzll(X) - (64 - Width) : Width;
}
constexpr Wide U64 = UINT64_MAX;

const IntegerFunction Functions[] = {
    {"long", "x / y", EXACT(x / y)},
    {"long", "x % y", EXACT(x % y)},
    {"ulong", "x / y", EXACT(x / y)},
    {"ulong", "x % y", EXACT(x % y)},
    {"long", "mul_hi(x, y)", EXACT(x *y >> 64)},
    {"ulong", "mul_hi(x, y)", EXACT((unsigned __int128)x *y >> 64)},
    {"int", "mul_hi(x, y)", EXACT(x *y >> 32)},
    {"short", "mul_hi(x, y)", EXACT(x *y >> 16)},
    {"uchar", "mul_hi(x, y)", EXACT(x *y >> 8)},
    {"uint", "mad_hi(x, y, z)", EXACT(uint32_t((x * y >> 32) + z))},
    {"int", "mad_sat(x, y, z)", EXACT(clamp(x *y + z, INT32_MIN, INT32_MAX))},
    {"uint", "mad_sat(x, y, z)", EXACT(clamp(x *y + z, 0, UINT32_MAX))},
    {"long", "mad_sat(x, y, z)", EXACT(clamp(x *y + z, INT64_MIN, INT64_MAX))},
    {"ulong", "mad_sat(x, y, z)",
     EXACT(clamp((unsigned __int128)x *y > U64 ? U64 : x * y + z, 0, U64))},
    {"char", "add_sat(x, y)", EXACT(clamp(x + y, -128, 127))},
    {"long", "add_sat(x, y)", EXACT(clamp(x + y, INT64_MIN, INT64_MAX))},
    {"ushort", "sub_sat(x, y)", EXACT(clamp(x - y, 0, 65535))},
    {"ulong", "sub_sat(x, y)", EXACT(clamp(x - y, 0, U64))},
    {"int", "hadd(x, y)", EXACT((x + y) >> 1)},
    {"ulong", "rhadd(x, y)", EXACT((x + y + 1) >> 1)},
    {"int", "(int)abs_diff(x, y)", EXACT(int32_t(x > y ? x - y : y - x))},
    {"int", "rotate(x, y)",
     EXACT(int32_t(uint32_t(x) << (y & 31) | uint32_t(x) >> (-y & 31)))},
    {"uchar", "rotate(x, y)", EXACT(uint8_t(x << (y & 7) | x >> (-y & 7)))},
    {"uint", "clz(x)", EXACT(countZeros(x, 32))},
    {"ushort", "clz(x)", EXACT(countZeros(x, 16))},
    {"ulong", "clz(x)", EXACT(countZeros(x, 64))},
    {"ulong", "popcount(x)", EXACT(__builtin_popcountll(x))},
    {"int", "mul24(x << 8 >> 8, y << 8 >> 8)",
     EXACT(int32_t((int32_t(x) << 8 >> 8) * Wide(int32_t(y) << 8 >> 8)))},
    {"uint", "mad24(x >> 8, y >> 8, z)",
     EXACT(uint32_t((x >> 8) * (y >> 8) + z))},
    {"int", "convert_char_sat(x)", EXACT(clamp(x, -128, 127))},
    {"long", "convert_uint_sat(x)", EXACT(clamp(x, 0, UINT32_MAX))},
    {"ulong", "convert_int_sat(x)", EXACT(clamp(x, 0, INT32_MAX))},
};

/// Random integers of all magnitudes, including those near the limits.
class Operands {
  std::mt19937_64 Random{1};

public:
  uint64_t operator()() {
    const uint64_t Bits = Random() >> (Random() % 64);
    return Random() % 8 == 0 ? ~Bits : Bits;
  }
};

} // namespace

TEST(Integers, HaveTheValuesOfWiderOnes) {
  std::string Source;
  for (const IntegerFunction &F : Functions)
    Source +=
        ("long f" + Twine(&F - Functions) + "(long a, long b, long c) { " +
         F.Type + " x = a, y = b, z = c; return " + F.Text + "; }\n" +
         "long g" + Twine(&F - Functions) + "(long a) { return (" + F.Type +
         ")a; }\n")
            .str();
  const HostProgram Program(Source);
  for (const IntegerFunction &F : Functions) {
    const std::string Number = std::to_string(&F - Functions);
    auto *Computed = Program.getFunction<int64_t(int64_t, int64_t, int64_t)>(
        ("f" + Number).c_str());
    auto *Narrow =
        Program.getFunction<int64_t(int64_t)>(("g" + Number).c_str());
    ASSERT_TRUE(Computed && Narrow);
    const auto Widen = [&](int64_t X) {
      X = Narrow(X);
      return StringRef(F.Type) == "ulong" ? Wide(uint64_t(X)) : Wide(X);
    };
    Operands Next;
    for (unsigned I = 0; I != 20000; ++I) {
      const Wide X = Widen(Next()), Y = Widen(Next()), Z = Widen(Next());
      if (Y == 0 &&
          (F.Text == StringRef("x / y") || F.Text == StringRef("x % y")))
        continue;
      const int64_t Exact = F.Exact(X, Y, Z);
      ASSERT_EQ(Computed(X, Y, Z), Exact)
          << F.Type << ' ' << F.Text << " of " << int64_t(X) << ", "
          << int64_t(Y) << ", " << int64_t(Z);
    }
  }
}
