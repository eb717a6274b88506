//===- UnusedResults.cpp - Remove unused results of memory accesses -------===//
//
// Most programs don't use the old value that an atomic operation returns, and
// many use only the first components of a texel. Such results still occupy
// registers until the access is complete. So they are removed where the
// instruction allows that. From the Mk5 on, the result of most atomic
// operations that the GPU's cache performs can be the null register. Reads of
// images and textures can omit the components after the last used one.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

/// A bit for each kind of access. Bit 0 is for loads, which this pass ignores.
static cl::opt<int> DeadComponents("enable-dche", cl::init(15), cl::Hidden,
                                   cl::desc("Enable dead channel elimination"));
enum : int { OfSamples = 2, OfImageReads = 4, OfAtomics = 8 };

static bool isUnused(const MachineOperand &Result) {
  return Result.getReg().isVirtual() &&
         Result.getParent()->getMF()->getRegInfo().use_nodbg_empty(
             Result.getReg());
}

static void discard(MachineOperand &Result, MCRegister Null) {
  Result.getParent()->getMF()->getRegInfo().markUsesInDebugValueAsUndef(
      Result.getReg());
  Result.setReg(Null);
  Result.setIsDead();
}

//===----------------------------------------------------------------------===//
// Atomic operations
//===----------------------------------------------------------------------===//

/// Whether all results of \p MI are unused and can be omitted. Memory that is
/// coherent with other devices always returns them, and accesses with a bounds
/// check have their data in the registers after the result.
static bool canDiscardResult(const MachineInstr &MI) {
  return KGPUInstrInfo::isAtomicInstruction(MI) &&
         !KGPUInstrInfo::isLDSTWithOOB(MI) &&
         (KGPUInstrInfo::getModifierVal(MI) & Mod::GPUMemoryLayer) &&
         MI.getNumExplicitDefs() && all_of(MI.defs(), isUnused);
}

static bool discardAtomicResult(MachineInstr &MI) {
  if (!getTargetFeatureFlag(KF_HAS_MK5_ISA) || !canDiscardResult(MI))
    return false;
  for (MachineOperand &Result : MI.defs())
    discard(Result, HW_R63);
  return true;
}

//===----------------------------------------------------------------------===//
// Images
//===----------------------------------------------------------------------===//

/// Omits unused components at the end of the result.
static bool shortenTexel(MachineInstr &MI, bool IsSample) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  const auto IsReturned = [](const MachineOperand &Result) {
    return Result.getReg().isVirtual();
  };
  const auto First = find_if(MI.defs(), IsReturned);
  // Residency queries return their result in a different layout, and feedback
  // always has four words.
  if (First == MI.defs().end() || Mod::ByteInFull.get(Word) ||
      Mod::Feedback.get(Word))
    return false;
  const unsigned Begin = First - MI.operands_begin(),
                 Count = count_if(MI.defs(), IsReturned);
  unsigned NumUsed = Count;
  while (NumUsed > 1 && isUnused(MI.getOperand(Begin + NumUsed - 1)))
    --NumUsed;
  const Register Reg = First->getReg();
  if (NumUsed == Count || !KGPURI::isGroup(MRI, Reg) ||
      KGPURI::getVectorHint(MRI, Reg).getLength() != Count)
    return false;
  for (unsigned N = Begin + NumUsed; N != Begin + Count; ++N)
    discard(MI.getOperand(N), HW_NULL0 + N);
  KGPURI::resetRegHint(MRI, Reg, Count);
  if (NumUsed > 1 || Begin)
    KGPURI::setRegHint(MRI, Reg, KGPURI::RegMustVec, NumUsed, Begin);
  if (!IsSample) {
    LDSTInstrInfo::setDataLength(MI, NumUsed);
    return true;
  }
  const uint64_t Mask =
      Mod::WriteMask.get(Word) & ((uint64_t(1) << (Begin + NumUsed)) - 1);
  Mod::WriteMask.set(Word, Mask);
  KGPUInstrInfo::setModifierVal(MI, Word);
  return true;
}

bool KGPU::discardUnusedResults(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      if (KGPUInstrInfo::isAtomicInstruction(MI))
        Changed |= (DeadComponents & OfAtomics) && discardAtomicResult(MI);
      else if (KGPUInstrInfo::isImageReadInstruction(MI))
        Changed |= (DeadComponents & OfImageReads) && shortenTexel(MI, false);
      else if (InstrKind(MI).getClass() == KIC_TEX &&
               MI.getNumExplicitDefs() == 4 &&
               TEXInstrInfo::hasSamplerAttrs(MI))
        Changed |= (DeadComponents & OfSamples) && shortenTexel(MI, true);
  return Changed;
}
