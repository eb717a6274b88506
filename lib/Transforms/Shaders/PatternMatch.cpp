//===- PatternMatch.cpp - What single instructions of the GPU can do ------===//
//
// Rewrites calls of a shader's main function whose operands show that a simpler
// one does: limits that are 0 and 1, lanes at a distance, and pixels that are
// discarded for several reasons.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/PatternMatch.h"
#include "Analysis/UniformitySources.h"
#include "Chip/ModuleInfo.h"
#include "Chip/PreferredNumbers.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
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

char InstPatternMatch::ID = 0;
INITIALIZE_PASS(InstPatternMatch, "InstPatternMatch",
                "Instruction Pattern Match", false, false)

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
// Limits
//===----------------------------------------------------------------------===//

namespace {
/// The larger or the smaller one of a value and a constant.
struct Limit {
  Value *X = nullptr;
  const ConstantFP *C = nullptr;
};
} // namespace

static Limit matchLimit(const Value &V, unsigned Id) {
  const auto *Call = dyn_cast<CallInst>(&V);
  if (!Call || KGPU::getIntrinsicID(*Call) != Id)
    return {};
  for (unsigned N : {0, 1})
    if (const auto *C = dyn_cast<ConstantFP>(Call->getArgOperand(N)))
      return {Call->getArgOperand(1 - N), C};
  return {};
}

/// Both limits within 0 and 1, one of them at its end: the hardware has that
/// range for free.
static Value *rewriteLimits(CallInst &Outer, IRBuilder<> &B) {
  const bool IsMin = KGPU::getIntrinsicID(Outer) == Intrinsic::kgpu_min;
  const Limit Second =
      matchLimit(Outer, IsMin ? Intrinsic::kgpu_min : Intrinsic::kgpu_max);
  if (!Second.C || !Second.X->hasOneUse())
    return nullptr;
  const Limit First =
      matchLimit(*Second.X, IsMin ? Intrinsic::kgpu_max : Intrinsic::kgpu_min);
  if (!First.C)
    return nullptr;
  const ConstantFP *Most = IsMin ? Second.C : First.C,
                   *Least = IsMin ? First.C : Second.C;
  const APFloat One(Most->getValueAPF().getSemantics(), 1);
  const bool IsOne = Most->isExactlyValue(1), IsZero = Least->isZero();
  if ((!IsOne && !IsZero) || Most->isNegative() || Most->getValueAPF() > One ||
      (!IsZero && Least->isNegative()) || Least->getValueAPF() > One)
    return nullptr;
  // Of the limits, the first makes a number of a NaN. In the range that is 0,
  // or the limit in front of it.
  if (!(IsMin && IsOne) && !cast<CallInst>(Second.X)->hasNoNaNs() &&
      !KGPU::prefersNumbers(*Outer.getModule()))
    return nullptr;
  Type *T = Outer.getType();
  Value *X = First.X;
  if (!IsZero)
    X = call(B, Intrinsic::kgpu_max, T, {X, const_cast<ConstantFP *>(Least)});
  else if (!IsOne)
    X = call(B, Intrinsic::kgpu_min, T, {X, const_cast<ConstantFP *>(Most)});
  return call(B, Intrinsic::kgpu_clamp, T, X);
}

//===----------------------------------------------------------------------===//
// Shuffles
//===----------------------------------------------------------------------===//

/// Whether \p Mask leaves the number of a lane within any wave.
static bool wrapsAround(const Module &M, const APInt &Mask) {
  unsigned Size;
  return KGPUModuleInfo::getSubgroupSize(M, Size) && Mask == Size - 1;
}

namespace {
struct Distance {
  KGPU::ShuffleMode Mode;
  Value *Lanes;
};
} // namespace

/// \p Lanes in direction \p Mode, 0 for up and 1 for down, which the hardware
/// counts without a sign.
static Optional<Distance> getDistance(const Module &M, KGPU::ShuffleMode Mode,
                                      Value *Lanes) {
  if (auto *C = dyn_cast<ConstantInt>(Lanes); C && C->isNegative())
    return Distance{KGPU::ShuffleMode(Mode ^ 1), ConstantExpr::getNeg(C)};
  if (isKnownNonNegative(Lanes, M.getDataLayout()))
    return Distance{Mode, Lanes};
  return None;
}

static Optional<Distance> matchDistance(const Module &M, Value *From,
                                        Value *Lane) {
  Value *D;
  const APInt *Mask;
  if (match(From, m_c_Add(m_Specific(Lane), m_Value(D))))
    return getDistance(M, KGPU::ShuffleDown, D);
  if (match(From, m_Sub(m_Specific(Lane), m_Value(D))))
    return getDistance(M, KGPU::ShuffleUp, D);
  if (match(From, m_Xor(m_Specific(Lane), m_Value(D))))
    return Distance{KGPU::ShuffleXor, D};
  const auto Rotate = [&](KGPU::ShuffleMode Mode) {
    auto *C = dyn_cast<ConstantInt>(D);
    return Distance{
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

/// The lane that is read may lie at a distance from the one that reads, which
/// the hardware has instructions for.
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
  const Optional<Distance> Found =
      matchDistance(*Call.getModule(), GetOperand(subgroup_ishuffle::Index),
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

/// Gradients of each pixel take longer than those of a quad, which are the same
/// where its pixels agree. They stand behind four coordinates.
static bool shareGradients(CallInst &Sample) {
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
// The pass
//===----------------------------------------------------------------------===//

static Value *rewrite(CallInst &Call) {
  IRBuilder<> B(&Call);
  switch (KGPU::getIntrinsicID(Call)) {
  case Intrinsic::kgpu_min:
  case Intrinsic::kgpu_max:
    return rewriteLimits(Call, B);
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
        Changed |= shareGradients(*Call);
      if (Value *New = rewrite(*Call)) {
        Call->replaceAllUsesWith(New);
        Call->eraseFromParent();
        Changed = true;
      }
    }
  Changed |= KGPU::checkScreenCoordinates(F);
  Changed |= KGPU::mergeMatches(F);
  Changed |= KGPU::splitKills(F);
  return Changed;
}
