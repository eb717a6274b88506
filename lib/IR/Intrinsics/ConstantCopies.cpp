//===- ConstantCopies.cpp - Constants that sub-groups copy ----------------===//

#include "IR/Intrinsics/ConstantCopies.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"

using namespace llvm;
using namespace llvm::KGPU;

Optional<CopiedRows> CopiedRows::of(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_ldck:
    return CopiedRows{RowCopy::To, RowCopy::ToRow, RowCopy::NumRows};
  case Intrinsic::kgpu_ldibk:
    return CopiedRows{TexelCopy::To, TexelCopy::ToRow, TexelCopy::NumRows};
  default:
    return None;
  }
}
