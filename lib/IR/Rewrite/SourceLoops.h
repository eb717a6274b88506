//===- SourceLoops.h - Loops by the order of the source ---------*- C++ -*-===//
//
// No path leads from a `break` back to the start of its loop, so that stock
// analyses take the code in front of it for code behind the loop. While blocks
// stand in the order of the source, they show what the program has in its loop:
// all from the start to the last branch back.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_SOURCELOOPS_H
#define KCLC_IR_REWRITE_SOURCELOOPS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include <memory>
#include <vector>

namespace llvm {
class BasicBlock;
class Function;

namespace KGPU {

/// The loop from block \p First to block \p Last.
struct SourceLoop {
  size_t First, Last;
  SourceLoop *Parent;
  bool MeetsLanes = false;

  bool contains(size_t Place) const { return First <= Place && Place <= Last; }
};

struct SourceLoops {
  /// Finds the loops of \p F, and which have a block that \p MeetsLanes.
  SourceLoops(Function &F, function_ref<bool(const BasicBlock &)> MeetsLanes);

  std::vector<BasicBlock *> Blocks;
  DenseMap<const BasicBlock *, size_t> Places;
  std::vector<std::unique_ptr<SourceLoop>> Loops; ///< outer ones first
  std::vector<SourceLoop *> Innermost;            ///< of each block, or null

private:
  void findLoops();
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_SOURCELOOPS_H
