/*
 * Checks conversions between integers and floats, reinterpretation of bits, and access to vector
 * elements, each against a C++ expression. Simple casts share one helper that derives the IR text
 * from two C++ types. The vector tests build a value lane by lane and read it back through a
 * bitcast or an extracted element, which pins down the order of the lanes.
 */
#include "RunFixture.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

// The signedness of From and To has to fit the opcode, because To(A) extends or converts by the
// C++ types while the IR integer types carry no sign.
template <typename To, typename From> static void checkCast(std::string Name) {
  check<To, From>("%r = " + Name + " " + getIRTypeName<From>() + " %a to " +
                      getIRTypeName<To>(),
                  OF(To(A)));
}

TEST(Select, IntegerCasts) {
  checkCast<uint32_t, uint8_t>("zext");
  checkCast<uint16_t, uint8_t>("zext");
  checkCast<uint32_t, uint16_t>("zext");
  checkCast<int32_t, int8_t>("sext");
  checkCast<int16_t, int8_t>("sext");
  checkCast<int32_t, int16_t>("sext");
  checkCast<uint8_t, uint32_t>("trunc");
  checkCast<uint16_t, uint32_t>("trunc");
  checkCast<uint8_t, uint16_t>("trunc");
}

TEST(Select, FloatCasts) {
  checkCast<float, uint8_t>("uitofp");
  checkCast<float, uint16_t>("uitofp");
  checkCast<float, uint32_t>("uitofp");
  checkCast<float, int8_t>("sitofp");
  checkCast<float, int16_t>("sitofp");
  checkCast<float, int32_t>("sitofp");
  // Conversions that don't fit the integer are undefined. Values just above -1 are allowed since
  // they truncate to 0, and NaN fails both comparisons.
  auto FitsByte = OF(A > -1 && A < 128);
  auto FitsSigned = OF(std::abs(A) < 128);
  check<uint8_t, float>("%r = fptoui float %a to i8", OF(uint8_t(A)), "",
                        FitsByte);
  check<uint16_t, float>("%r = fptoui float %a to i16", OF(uint16_t(A)), "",
                         FitsByte);
  check<uint32_t, float>("%r = fptoui float %a to i32", OF(uint32_t(A)), "",
                         FitsByte);
  check<int8_t, float>("%r = fptosi float %a to i8", OF(int8_t(A)), "",
                       FitsSigned);
  check<int16_t, float>("%r = fptosi float %a to i16", OF(int16_t(A)), "",
                        FitsSigned);
  check<int32_t, float>("%r = fptosi float %a to i32", OF(int32_t(A)), "",
                        FitsSigned);
  // Through half precision: exact for these values.
  check<float, uint8_t>(
      "%h = uitofp i8 %a to half\n%r = fpext half %h to float", OF(float(A)));
  // A half has 11 significant bits, so the sums from -126.5 to 128.5 are exact.
  check<float, int8_t>(
      "%f = sitofp i8 %a to float\n%h = fptrunc float %f to half\n%d = fadd "
      "half %h, 1.5\n%r = fpext half %d to float",
      OF(A + 1.5f));
}

TEST(Select, Bitcasts) {
  check<u32, float>("%r = bitcast float %a to i32", OF(FloatToBits(A)));
  check<float, u32>("%r = bitcast i32 %a to float", OF(BitsToFloat(A)));
  // Element 0 is the lowest byte. For a = 0x11223344, %x is 0x33, %y is 0x11 and %r is 0x330011.
  check<u32, u32>("%v = bitcast i32 %a to <4 x i8>\n%x = extractelement <4 x "
                  "i8> %v, i32 1\n%y = extractelement <4 x i8> %v, i32 3\n"
                  "%x1 = zext i8 %x to i32\n%y1 = zext i8 %y to i32\n%s = shl "
                  "i32 %x1, 16\n%r = or i32 %s, %y1",
                  OF((A >> 8 & 0xFF) << 16 | A >> 24));
  check<u32, u32>("%v = bitcast i32 %a to <2 x i16>\n%x = extractelement <2 x "
                  "i16> %v, i32 1\n%r = zext i16 %x to i32",
                  OF(A >> 16));
  check<u32, uint16_t>("%v = insertelement <2 x i16> undef, i16 %a, i32 0\n%w "
                       "= insertelement <2 x i16> %v, i16 %b, i32 1\n"
                       "%r = bitcast <2 x i16> %w to i32",
                       OF(A | u32(B) << 16));
  // The i8 sum wraps, hence the uint8_t: a = 200 and b = 100 give 44, and %r is 0xC82C64C8. All
  // four lanes are written, so no undef byte reaches the result.
  check<u32, uint8_t>(
      "%c = add i8 %a, %b\n%v = insertelement <4 x i8> undef, i8 %a, i32 0\n%w "
      "= insertelement <4 x i8> %v, i8 %b, i32 1\n"
      "%x = insertelement <4 x i8> %w, i8 %c, i32 2\n%y = insertelement <4 x "
      "i8> %x, i8 %a, i32 3\n%r = bitcast <4 x i8> %y to i32",
      OF(A | B << 8 | uint8_t(A + B) << 16 | u32(A) << 24));
}

TEST(Select, VectorElements) {
  // %v3 holds a, b, 77 and 88. The mask keeps the index %n within 0 to 3, as an index past the end
  // has no defined result.
  const char *Make =
      "%v0 = insertelement <4 x i32> undef, i32 %a, i32 0\n%v1 = insertelement "
      "<4 x i32> %v0, i32 %b, i32 1\n"
      "%v2 = insertelement <4 x i32> %v1, i32 77, i32 2\n%v3 = insertelement "
      "<4 x i32> %v2, i32 88, i32 3\n%n = and i32 %b, 3\n";
  auto Element = [](u32 A, u32 B, u32 N) {
    return N == 0 ? A : N == 1 ? B : N == 2 ? 77 : 88;
  };
  check<u32, u32>(std::string(Make) +
                      "%r = extractelement <4 x i32> %v3, i32 %n",
                  OF(Element(A, B, B & 3)));
  // Lane 1 becomes 5 only if the variable index hits it; otherwise it still holds b.
  check<u32, u32>(std::string(Make) +
                      "%w = insertelement <4 x i32> %v3, i32 5, i32 %n\n%r = "
                      "extractelement <4 x i32> %w, i32 1",
                  OF((B & 3) == 1 ? 5 : B));
  // The mask picks lanes 2 and 0, giving 77 and a, so lane 1 of the result is a.
  check<u32, u32>(std::string(Make) + "%w = shufflevector <4 x i32> %v3, <4 x "
                                      "i32> undef, <2 x i32> <i32 2, i32 0>\n"
                                      "%r = extractelement <2 x i32> %w, i32 1",
                  OF(A));
}
