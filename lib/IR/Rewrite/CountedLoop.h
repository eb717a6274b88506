//===- CountedLoop.h - A loop in front of an instruction --------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_COUNTEDLOOP_H
#define KCLC_IR_REWRITE_COUNTEDLOOP_H

#include "llvm/IR/IRBuilder.h"

namespace llvm::KGPU {

/// Begins a loop in front of \p Before that counts to \p Count. Leaves \p B
/// where the work of one iteration goes, and returns the counter.
Value *startCountedLoop(IRBuilder<> &B, Instruction &Before, Value *Count);

} // namespace llvm::KGPU

#endif // KCLC_IR_REWRITE_COUNTEDLOOP_H
