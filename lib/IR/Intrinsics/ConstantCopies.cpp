//===- ConstantCopies.cpp - Operands of copies to constant memory ---------===//

#include "IR/Intrinsics/ConstantCopies.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"

using namespace llvm;
using namespace llvm::KGPU;

// Maps both copy intrinsics to the indexes of the same three operands: target address, first row
// and number of rows. Callers can then treat them alike; other instructions yield None.
Optional<CopiedRows> CopiedRows::of(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_ldck:
    return CopiedRows{ldck::To, ldck::ToRow, ldck::NumRows};
  case Intrinsic::kgpu_ldibk:
    return CopiedRows{ldibk::To, ldibk::ToRow, ldibk::NumRows};
  default:
    return None;
  }
}
