//===- ScreenCoordinates.cpp - Samples of the pixel's own place -----------===//
//
// A driver marks samples that read a texture where the pixel lies on the
// screen, and lists the parts of textures that they need. Optimisation may show
// that a sample reads elsewhere.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/BalancingHint.h"
#include "IR/Metadata/NamedSpaces.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "Transforms/Shaders/Patterns.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static constexpr char Mark[] = "kgpu.screen_coord_tex_usage";

/// The variable in which the pixel finds its place; null if the module names
/// none.
static const GlobalVariable *findPosition(const Module &M) {
  constexpr unsigned Code = 13; // what a variable is for
  const NamedMDNode *Variables = M.getNamedMetadata("kgpu.variable_info");
  if (!Variables)
    return nullptr;
  for (const MDNode *Row : Variables->operands()) {
    const auto *Usage =
        Row->getNumOperands() > Code
            ? mdconst::dyn_extract_or_null<ConstantInt>(Row->getOperand(Code))
            : nullptr;
    if (Usage && Usage->equalsInt(Usage_Position))
      return KGPUSymbolAllocInfo::getVariable(*Row);
  }
  return nullptr;
}

static bool isPosition(const Value &V) {
  const auto *Load = dyn_cast<LoadInst>(&V);
  if (!Load)
    return false;
  const Module &M = *Load->getModule();
  const GlobalVariable *From =
      KGPU::getSpaceBase(M, Load->getPointerAddressSpace());
  return From && From == findPosition(M);
}

/// Element \p N of the coordinate \p V, or what was converted to it.
static const Value *findElement(Value *V, unsigned N) {
  const auto *Call = dyn_cast<CallInst>(V);
  return Call && KGPU::isCreateMap(KGPU::getIntrinsicID(*Call))
             ? Call->getArgOperand(N)
             : findScalarElement(V, N);
}

static bool isScreenCoordinate(Value *V) {
  const auto *T = dyn_cast<FixedVectorType>(V->getType());
  if (!T || T->getNumElements() != 2)
    return false;
  for (unsigned N : {0, 1}) {
    const Value *Element = findElement(V, N);
    Value *Position;
    if (!Element ||
        !match(
            Element,
            m_CombineOr(
                m_FPToUI(m_ExtractElt(m_Value(Position), m_SpecificInt(N))),
                m_FPToSI(m_ExtractElt(m_Value(Position), m_SpecificInt(N))))) ||
        !isPosition(*Position))
      return false;
  }
  return true;
}

/// Whether the mark of \p Sample is true.
static bool readsOwnPlace(const CallInst &Sample) {
  using namespace KGPU;
  const unsigned Id = getIntrinsicID(Sample);
  if (Id != Intrinsic::kgpu_isample && Id != Intrinsic::kgpu_gather_4x)
    return false;
  const uint64_t Attributes = getResourceAttributes(Sample);
  return TextureAttributes::Dimensions.get(Attributes) == TwoDimensions &&
         !TextureAttributes::IsArray.get(Attributes) &&
         !TextureAttributes::HasOffset.get(Attributes) &&
         isScreenCoordinate(Sample.getArgOperand(fsample::Coordinates));
}

bool KGPU::checkScreenCoordinates(Function &F) {
  constexpr unsigned Language = 8; // the only one whose driver asks for it
  Module &M = *F.getParent();
  NamedMDNode *Parts = M.getNamedMetadata(Mark);
  if (!Parts || ProgramKind(M).Language != Language)
    return false;
  SmallPtrSet<const MDNode *, 8> Right, Wrong;
  for (Instruction &I : instructions(F)) {
    const MDNode *Part = I.getMetadata(Mark);
    if (!Part)
      continue;
    const auto *Sample = dyn_cast<CallInst>(&I);
    if (!Sample || !readsOwnPlace(*Sample)) {
      Wrong.insert(Part);
      I.setMetadata(Mark, nullptr);
      continue;
    }
    Right.insert(Part);
    if (KGPUBalancingHint::get(I))
      KGPUBalancingHint{KGPUBalancingHint::ScreenTexture}.attachTo(I);
  }
  if (Wrong.empty())
    return false;
  SmallVector<MDNode *, 8> Left;
  copy_if(Parts->operands(), std::back_inserter(Left), [&](MDNode *Part) {
    return Right.count(Part) || !Wrong.count(Part);
  });
  Parts->clearOperands();
  for (MDNode *Part : Left)
    Parts->addOperand(Part);
  if (Left.empty())
    Parts->eraseFromParent();
  return true;
}
