//===- RetypedCalls.h - The same intrinsic with other types -----*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_RETYPEDCALLS_H
#define KCLC_IR_REWRITE_RETYPEDCALLS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class CallInst;
class Type;
class Value;

namespace KGPU {
/// Calls the intrinsic of \p Old in front of it, with its metadata and name;
/// null if there is none with these types.
CallInst *callWithTypes(CallInst &Old, Type *Result,
                        ArrayRef<Value *> Arguments);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_RETYPEDCALLS_H
