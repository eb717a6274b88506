//===- LoopIterations.h - How often a block may run -------------*- C++ -*-===//
//
// For estimates over whole functions: a loop counts as a few iterations.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_LOOPITERATIONS_H
#define KCLC_CODEGEN_LATE_LOOPITERATIONS_H

#include "llvm/CodeGen/MachineLoopInfo.h"

namespace llvm {

inline unsigned getLoopIterations(const MachineLoopInfo &Loops,
                                  const MachineBasicBlock &Block) {
  constexpr unsigned LogIterations = 3, MostLoops = 4;
  return 1u << LogIterations * std::min(Loops.getLoopDepth(&Block), MostLoops);
}

} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LOOPITERATIONS_H
