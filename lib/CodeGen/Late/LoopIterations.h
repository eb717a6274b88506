//===- LoopIterations.h - Estimate how often a block runs -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_LATE_LOOPITERATIONS_H
#define KCLC_CODEGEN_LATE_LOOPITERATIONS_H

#include "llvm/CodeGen/MachineLoopInfo.h"

namespace llvm {

/// Returns how often \p Block runs for each call of its function. Assumes 8
/// iterations for each loop around it, up to 4 nested ones.
inline unsigned getLoopIterations(const MachineLoopInfo &Loops,
                                  const MachineBasicBlock &Block) {
  constexpr unsigned LogIterations = 3, MaxDepth = 4;
  return 1u << LogIterations * std::min(Loops.getLoopDepth(&Block), MaxDepth);
}

} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LOOPITERATIONS_H
