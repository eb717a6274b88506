//===- IntegerRanges.cpp - Value ranges of integers -----------------------===//

#include "Analysis/IntegerRanges.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

// Bounds an integer by recursion through extensions and through minimum and maximum calls, LLVM's
// own as well as the GPU's, and leaves other values to computeConstantRange. The recursion passes
// through both functions: getRange hands itself to getMinMaxRange as the callback for the
// operands, one level deeper each time.
Optional<ConstantRange>
KGPU::getMinMaxRange(const CallInst &Call,
                     function_ref<ConstantRange(Value &)> GetRange) {
  const auto Operand = [&](unsigned N) {
    return GetRange(*Call.getArgOperand(N));
  };
  switch (KGPU::getIntrinsicID(Call)) {
  case Intrinsic::smax:
  case Intrinsic::kgpu_imax:
    return Operand(0).smax(Operand(1));
  case Intrinsic::smin:
  case Intrinsic::kgpu_imin:
    return Operand(0).smin(Operand(1));
  case Intrinsic::umax:
  case Intrinsic::kgpu_umax:
    return Operand(0).umax(Operand(1));
  case Intrinsic::umin:
  case Intrinsic::kgpu_umin:
    return Operand(0).umin(Operand(1));
  default:
    return None;
  }
}

static ConstantRange getRange(const Value &V, unsigned Depth) {
  const unsigned Width = V.getType()->getScalarSizeInBits();
  // The full range holds for any value, so it is a correct answer when the walk stops here.
  // Without a limit, work could double per level, since both operands of a minimum are followed.
  if (Depth == MaxAnalysisRecursionDepth)
    return ConstantRange::getFull(Width);
  if (const auto *Call = dyn_cast<CallInst>(&V))
    if (const auto Limited = KGPU::getMinMaxRange(*Call, [&](Value &Operand) {
          return getRange(Operand, Depth + 1);
        }))
      return *Limited;
  // The operand's range has its own narrower width and must be cast to this one. An i8 about which
  // nothing is known still gives [0, 256) after a zext to i32, and [-128, 128) after a sext.
  if (isa<SExtInst, ZExtInst>(V)) {
    const auto &Extension = cast<CastInst>(V);
    return getRange(*Extension.getOperand(0), Depth + 1)
        .castOp(Extension.getOpcode(), Width);
  }
  return computeConstantRange(&V, /*ForSigned=*/false);
}

ConstantRange KGPU::getIntegerRange(const Value &V) { return getRange(V, 0); }
