//===- ConstantExpansion.h - Instructions in place of constants -*- C++ -*-===//
//
// A constant may be an expression with others as its parts, which it shares
// with further ones: a copy for each of its readers would double what is in
// front of it at each step.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_CONSTANTEXPANSION_H
#define KCLC_IR_CONSTANTEXPANSION_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class Constant;
class Instruction;
class Value;

namespace KGPU {

/// Computes what the constants that one instruction reads stand for.
class ConstantExpansion {
public:
  /// \p IsWanted tells which become instructions, also among the parts of
  /// others: expressions, and vectors and structures.
  explicit ConstantExpansion(function_ref<bool(const Constant &)> IsWanted)
      : IsWanted(IsWanted) {}

  /// Gives the operands of \p Reader what is computed in front of it, for a PHI
  /// node at the ends of the blocks that its values come from. False if nothing
  /// is wanted.
  bool run(Instruction &Reader);

private:
  Value *get(Constant &C, Instruction &Place);
  Value *compute(Constant &C, Instruction &Place);

  const function_ref<bool(const Constant &)> IsWanted;
  SmallDenseMap<std::pair<const Instruction *, const Constant *>, Value *, 4>
      Known;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_CONSTANTEXPANSION_H
