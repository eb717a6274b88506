//===- SoftFloats.cl - Emulate single precision with integers -------------===//
//
// The option replace-extra-flt-instrs replaces the GPU's own arithmetic with
// calls of these functions. They compute in emulated double precision
// (Doubles.cl), which is accurate enough that rounding twice returns the
// correct result. Denormals are preserved.
//
//===----------------------------------------------------------------------===//

#include "Library.h"

ulong __fadd_Func(ulong x, ulong y);
ulong __fmul_Func(ulong x, ulong y);
uint __fcmp_Func(ulong x, ulong y);
ulong __fpext_Func(uint x);
uint __fptrunc_Func(ulong x);

static ulong widen(float x) { return __fpext_Func(as_uint(x)); }
static float narrow(ulong x) { return as_float(__fptrunc_Func(x)); }

LIBRARY float __fadd(float x, float y) {
  return narrow(__fadd_Func(widen(x), widen(y)));
}
LIBRARY float __fsub(float x, float y) {
  return narrow(__fadd_Func(widen(x), widen(y) ^ 1ul << 63));
}
LIBRARY float __fmul(float x, float y) {
  return narrow(__fmul_Func(widen(x), widen(y)));
}

/// The same functions with separate names, which tests can distinguish.
LIBRARY float __faddFPTest(float x, float y) { return __fadd(x, y); }
LIBRARY float __fsubFPTest(float x, float y) { return __fsub(x, y); }
LIBRARY float __fmulFPTest(float x, float y) { return __fmul(x, y); }

/// \p predicate is that of an LLVM fcmp, which has a bit for each outcome. The
/// mangled name contains the type of the result instead of the predicate's.
bool __fcmp(float x, float y, uint predicate) __asm__("_Z6__fcmpffb");
bool __fcmp(float x, float y, uint predicate) {
  return __fcmp_Func(widen(x), widen(y)) & predicate;
}
