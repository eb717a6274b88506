//===- UniformDivisions.h - Divisions by numbers of a dispatch --*- C++ -*-===//
//
// Work-items find their row and column by divisions by an argument. All that
// depends on the divisor alone is the same for each of them: with its
// reciprocal, which a preamble computes, a division takes half as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMDIVISIONS_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMDIVISIONS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instruction.h"
#include "llvm/IR/ValueHandle.h"

namespace llvm {
class BinaryOperator;

namespace KGPU {

class UniformDivisions {
public:
  /// Whether \p I is a division of the width that this knows.
  static bool isKnown(const Instruction &I);

  /// Replaces \p Division, whose divisor all work-items share.
  void replace(BinaryOperator &Division);
  /// Puts all divisions back.
  void undo();

  /// What depends on divisors only, operands first.
  ArrayRef<Instruction *> getSharedWork() const { return SharedWork; }

private:
  /// Without its sign, if the division has one.
  struct Divisor {
    Value *Size;
    Value *Reciprocal;
  };
  const Divisor &getDivisor(BinaryOperator &Division);

  struct Replacement {
    Instruction::BinaryOps Operation;
    WeakTrackingVH Dividend; ///< may be replaced as well
    Value *Divisor;
    Instruction *Result;
  };
  SmallVector<Replacement, 8> Replacements;
  DenseMap<std::pair<Value *, unsigned>, Divisor> Divisors;
  SmallVector<Instruction *, 8> SharedWork;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMDIVISIONS_H
