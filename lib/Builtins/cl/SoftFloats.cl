//===- SoftFloats.cl - Single precision in integers -----------------------===//
//
// What the option replace-extra-flt-instrs calls in place of the GPU's own
// arithmetic. Double precision has so many digits that rounding its results
// once more gives the right ones; denormals stay.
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

/// These have names of their own where a test wants to tell them apart.
LIBRARY float __faddFPTest(float x, float y) { return __fadd(x, y); }
LIBRARY float __fsubFPTest(float x, float y) { return __fsub(x, y); }
LIBRARY float __fmulFPTest(float x, float y) { return __fmul(x, y); }

/// \p predicate is LLVM's number: a bit for each outcome that it holds for. The
/// symbol has the result's type in place of that.
bool __fcmp(float x, float y, uint predicate) __asm__("_Z6__fcmpffb");
bool __fcmp(float x, float y, uint predicate) {
  return __fcmp_Func(widen(x), widen(y)) & predicate;
}
