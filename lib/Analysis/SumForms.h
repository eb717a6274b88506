//===- SumForms.h - Which numbers differ by a constant ----------*- C++ -*-===//
//
// Every value of a function is worked out once with a random number for each
// that is not known (random interpretation). Sums that are equal then have
// equal results, whatever they are written like, and others next to never.
// Questions that scalar evolution answers in a thousand steps take a comparison
// here. It is no proof, though: numbers count as if they never overflowed.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_SUMFORMS_H
#define KCLC_ANALYSIS_SUMFORMS_H

#include "llvm/ADT/DenseMap.h"

namespace llvm {
class BasicBlock;
class DataLayout;
class GEPOperator;
class User;
class Value;

namespace KGPU {

/// Values that differ by a constant have the same variable part.
struct SumForm {
  uint64_t Variable = 0, Constant = 0;

  SumForm operator+(SumForm Other) const {
    return {Variable + Other.Variable, Constant + Other.Constant};
  }
  SumForm operator-(SumForm Other) const {
    return {Variable - Other.Variable, Constant - Other.Constant};
  }
  SumForm operator*(SumForm Other) const {
    return {Variable * (Other.Variable + Other.Constant) +
                Constant * Other.Variable,
            Constant * Other.Constant};
  }
  /// Stands for the whole value.
  uint64_t getHash() const { return Variable + Constant; }
};

class SumForms {
public:
  explicit SumForms(const DataLayout &Layout) : Layout(Layout) {}

  /// Blocks come after those that dominate them.
  void add(const BasicBlock &BB);
  /// Values that are not known yet are unlike all others.
  SumForm get(const Value &V);

private:
  SumForm compute(const User &Operation);
  SumForm computeAddress(const GEPOperator &Address);
  /// For what is no sum: equal operations have equal results.
  SumForm combine(const User &Operation);
  SumForm makeNew();

  const DataLayout &Layout;
  DenseMap<const Value *, SumForm> Known;
  uint64_t NumNew = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_SUMFORMS_H
