//===- SimpleTimer.h - Wall-clock stopwatches of the compile phases -------===//
//
// A fixed set of stopwatches, off until somebody wants to measure. They are
// process-wide; what several threads spend in one phase adds up.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_SIMPLETIMER_H
#define KCLC_SUPPORT_SIMPLETIMER_H

#include <cstdint>

namespace llvm {

class SimpleTimer {
public:
  enum Id : uint32_t {
    BackEndCompile = 1, // 2 to 7: steps inside it
    FixedPipeline = 8,  // 9: an inner step
    InstructionSelection = 14,
    BlockSelectionGraph = 26,
    BlockSelection = 28,
    LiveIntervalAnalysis = 30,
    FastLiveVariables = 32,
    CombinerBeforeAllocation = 33,
    CombinerAfterAllocation = 34,
    RegisterRewriting = 35,
    SafeModeNops = 36,
    AttributeInsertion = 37,
    ObjectEncoding = 38,
    NumTimers = 41
  };

  static void resetAllTimers();
  static void startTimer(uint32_t Id);
  static void endTimer(uint32_t Id);
  static void enableTimer(uint32_t Id);
  static void disableTimer(uint32_t Id);
  static uint64_t getMicroseconds(uint32_t Id);
};

} // namespace llvm

#endif // KCLC_SUPPORT_SIMPLETIMER_H
