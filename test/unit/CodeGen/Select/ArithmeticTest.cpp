/*
 * Pairs snippets of textual IR, which compute %r from the operands, with C++ expressions for the
 * expected result. Many integer snippets are repeated for i8, i16 and i32. Shifts and divisions
 * also pass a predicate for the operands that have a defined result. The wider divisions run again
 * under another value of a global option.
 */
#include "RunFixture.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

/// The same operation on all integer widths. "$" in \p Body is the type.
template <typename Function>
static void checkWidths(StringRef Body, Function Expected) {
  auto For = [&](const char *Type) {
    std::string Text;
    for (char C : Body)
      C == '$' ? Text += Type : Text += C;
    return Text;
  };
  check<u8, u8>(For("i8"), Expected);
  check<u16, u16>(For("i16"), Expected);
  check<u32, u32>(For("i32"), Expected);
}

TEST(Select, IntegerArithmetic) {
  checkWidths("%r = add $ %a, %b", OF(A + B));
  checkWidths("%r = sub $ %a, %b", OF(A - B));
  // On u16 a plain A * B would promote to int, and 65535 * 65535 = 4294836225 overflows it.
  // Unsigned products wrap.
  checkWidths("%r = mul $ %a, %b", OF(u32(A) * B));
  checkWidths("%r = sub $ 100, %a", OF(100 - A));
  checkWidths("%r = add $ %a, -100", OF(A - 100));
  checkWidths("%r = mul $ %a, 77", OF(77u * A));
  checkWidths("%r = and $ %a, %b", OF(A & B));
  checkWidths("%r = or $ %a, %b", OF(A | B));
  checkWidths("%r = xor $ %a, %b", OF(A ^ B));
  checkWidths("%r = xor $ %a, -1", OF(~A));
  checkWidths("%r = and $ %a, -8", OF(A & -8));
  checkWidths("%r = or $ %a, 85", OF(A | 85));
  check<u32, u32>("%r = add i32 %a, 123456789", OF(A + 123456789));
  check<u32, u32>("%r = xor i32 %a, 1431655765", OF(A ^ 0x55555555));
}

TEST(Select, Shifts) {
  // Shifting by the full width or more is undefined. The conversion to unsigned turns a negative B
  // into a huge number, so -1 is rejected too.
  auto InRange = OF(unsigned(B) < 8 * sizeof(B));
  check<u8, u8>("%r = shl i8 %a, %b", OF(A << B), "", InRange);
  check<u16, u16>("%r = shl i16 %a, %b", OF(A << B), "", InRange);
  check<u32, u32>("%r = shl i32 %a, %b", OF(A << B), "", InRange);
  check<u8, u8>("%r = lshr i8 %a, %b", OF(A >> B), "", InRange);
  check<u16, u16>("%r = lshr i16 %a, %b", OF(A >> B), "", InRange);
  check<u32, u32>("%r = lshr i32 %a, %b", OF(A >> B), "", InRange);
  check<i8, i8>("%r = ashr i8 %a, %b", OF(A >> B), "", InRange);
  check<i16, i16>("%r = ashr i16 %a, %b", OF(A >> B), "", InRange);
  check<i32, i32>("%r = ashr i32 %a, %b", OF(A >> B), "", InRange);
  check<u8, u8>("%r = lshr i8 %a, 3", OF(A >> 3));
  check<i8, i8>("%r = ashr i8 %a, 3", OF(A >> 3));
  check<u32, u32>("%r = lshr i32 1000, %b", OF(1000 >> B), "", InRange);
}

// Divisors are never zero. The only quotient that overflows is undefined.
template <typename T> static bool isDivisible(T A, T B) {
  // T(-1) is an ordinary divisor for unsigned types, 255 for u8, hence the signedness test. For i8
  // the excluded pair is -128 / -1, as 128 doesn't fit.
  return B != 0 && !(std::is_signed_v<T> && B == T(-1) &&
                     A == std::numeric_limits<T>::min());
}

// IR integers have no sign, so U and S share Type. The C++ type makes / and % match the opcode.
template <typename U> static void checkDivision(std::string Type) {
  using S = std::make_signed_t<U>;
  auto Op = [&](const char *Name) {
    return "%r = " + std::string(Name) + " " + Type + " %a, %b";
  };
  check<U, U>(Op("udiv"), OF(A / B), "", isDivisible<U>);
  check<U, U>(Op("urem"), OF(A % B), "", isDivisible<U>);
  check<S, S>(Op("sdiv"), OF(A / B), "", isDivisible<S>);
  check<S, S>(Op("srem"), OF(A % B), "", isDivisible<S>);
}

TEST(Select, Division) {
  checkDivision<u8>("i8");
  checkDivision<u16>("i16");
  checkDivision<u32>("i32");
}

TEST(Select, DivisionByTheOtherAlgorithm) {
  auto &Option = *static_cast<cl::opt<unsigned> *>(
      cl::getRegisteredOptions().lookup("enable-idiv-algo"));
  Option = 0;
  checkDivision<u16>("i16");
  checkDivision<u32>("i32");
  // The option is global to the process, so later tests see the value left here.
  Option = 1;
}

TEST(Select, FloatArithmetic) {
  check<float, float>("%r = fadd float %a, %b", OF(A + B));
  check<float, float>("%r = fsub float %a, %b", OF(A - B));
  check<float, float>("%r = fmul float %a, %b", OF(A * B));
  check<float, float>("%r = fadd float %a, -0.5", OF(A - 0.5f));
  // LLVM rejects decimal float constants that aren't exact, so 1.6f is given by its bits, widened
  // to double.
  check<float, float>("%r = fsub float 0x3FF99999A0000000, %a", OF(1.6f - A));
}
