//===- CountedLoop.h - Insert a counted loop --------------------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_COUNTEDLOOP_H
#define KCLC_IR_REWRITE_COUNTEDLOOP_H

#include "llvm/IR/IRBuilder.h"

namespace llvm::KGPU {

/// Inserts a loop with \p Count iterations before \p Before. Returns the
/// induction variable, and sets \p B to the end of the loop body.
Value *startCountedLoop(IRBuilder<> &B, Instruction &Before, Value *Count);

} // namespace llvm::KGPU

#endif // KCLC_IR_REWRITE_COUNTEDLOOP_H
