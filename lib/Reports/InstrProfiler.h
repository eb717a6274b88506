//===- InstrProfiler.h - Counts the instructions of a program ---*- C++ -*-===//

#ifndef KCLC_REPORTS_INSTRPROFILER_H
#define KCLC_REPORTS_INSTRPROFILER_H

#include "Reports/StaticOBJStats.h"
#include "llvm/ADT/ArrayRef.h"

/// Where in the code section a word stands. Only a profile of the whole section
/// knows that.
struct KGPUProfilerStatus {
  bool InPreamble = false;
  /// What had been counted when the program took a lock: nothing outside of
  /// locked regions.
  MultiRun::StaticOBJStats::Counter Locked;
};

class KGPUInstrProfiler {
public:
  /// Counts one instruction word. Without a status it is one of the main body.
  static void profileShaderInstructions(uint64_t Word,
                                        MultiRun::StaticOBJStats &Stats,
                                        KGPUProfilerStatus *Status = nullptr);
};

namespace clang {

/// Counts the whole program in \p Object, whose bytes may be damaged.
MultiRun::StaticOBJStats
profile_shader_instructions(llvm::ArrayRef<uint8_t> Object);

} // namespace clang

#endif // KCLC_REPORTS_INSTRPROFILER_H
