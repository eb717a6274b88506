//===- ReadForms.cpp - Choose simpler or supported forms of texel reads ---===//
//
// Changes texel reads of shaders to equivalent forms. Two of them need fewer
// registers, since they have one operand less:
//
//   fetch from level 0       ->  fetch without a level
//   gather with an offset 0  ->  gather without an offset
//
// The third avoids an error of some chips: their memory unit can't check
// whether a texel of a bindless image has memory (residency). The texture unit
// can.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "Transforms/Images/ImageLowering.h"
#include "Transforms/Images/ReadUnitSwitch.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace llvm::KGPU;

static void setOperand(CallInst &Read, unsigned N, uint64_t Value) {
  Read.setArgOperand(N,
                     ConstantInt::get(Read.getArgOperand(N)->getType(), Value));
}

static bool removeLevel(CallInst &Fetch) {
  // A vector also contains offsets or a minimum level.
  const auto *Level =
      dyn_cast<ConstantInt>(Fetch.getArgOperand(isample::Operand));
  if (!Level || !Level->isZero() ||
      !getConstantArg(Fetch, isample::Mode).equalsInt(FetchLevel))
    return false;
  setOperand(Fetch, isample::Mode, PlainFetch);
  return true;
}

static bool removeOffset(CallInst &Gather) {
  const auto *Offset =
      dyn_cast<Constant>(Gather.getArgOperand(gather_4x::Offset));
  uint64_t Word = getResourceAttributes(Gather);
  if (!Offset || !Offset->isNullValue() ||
      !TextureAttributes::HasOffset.get(Word))
    return false;
  TextureAttributes::HasOffset.set(Word, 0);
  setOperand(Gather, gather_4x::Attributes, Word);
  return true;
}

/// Reads by the texture unit if the memory unit can't execute \p Load.
static bool replaceResidencyCheck(CallInst &Load) {
  const uint64_t Word = getResourceAttributes(Load);
  if (!MemoryImageAttributes::Bindless.get(Word) ||
      !MemoryImageAttributes::ChecksResidency.get(Word) ||
      !getTargetFeatures()
           .getWorkarounds()
           .Mk5pErrata155ConvertLdibRckToIsamRck())
    return false;
  Load.replaceAllUsesWith(readByOtherUnit(Load));
  Load.eraseFromParent();
  return true;
}

bool KGPU::changeReadForms(Function &F) {
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    switch (getIntrinsicID(I)) {
    case Intrinsic::kgpu_isample:
      Changed |= removeLevel(cast<CallInst>(I));
      break;
    case Intrinsic::kgpu_gather_4x:
      Changed |= removeOffset(cast<CallInst>(I));
      break;
    case Intrinsic::kgpu_load_uav:
      Changed |= replaceResidencyCheck(cast<CallInst>(I));
      break;
    default:
      break;
    }
  return Changed;
}
