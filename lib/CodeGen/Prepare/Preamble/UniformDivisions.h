//===- UniformDivisions.h - Hoist reciprocals of uniform divisors ---------===//
//
// Many kernels compute a row and a column from an ID by dividing by an
// argument. This splits such a division into the reciprocal of its divisor,
// which the preamble can compute, and a multiplication. That takes less time:
//
//   %q = udiv %x, %d    =>    %r = udiv -1, %d            in the preamble
//                             %e = mulhi %x, %r           %q or %q - 1
//                             %m = sub %x, (mul %e, %d)
//                             %q = add %e, (zext (icmp uge %m, %d))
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
  /// Whether \p I is a 32-bit division or remainder whose divisor isn't
  /// constant.
  static bool isSupported(const Instruction &I);

  /// Replaces \p Division, whose divisor has to be the same for the whole
  /// dispatch.
  void replace(BinaryOperator &Division);
  /// Restores all divisions.
  void undo();

  /// The new instructions that only depend on divisors. Operands precede their
  /// users.
  ArrayRef<Instruction *> getDivisorCode() const { return DivisorCode; }

private:
  /// For signed divisions, the magnitude is the absolute value of the divisor.
  struct Divisor {
    Value *Magnitude;
    Value *Reciprocal;
  };
  const Divisor &getDivisor(BinaryOperator &Division);

  struct Replacement {
    Instruction::BinaryOps Operation;
    WeakTrackingVH Dividend; ///< May be replaced, too.
    Value *Divisor;
    Instruction *Result;
  };
  SmallVector<Replacement, 8> Replacements;
  DenseMap<std::pair<Value *, unsigned>, Divisor> Divisors;
  SmallVector<Instruction *, 8> DivisorCode;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMDIVISIONS_H
