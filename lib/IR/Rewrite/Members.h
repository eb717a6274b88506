//===- Members.h - Values in nested aggregates ------------------*- C++ -*-===//
//
// The members of a structure or array are the values within it that aren't
// aggregates themselves, at any depth. A value of another type is its own only
// member.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_MEMBERS_H
#define KCLC_IR_REWRITE_MEMBERS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

struct Member {
  SmallVector<unsigned, 4> Path; ///< Indexes for extractvalue.
  Type *T;
};

SmallVector<Member, 8> getMembers(Type *T);

/// Appends the members of \p V to \p Parts.
void splitIntoMembers(IRBuilder<> &B, Value *V,
                      SmallVectorImpl<Value *> &Parts);
/// Builds a value of type \p T from its members \p Parts.
Value *joinMembers(IRBuilder<> &B, ArrayRef<Value *> Parts, Type *T);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_MEMBERS_H
