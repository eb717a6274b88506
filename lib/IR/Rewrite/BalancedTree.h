//===- BalancedTree.h - One value of many -----------------------*- C++ -*-===//
//
// Joined in a row, each value would wait for all before it:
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

/// \p JoinTwo makes one value of two, in any order.
template <typename Callable>
Value *combineAsTree(SmallVector<Value *, 16> Parts, Callable JoinTwo) {
  for (size_t N = 0; N + 1 < Parts.size(); N += 2)
    Parts.push_back(JoinTwo(Parts[N], Parts[N + 1]));
  return Parts.back();
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_BALANCEDTREE_H
