//===- Members.h - What structures and arrays consist of --------*- C++ -*-===//
//
// A member here is what is left when all structures and arrays within each
// other have been opened. That of a value which is none is the value itself.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_MEMBERS_H
#define KCLC_IR_REWRITE_MEMBERS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

struct Member {
  SmallVector<unsigned, 4> Path; ///< where it lies
  Type *T;
};

SmallVector<Member, 8> getMembers(Type *T);

/// Appends the members of \p V to \p Parts.
void splitIntoMembers(IRBuilder<> &B, Value *V,
                      SmallVectorImpl<Value *> &Parts);
/// The value of type \p T that has the members \p Parts.
Value *joinMembers(IRBuilder<> &B, ArrayRef<Value *> Parts, Type *T);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_MEMBERS_H
