//===- UnusedResults.cpp - Results that nobody reads ----------------------===//
//
// Most programs count with atomic operations and don't read what was there
// before, and many read one component of a texel. The registers of such results
// would have to wait for the memory all the same before anybody else can have
// them.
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

/// A bit for each kind of result; loads have the first one.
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

/// Memory that other devices see at once always answers, and an access that may
/// be out of bounds finds its data behind the register of the result.
static bool mayDiscardResult(const MachineInstr &MI) {
  return KGPUInstrInfo::isAtomicInstruction(MI) &&
         !KGPUInstrInfo::isLDSTWithOOB(MI) &&
         (KGPUInstrInfo::getModifierVal(MI) & Mod::GPUMemoryLayer) &&
         MI.getNumExplicitDefs() && all_of(MI.defs(), isUnused);
}

static bool discardAtomicResult(MachineInstr &MI) {
  if (!getTargetFeatureFlag(KF_HAS_MK5_ISA) || !mayDiscardResult(MI))
    return false;
  for (MachineOperand &Result : MI.defs())
    discard(Result, HW_R63);
  return true;
}

//===----------------------------------------------------------------------===//
// Images
//===----------------------------------------------------------------------===//

/// Leaves out the last components, as far as nobody reads them.
static bool shortenTexel(MachineInstr &MI, bool IsSample) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  const auto IsGiven = [](const MachineOperand &Result) {
    return Result.getReg().isVirtual();
  };
  const auto First = find_if(MI.defs(), IsGiven);
  // The answer to whether there are texels at all has a layout of its own.
  if (First == MI.defs().end() || Mod::ByteInFull.get(Word))
    return false;
  const unsigned Begin = First - MI.operands_begin(),
                 Count = count_if(MI.defs(), IsGiven);
  unsigned Left = Count;
  while (Left > 1 && isUnused(MI.getOperand(Begin + Left - 1)))
    --Left;
  const Register Reg = First->getReg();
  if (Left == Count || !KGPURI::isGroup(MRI, Reg) ||
      KGPURI::getVectorHint(MRI, Reg).getLength() != Count)
    return false;
  for (unsigned N = Begin + Left; N != Begin + Count; ++N)
    discard(MI.getOperand(N), HW_NULL0 + N);
  KGPURI::resetRegHint(MRI, Reg, Count);
  if (Left > 1 || Begin)
    KGPURI::setRegHint(MRI, Reg, KGPURI::RegMustVec, Left, Begin);
  if (!IsSample) {
    LDSTInstrInfo::setDataLength(MI, Left);
    return true;
  }
  const uint64_t Mask =
      Mod::WriteMask.get(Word) & ((uint64_t(1) << (Begin + Left)) - 1);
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
