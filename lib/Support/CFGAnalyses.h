//===- CFGAnalyses.h - Preserve analyses of the CFG -------------*- C++ -*-===//
//
// For getAnalysisUsage of passes that don't change the CFG. The function of
// AnalysisUsage asks all registered passes each time. In short programs, that
// took 0.8 % of the compile time: pipelines have hundreds of passes.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_CFGANALYSES_H
#define KCLC_SUPPORT_CFGANALYSES_H

#include "llvm/Pass.h"

namespace llvm {
namespace KGPU {

/// Has the same effect as AnalysisUsage::setPreservesCFG.
inline void setPreservesCFG(AnalysisUsage &AU) {
  // All passes have been registered before the first pipeline is built.
  static const AnalysisUsage OfCFG = [] {
    AnalysisUsage Result;
    Result.setPreservesCFG();
    return Result;
  }();
  for (const AnalysisID ID : OfCFG.getPreservedSet())
    AU.addPreservedID(ID);
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_SUPPORT_CFGANALYSES_H
