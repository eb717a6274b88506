//===- RegisterBudget.h - Which registers a module may use ------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERBUDGET_H
#define KCLC_CODEGEN_TARGET_REGISTERBUDGET_H

#include "CodeGen/Target/KGPUTargetMachine.h"

namespace llvm {
namespace KGPU {

/// Decides, once per module, whether half and full registers share one pool.
/// They can only when no kernel calls anything: callers and callees would have
/// to agree on what lies where.
bool tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERBUDGET_H
