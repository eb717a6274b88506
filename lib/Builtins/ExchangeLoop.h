//===- ExchangeLoop.h - Atomic updates without an instruction ---*- C++ -*-===//
//
// Memory only exchanges whole words, and combines nothing but integers. Any
// other update computes the new word itself, and tries again when somebody else
// has written in between (a compare-and-swap loop).
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_EXCHANGELOOP_H
#define KCLC_BUILTINS_EXCHANGELOOP_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Writes what \p Update makes of the number at \p Object, which has type
/// \p Data. Returns the old one. \p B goes on behind the loop.
Value *exchangeInLoop(IRBuilder<> &B, Value *Object, Type *Data,
                      AtomicOrdering Order, SyncScope::ID Scope,
                      function_ref<Value *(Value *Old)> Update);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_EXCHANGELOOP_H
