//===- ConstantDifferences.h - Values that differ by a constant -*- C++ -*-===//
//
// Finds values that differ only by a constant, even if their sums and products
// are arranged differently:
//
//   x * 4 + y   and   y + 4 * (x + 2)
//
// Uses random interpretation: evaluates each value once, with a random number
// for each unknown input. Equal sums of products then have equal results, and
// different ones almost never do.
//
// A comparison is much cheaper than the difference of two SCEVs. But it is no
// proof: the arithmetic ignores overflow, and treats each `or` as an addition.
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

/// A value as a variable part plus a constant, both evaluated modulo 2^64.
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
  /// The hash of the whole value.
  uint64_t getHash() const { return Variable + Constant; }
};

class ConstantDifferences {
public:
  explicit ConstantDifferences(const DataLayout &Layout) : Layout(Layout) {}

  /// Evaluates \p BB. Dominating blocks have to be added first, so that get()
  /// finds the operands of each instruction and needs no deep recursion.
  void add(const BasicBlock &BB);
  /// The form of \p V, which is evaluated now if it hasn't been before.
  LinearForm get(const Value &V);

private:
  LinearForm compute(const User &Operation);
  LinearForm computeAddress(const GEPOperator &Address);
  /// Hashes a non-linear operation: equal ones give equal forms.
  LinearForm combine(const User &Operation);
  LinearForm makeUnknown();

  const DataLayout &Layout;
  DenseMap<const Value *, LinearForm> Known;
  uint64_t NumUnknown = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_CONSTANTDIFFERENCES_H
