//===- BalancedTree.h - Reduce values with a balanced tree ------*- C++ -*-===//
//
// A chain of operations has a longer critical path than a tree:
//
//   ((a + b) + c) + d   =>   (a + b) + (c + d)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_BALANCEDTREE_H
#define KCLC_IR_REWRITE_BALANCEDTREE_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Value;

namespace KGPU {

/// Reduces \p Parts to one value. \p JoinTwo combines two values, and has to be
/// associative and commutative.
template <typename Callable>
Value *combineAsTree(SmallVector<Value *, 16> Parts, Callable JoinTwo) {
  for (size_t N = 0; N + 1 < Parts.size(); N += 2)
    Parts.push_back(JoinTwo(Parts[N], Parts[N + 1]));
  return Parts.back();
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_BALANCEDTREE_H
