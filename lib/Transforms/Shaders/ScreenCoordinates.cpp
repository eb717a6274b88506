//===- ScreenCoordinates.cpp - Verify marks of screen-space samples -------===//
//
// Some samples of a pixel shader read a texture exactly at the screen position
// of their pixel. A driver marks these samples, and lists the parts of textures
// that they need. But optimisation may change their coordinates.
//
// So this pass checks the coordinates afterwards. If they aren't the position
// of the pixel converted to integers, it removes the mark of the sample, and
// the parts that only such samples need.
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

/// The variable with the position of the pixel; null if the module has none.
static const GlobalVariable *findPosition(const Module &M) {
  constexpr unsigned UsageOperand = 13;
  const NamedMDNode *Variables = M.getNamedMetadata("kgpu.variable_info");
  if (!Variables)
    return nullptr;
  for (const MDNode *Row : Variables->operands()) {
    const auto *Usage = Row->getNumOperands() > UsageOperand
                            ? mdconst::dyn_extract_or_null<ConstantInt>(
                                  Row->getOperand(UsageOperand))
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

/// Element \p N of the coordinates \p V, which may be built by an intrinsic.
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

/// Whether \p Sample reads a plain 2D texture at the position of its pixel.
static bool readsAtPixelPosition(const CallInst &Sample) {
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
  constexpr unsigned Language = 8; // The only one whose driver reads the list.
  Module &M = *F.getParent();
  NamedMDNode *Parts = M.getNamedMetadata(Mark);
  if (!Parts || ProgramKind(M).Language != Language)
    return false;
  SmallPtrSet<const MDNode *, 8> Valid, Invalid;
  for (Instruction &I : instructions(F)) {
    const MDNode *Part = I.getMetadata(Mark);
    if (!Part)
      continue;
    const auto *Sample = dyn_cast<CallInst>(&I);
    if (!Sample || !readsAtPixelPosition(*Sample)) {
      Invalid.insert(Part);
      I.setMetadata(Mark, nullptr);
      continue;
    }
    Valid.insert(Part);
    if (KGPUBalancingHint::get(I))
      KGPUBalancingHint{KGPUBalancingHint::ScreenTexture}.attachTo(I);
  }
  if (Invalid.empty())
    return false;
  SmallVector<MDNode *, 8> Remaining;
  copy_if(Parts->operands(), std::back_inserter(Remaining), [&](MDNode *Part) {
    return Valid.count(Part) || !Invalid.count(Part);
  });
  Parts->clearOperands();
  for (MDNode *Part : Remaining)
    Parts->addOperand(Part);
  if (Remaining.empty())
    Parts->eraseFromParent();
  return true;
}
