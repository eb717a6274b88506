//===- InstrProfiler.h - Count the instructions of a program ----*- C++ -*-===//

#ifndef KCLC_REPORTS_INSTRPROFILER_H
#define KCLC_REPORTS_INSTRPROFILER_H

#include "Reports/StaticOBJStats.h"
#include "llvm/ADT/ArrayRef.h"

/// The state of a profile of the whole code section. Profiles of single kernels
/// have none.
struct KGPUProfilerStatus {
  bool InPreamble = false;
  /// The statistics at the start of a locked region, or 0 outside of one.
  MultiRun::StaticOBJStats::Counter Locked;
};

class KGPUInstrProfiler {
public:
  /// Counts one instruction word. Without \p Status, it is counted in the main
  /// body.
  static void profileShaderInstructions(uint64_t Word,
                                        MultiRun::StaticOBJStats &Stats,
                                        KGPUProfilerStatus *Status = nullptr);
};

namespace clang {

/// Counts all instructions of \p Object, which may be corrupt.
MultiRun::StaticOBJStats
profile_shader_instructions(llvm::ArrayRef<uint8_t> Object);

} // namespace clang

#endif // KCLC_REPORTS_INSTRPROFILER_H
