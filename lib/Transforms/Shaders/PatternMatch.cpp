//===- PatternMatch.cpp - Peephole rewrites of shaders' intrinsics --------===//
//
// Replaces calls of intrinsics in shaders with cheaper ones:
//
//   min(max(x, 0), 0.5)      ->  clamp(min(x, 0.5))
//   shuffle(x, my_lane + 1)  ->  shuffle_down(x, 1)
//   match(a) & match(b)      ->  match((a, b)), in MatchMerging.cpp
//   kill(a < 0 || b < 0)     ->  kill(a < 0), kill(b < 0), in KillSplitting.cpp
//
// clamp(x) limits x to the range from 0 to 1, usually without cost.
//
// A texture sample can have gradients as operands, one for each pixel. If they
// are the same in all pixels of a quad, the sample is changed to one with
// gradients for the quad, which is faster. Samples of cube maps remain.
//
// Drivers can mark samples that read a texture at the position of their pixel
// on the screen. The pass removes the mark if the sample has other coordinates
// (ScreenCoordinates.cpp).
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/PatternMatch.h"
#include "Analysis/UniformitySources.h"
#include "Chip/ModuleInfo.h"
#include "Chip/NaNSemantics.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "PassSteps.h"
#include "Transforms/Shaders/Patterns.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace llvm {
class InstPatternMatch : public FunctionPass {
public:
  static char ID;
  InstPatternMatch() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace llvm

static constexpr KGPU::PassStep MergeMatches{"kgpu-merge-matches"},
    SplitKills{"kgpu-split-kills"};

char InstPatternMatch::ID = 0;
INITIALIZE_PASS_WITH_STEPS(InstPatternMatch, "InstPatternMatch",
                           "Instruction Pattern Match", &MergeMatches,
                           &SplitKills)

FunctionPass *llvm::createInstPatternMatchPass() {
  return new InstPatternMatch;
}

static Value *call(IRBuilder<> &B, unsigned Id, ArrayRef<Type *> Types,
                   ArrayRef<Value *> Operands) {
  return B.CreateCall(
      KGPU::getDeclaration(B.GetInsertBlock()->getModule(), Id, Types),
      Operands);
}

//===----------------------------------------------------------------------===//
// Clamps
//===----------------------------------------------------------------------===//

namespace {
/// The min or max of a value and a constant.
struct MinMax {
  Value *X = nullptr;
  const ConstantFP *C = nullptr;
};
} // namespace

static MinMax matchMinMax(const Value &V, unsigned Id) {
  const auto *Call = dyn_cast<CallInst>(&V);
  if (!Call || KGPU::getIntrinsicID(*Call) != Id)
    return {};
  for (unsigned N : {0, 1})
    if (const auto *C = dyn_cast<ConstantFP>(Call->getArgOperand(N)))
      return {Call->getArgOperand(1 - N), C};
  return {};
}

/// Rewrites a min of a max, or the reverse, if both constants are from 0 to 1
/// and the lower one is 0 or the upper one 1. Clamping to that range is free.
static Value *rewriteClamp(CallInst &Outer, IRBuilder<> &B) {
  const bool IsMin = KGPU::getIntrinsicID(Outer) == Intrinsic::kgpu_min;
  const MinMax OuterMinMax =
      matchMinMax(Outer, IsMin ? Intrinsic::kgpu_min : Intrinsic::kgpu_max);
  if (!OuterMinMax.C || !OuterMinMax.X->hasOneUse())
    return nullptr;
  const MinMax InnerMinMax = matchMinMax(
      *OuterMinMax.X, IsMin ? Intrinsic::kgpu_max : Intrinsic::kgpu_min);
  if (!InnerMinMax.C)
    return nullptr;
  const ConstantFP *Upper = IsMin ? OuterMinMax.C : InnerMinMax.C,
                   *Lower = IsMin ? InnerMinMax.C : OuterMinMax.C;
  const APFloat One(Upper->getValueAPF().getSemantics(), 1);
  const bool IsOne = Upper->isExactlyValue(1), IsZero = Lower->isZero();
  if ((!IsOne && !IsZero) || Upper->isNegative() ||
      Upper->getValueAPF() > One || (!IsZero && Lower->isNegative()) ||
      Lower->getValueAPF() > One)
    return nullptr;
  // min and max ignore a NaN, so that the inner call returns its constant.
  // Unless that is the lower limit and the upper one is 1, the new code may
  // return the other limit.
  if (!(IsMin && IsOne) && !cast<CallInst>(OuterMinMax.X)->hasNoNaNs() &&
      !KGPU::mayDropNaNs(*Outer.getModule()))
    return nullptr;
  Type *T = Outer.getType();
  Value *X = InnerMinMax.X;
  if (!IsZero)
    X = call(B, Intrinsic::kgpu_max, T, {X, const_cast<ConstantFP *>(Lower)});
  else if (!IsOne)
    X = call(B, Intrinsic::kgpu_min, T, {X, const_cast<ConstantFP *>(Upper)});
  return call(B, Intrinsic::kgpu_clamp, T, X);
}

//===----------------------------------------------------------------------===//
// Shuffles
//===----------------------------------------------------------------------===//

/// Whether \p Mask wraps a lane index around at the wave size.
static bool wrapsAround(const Module &M, const APInt &Mask) {
  unsigned Size;
  return KGPUModuleInfo::getSubgroupSize(M, Size) && Mask == Size - 1;
}

namespace {
struct LaneOffset {
  KGPU::ShuffleMode Mode;
  Value *Lanes;
};
} // namespace

/// The shuffle by \p Lanes in direction \p Mode. The hardware's offset is
/// unsigned, so that a negative constant reverses the direction: up is 0 and
/// down 1.
static Optional<LaneOffset>
getLaneOffset(const Module &M, KGPU::ShuffleMode Mode, Value *Lanes) {
  if (auto *C = dyn_cast<ConstantInt>(Lanes); C && C->isNegative())
    return LaneOffset{KGPU::ShuffleMode(Mode ^ 1), ConstantExpr::getNeg(C)};
  if (isKnownNonNegative(Lanes, M.getDataLayout()))
    return LaneOffset{Mode, Lanes};
  return None;
}

static Optional<LaneOffset> matchLaneOffset(const Module &M, Value *From,
                                            Value *Lane) {
  Value *D;
  const APInt *Mask;
  if (match(From, m_c_Add(m_Specific(Lane), m_Value(D))))
    return getLaneOffset(M, KGPU::ShuffleDown, D);
  if (match(From, m_Sub(m_Specific(Lane), m_Value(D))))
    return getLaneOffset(M, KGPU::ShuffleUp, D);
  if (match(From, m_Xor(m_Specific(Lane), m_Value(D))))
    return LaneOffset{KGPU::ShuffleXor, D};
  const auto Rotate = [&](KGPU::ShuffleMode Mode) {
    auto *C = dyn_cast<ConstantInt>(D);
    return LaneOffset{
        Mode, C ? ConstantInt::get(C->getContext(), C->getValue() & *Mask) : D};
  };
  if (match(From,
            m_And(m_c_Add(m_Specific(Lane), m_Value(D)), m_APInt(Mask))) &&
      wrapsAround(M, *Mask))
    return Rotate(KGPU::ShuffleRotateDown);
  if (match(From, m_And(m_Sub(m_Specific(Lane), m_Value(D)), m_APInt(Mask))) &&
      wrapsAround(M, *Mask))
    return Rotate(KGPU::ShuffleRotateUp);
  return None;
}

/// Rewrites a shuffle with a computed lane index to one with an offset from the
/// current lane, or a mask for `xor`.
static Value *rewriteShuffle(CallInst &Call, IRBuilder<> &B) {
  using namespace KGPU;
  const auto GetOperand = [&](unsigned N) { return Call.getArgOperand(N); };
  Value *Data = GetOperand(subgroup_ishuffle::Data),
        *Width = GetOperand(subgroup_ishuffle::Width);
  if (!match(GetOperand(subgroup_ishuffle::Mode),
             m_SpecificInt(ShuffleIndex)) ||
      !match(Width, m_SpecificInt(WholeWave)) ||
      GetOperand(subgroup_ishuffle::Outside) != Data)
    return nullptr;
  const Optional<LaneOffset> Found =
      matchLaneOffset(*Call.getModule(), GetOperand(subgroup_ishuffle::Index),
                      GetOperand(subgroup_ishuffle::Lane));
  if (!Found)
    return nullptr;
  auto *New = cast<CallInst>(Call.clone());
  New->setArgOperand(subgroup_ishuffle::Index, Found->Lanes);
  New->setArgOperand(subgroup_ishuffle::Mode, B.getInt32(Found->Mode));
  return B.Insert(New);
}

//===----------------------------------------------------------------------===//
// Samples
//===----------------------------------------------------------------------===//

/// Gradients for each pixel take longer than gradients for a quad. Both are the
/// same if the operands are uniform in the quad. They follow four coordinates.
static bool useQuadGradients(CallInst &Sample) {
  using namespace KGPU;
  constexpr unsigned FirstGradient = 4;
  Value *Coordinates = Sample.getArgOperand(fsample::Coordinates);
  const auto *T = dyn_cast<FixedVectorType>(Coordinates->getType());
  if (!T ||
      !match(Sample.getArgOperand(fsample::Mode),
             m_SpecificInt(SamplePixelGradients)) ||
      TextureAttributes::Dimensions.get(getResourceAttributes(Sample)) ==
          CubeFaces)
    return false;
  for (unsigned N = FirstGradient; N < T->getNumElements(); ++N) {
    const Value *Element = findScalarElement(Coordinates, N);
    if (!Element || !isUniformInQuad(*Element))
      return false;
  }
  Sample.setArgOperand(
      fsample::Mode,
      ConstantInt::get(Sample.getArgOperand(fsample::Mode)->getType(),
                       SampleGradients));
  return true;
}

//===----------------------------------------------------------------------===//
// Pass
//===----------------------------------------------------------------------===//

static Value *rewrite(CallInst &Call) {
  IRBuilder<> B(&Call);
  switch (KGPU::getIntrinsicID(Call)) {
  case Intrinsic::kgpu_min:
  case Intrinsic::kgpu_max:
    return rewriteClamp(Call, B);
  case Intrinsic::kgpu_subgroup_ishuffle:
  case Intrinsic::kgpu_subgroup_fshuffle:
    return rewriteShuffle(Call, B);
  default:
    return nullptr;
  }
}

bool InstPatternMatch::runOnFunction(Function &F) {
  if (!KGPU::isEntryFunction(F))
    return false;
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (auto *Call = dyn_cast<CallInst>(&I)) {
      if (KGPU::getIntrinsicID(*Call) == Intrinsic::kgpu_fsample)
        Changed |= useQuadGradients(*Call);
      if (Value *New = rewrite(*Call)) {
        Call->replaceAllUsesWith(New);
        Call->eraseFromParent();
        Changed = true;
      }
    }
  Changed |= KGPU::checkScreenCoordinates(F);
  Changed |=
      KGPU::runStep(MergeMatches, F, [&] { return KGPU::mergeMatches(F); });
  Changed |= KGPU::runStep(SplitKills, F, [&] { return KGPU::splitKills(F); });
  return Changed;
}
