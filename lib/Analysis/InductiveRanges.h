//===- InductiveRanges.h - Value ranges that hold by induction --*- C++ -*-===//
//
// Interval analysis: computes the range of an integer from the ranges of its
// operands, and from the conditions under which it is used. Unlike LLVM's value
// ranges, these also exist for values that depend on themselves through a loop,
// since they hold in an iteration if they did in the one before:
//
//   int low = 0, high = n;
//   while (low < high) {
//     int middle = (low + high) / 2;     low, high and middle aren't negative
//     if (a[middle] < x)
//       low = middle + 1;
//     else
//       high = middle;
//   }
//
//   sum = (sum + byte) % 65521;          sum is less than 65521
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDUCTIVERANGES_H
#define KCLC_ANALYSIS_INDUCTIVERANGES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/InstrTypes.h"
#include <memory>

namespace llvm {
class DominatorTree;
class Instruction;
class SelectInst;

namespace KGPU {

/// Keeps the ranges that it has computed: don't erase instructions that it may
/// have visited before it is destroyed.
class InductiveRanges {
public:
  InductiveRanges(const DataLayout &DL, const DominatorTree &DT)
      : DL(DL), DT(DT) {}

  /// The range of \p V, an integer or a vector of integers, if \p User
  /// executes.
  ConstantRange get(Value &V, const Instruction &User);

  /// Whether \p V is at least 0 and less than the absolute value of \p Divisor
  /// if \p User executes, or the divisor is 0. It doesn't have to be a
  /// constant.
  bool isReduced(Value &V, Value &Divisor, bool IsSigned,
                 const Instruction &User);

private:
  /// A comparison with another value that is true where an operand is used.
  using Condition = std::pair<CmpInst::Predicate, Value *>;
  struct Node;
  struct Operand {
    Value *V;
    SmallVector<Condition, 1> Conditions;
    /// How \c V is computed, if more is known about its operands here: in x < 0
    /// ? x + n : x, the first x is negative.
    std::shared_ptr<Node> Definition;
  };
  struct Node {
    Instruction *I;
    SmallVector<Operand, 2> Operands;
    /// Whether the first operand of a difference is known to be at least as
    /// large as the second one, as unsigned and as signed numbers.
    bool IsOrdered = false, IsSignedOrdered = false;
  };

  void addConditions(Operand &O, const User &U, const BasicBlock &Block,
                     const BasicBlock *Successor) const;
  Operand getOperand(Value &V, const BasicBlock &Block,
                     const BasicBlock *Successor = nullptr);
  bool isTrueAt(const Value &Test, bool IsTrue, const BasicBlock &Block,
                const BasicBlock *Successor, unsigned Depth) const;
  ConstantRange getLeafRange(const Value &V) const;
  void collect(Value &V, SmallVectorImpl<Node> &Nodes);
  Node createNode(Instruction &I);
  Operand getArm(SelectInst &Select, bool IsTrue);
  void collect(const Operand &O, SmallVectorImpl<Node> &Nodes);
  void solve(ArrayRef<Node> Nodes);
  ConstantRange getRange(const Operand &O) const;
  ConstantRange computeRange(const Node &N) const;

  const DataLayout &DL;
  const DominatorTree &DT;
  DenseMap<const Value *, ConstantRange> Ranges;
  /// The number of values whose operands are being collected.
  unsigned NumOpen = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDUCTIVERANGES_H
