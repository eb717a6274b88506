//===- ExchangeLoop.h - Compare-and-swap loops for atomic updates ---------===//
//
// The GPU's atomic instructions update whole words, and only with integer
// operations. Other updates, such as additions of floats and updates of bytes,
// become a loop:
//
//   do
//     new = update(old);
//   while (!atomic_compare_exchange(object, &old, new));
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_EXCHANGELOOP_H
#define KCLC_BUILTINS_EXCHANGELOOP_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Atomically replaces the value at \p Object, which has type \p Data, with the
/// result of \p Update. Returns the old value. Moves \p B after the loop.
Value *emitCmpXchgLoop(IRBuilder<> &B, Value *Object, Type *Data,
                       AtomicOrdering Order, SyncScope::ID Scope,
                       function_ref<Value *(Value *Old)> Update);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_EXCHANGELOOP_H
