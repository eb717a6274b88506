//===- RetypedCalls.h - Change overload types of intrinsic calls ----------===//

#ifndef KCLC_IR_REWRITE_RETYPEDCALLS_H
#define KCLC_IR_REWRITE_RETYPEDCALLS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class CallInst;
class Type;
class Value;

namespace KGPU {
/// Emits a call of the same intrinsic before \p Old, with other types but the
/// same metadata and name. Returns null if the intrinsic doesn't support these
/// types.
CallInst *callWithTypes(CallInst &Old, Type *Result,
                        ArrayRef<Value *> Arguments);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_RETYPEDCALLS_H
