//===- FloatModes.h - Floating-point modes of the host --------------------===//

#ifndef KCLC_TEST_FLOATMODES_H
#define KCLC_TEST_FLOATMODES_H

#ifdef __aarch64__
#include <arm_acle.h>
#else
#include <xmmintrin.h>
#endif

/// Gets and sets the floating-point control register of the calling thread.
struct FloatModes {
#ifdef __aarch64__
  static constexpr unsigned FlushDenormals = 1 << 24;
  static unsigned get() { return __arm_rsr64("fpcr"); }
  static void set(unsigned Modes) { __arm_wsr64("fpcr", Modes); }
#else
  static constexpr unsigned FlushDenormals = 0x8040;
  static unsigned get() { return _mm_getcsr(); }
  static void set(unsigned Modes) { _mm_setcsr(Modes); }
#endif
};

#endif // KCLC_TEST_FLOATMODES_H
