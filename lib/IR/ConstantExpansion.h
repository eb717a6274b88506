//===- ConstantExpansion.h - Convert constants to instructions --*- C++ -*-===//
//
// Expands constant expressions and aggregates that an instruction uses:
//
//   store i32 ptrtoint (i8* @a to i32), ...   ->   %1 = ptrtoint i8* @a to i32
//                                                  store i32 %1, ...
//
// Constants may share operands, which may share theirs. Each is expanded once
// per insertion point: a separate copy for every use would double the code at
// each level.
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

/// Expands the constant operands of one instruction.
class ConstantExpansion {
public:
  /// \p ShouldExpand selects the constants to expand, among operands of
  /// constants, too. It must only accept expressions, vectors and structures.
  explicit ConstantExpansion(function_ref<bool(const Constant &)> ShouldExpand)
      : ShouldExpand(ShouldExpand) {}

  /// Expands the operands of \p UserInst before it, and those of a PHI node at
  /// the end of the incoming block. Returns whether anything changed.
  bool run(Instruction &UserInst);

private:
  Value *get(Constant &C, Instruction &InsertPt);
  Value *compute(Constant &C, Instruction &InsertPt);

  const function_ref<bool(const Constant &)> ShouldExpand;
  SmallDenseMap<std::pair<const Instruction *, const Constant *>, Value *, 4>
      Known;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_CONSTANTEXPANSION_H
