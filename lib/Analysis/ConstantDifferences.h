//===- ConstantDifferences.h - Which numbers differ by a constant ---------===//
//
// Every value of a function is worked out once with a random number for each
// that is not known (random interpretation). Sums that are equal then have
// equal results, whatever they are written like, and others next to never.
// Questions that scalar evolution answers in a thousand steps take a comparison
// here. It is no proof, though: numbers count as if they never overflowed.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_CONSTANTDIFFERENCES_H
#define KCLC_ANALYSIS_CONSTANTDIFFERENCES_H

#include "llvm/ADT/DenseMap.h"

namespace llvm {
class BasicBlock;
class DataLayout;
class GEPOperator;
class User;
class Value;

namespace KGPU {

/// Values that differ by a constant have the same variable part.
struct LinearForm {
  uint64_t Variable = 0, Constant = 0;

  LinearForm operator+(LinearForm Other) const {
    return {Variable + Other.Variable, Constant + Other.Constant};
  }
  LinearForm operator-(LinearForm Other) const {
    return {Variable - Other.Variable, Constant - Other.Constant};
  }
  LinearForm operator*(LinearForm Other) const {
    return {Variable * (Other.Variable + Other.Constant) +
                Constant * Other.Variable,
            Constant * Other.Constant};
  }
  /// Stands for the whole value.
  uint64_t getHash() const { return Variable + Constant; }
};

class ConstantDifferences {
public:
  explicit ConstantDifferences(const DataLayout &Layout) : Layout(Layout) {}

  /// Blocks come after those that dominate them.
  void add(const BasicBlock &BB);
  /// Values that are not known yet are unlike all others.
  LinearForm get(const Value &V);

private:
  LinearForm compute(const User &Operation);
  LinearForm computeAddress(const GEPOperator &Address);
  /// For what is no sum: equal operations have equal results.
  LinearForm combine(const User &Operation);
  LinearForm makeNew();

  const DataLayout &Layout;
  DenseMap<const Value *, LinearForm> Known;
  uint64_t NumNew = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_CONSTANTDIFFERENCES_H
