//===- ResultConversions.cpp - Fold conversions into the result -----------===//
//
// Most arithmetic can convert its result between 16 and 32 bits when it writes
// the register. A separate conversion would take an issue slot and wait for the
// result.
//
//   %x:fullrc = FMULrr %a, %b  =>  %h:halfrc = FMULrr %a, %b, convert
//   %h:halfrc = CVTr %x
//
// All uses have to be such conversions, in the same block. Changes of a float's
// sign can't convert their result, but can become additions of -0.0, which can.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Conditions/TruthValues.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    NoFolding("no-dcvt-folding-ph", cl::Hidden, cl::init(false),
              cl::desc("No destination conversion folding (peephole)"));
static cl::opt<bool> EFUWidens(
    "enable-efu-fp16to32-dc", cl::Hidden, cl::init(false),
    cl::desc("Enable FP 16 to 32 destination conversion for EFU instructions"));

/// Returns the same type with 32 instead of 16 bits, or the other way round.
static unsigned getOtherWidth(unsigned Type) { return Type ^ 1; }

/// Returns the type of the result of \p MI. The masks of CMPv comparisons are
/// signed integers, whatever they compare, so that -1 remains -1.
static unsigned getResultType(const MachineInstr &MI) {
  if (!ALU2InstrInfo::isCompareInstruction(MI) ||
      ALU2InstrInfo::isCmpsInstruction(MI))
    return KGPUInstrInfo::getKGPUDataType(MI);
  return ALU2InstrInfo::is16BitOperation(MI) ? KGPU_DT_S16 : KGPU_DT_S32;
}

/// Whether \p MI is an integer addition or subtraction that can convert its
/// result. To extend it is only correct if it doesn't wrap: otherwise the carry
/// could become a bit of the result.
static bool isConvertibleAdd(const MachineInstr &MI) {
  constexpr uint64_t Further = Mod::Sat | Mod::Shr;
  const InstrKind K(MI);
  if (KGPUInstrInfo::getModifierVal(MI) & Further)
    return false;
  return K.is(IADDrr, IADDri, UADDrr, UADDri) ||
         K.is(ISUBrr, ISUBri, ISUBir, USUBrr) ||
         (K.is(HUADDrr, HUSUBrr) && MI.getFlag(MachineInstr::NoUWrap)) ||
         (K.is(HIADDrr, HISUBrr) && MI.getFlag(MachineInstr::NoSWrap));
}

/// Whether \p MI can convert its result as \p Conversion does.
static bool matches(const MachineInstr &MI, const MachineInstr &Conversion) {
  if (!MOVCVTInstrInfo::isCVTInstr(Conversion) ||
      MOVCVTInstrInfo::isF2hpdInstr(Conversion))
    return false;
  const uint64_t Word = KGPUInstrInfo::getModifierVal(Conversion);
  if (Mod::Sat.get(Word) || Mod::Rounding.get(Word) || Mod::SrcMod[0].get(Word))
    return false;
  const unsigned Type = getResultType(MI),
                 From = MOVCVTInstrInfo::getSrcDataType(Conversion),
                 To = MOVCVTInstrInfo::getDstDataType(Conversion);
  // Truncation doesn't depend on the signedness.
  if ((Type == KGPU_DT_U32 && From == KGPU_DT_S32) ||
      (Type == KGPU_DT_S32 && From == KGPU_DT_U32))
    return To == getOtherWidth(From);
  if (Type != From &&
      !isTruthValue(MI.getMF()->getRegInfo(), MI.getOperand(0).getReg()))
    return false;
  if (To == KGPU_DT_F32 && KGPUInstrInfo::isEFU(MI) && !EFUWidens)
    return false;
  return To == getOtherWidth(From);
}

/// Returns the conversions that use the result of \p MI, all to the same type,
/// or none if it has other uses. Markers that combine registers to tuples
/// don't matter.
static SmallVector<MachineInstr *, 2> findConversions(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  SmallVector<MachineInstr *, 2> Found;
  for (MachineInstr &User :
       MRI.use_nodbg_instructions(MI.getOperand(0).getReg())) {
    if (KGPUInstrInfo::isCombineInstruction(User))
      continue;
    // A conversion in another block may never execute.
    if (User.getParent() != MI.getParent() || !matches(MI, User) ||
        !User.getOperand(0).getReg().isVirtual())
      return {};
    Found.push_back(&User);
  }
  const auto IsFree = [&](const MachineInstr *Conversion) {
    const Register Reg = Conversion->getOperand(0).getReg();
    return !KGPURI::isGroup(MRI, Reg) &&
           MRI.getRegClass(Reg) ==
               MRI.getRegClass(Found.front()->getOperand(0).getReg());
  };
  if (Found.size() > 1 && !all_of(Found, IsFree))
    return {};
  return Found;
}

/// Whether \p Reg is written to the address register. Additions that compute
/// such an index keep their conversion: kernels with few registers spill more
/// without it, which costs as much as other kernels gain.
static bool isIndex(const MachineRegisterInfo &MRI, Register Reg) {
  return any_of(MRI.use_nodbg_instructions(Reg), [](const MachineInstr &MI) {
    return InstrKind(MI).is(IMOVAr, IMOVArii);
  });
}

static bool fold(MachineInstr &MI) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  if (MI.getNumExplicitDefs() != 1 ||
      !(KGPUInstrInfo::isDstConvertAllowed(MI) || isConvertibleAdd(MI)) ||
      KGPUInstrInfo::getModifierVal(MI) & Mod::DestConvert)
    return false;
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || KGPURI::isBound(MRI, Result))
    return false;
  const auto Conversions = findConversions(MI);
  if (Conversions.empty())
    return false;
  const Register Converted = Conversions.front()->getOperand(0).getReg();
  if (isConvertibleAdd(MI) && isIndex(MRI, Converted))
    return false;
  for (MachineInstr *Conversion : Conversions) {
    const Register Same = Conversion->getOperand(0).getReg();
    Conversion->eraseFromParent();
    if (Same != Converted)
      MRI.replaceRegWith(Same, Converted);
  }
  if (Conversions.size() > 1)
    MRI.clearKillFlags(Converted);
  MRI.replaceRegWith(Result, Converted);
  KGPUInstrInfo::setModifierVal(MI, KGPUInstrInfo::getModifierVal(MI) |
                                        Mod::DestConvert);
  return true;
}

/// Replaces \p MI with "Value + -0.0", which has the same value, but can
/// convert its result. \p Word has the modifiers of \p Value.
static void replaceWithAdd(MachineInstr &MI, Register Value, bool IsHalf,
                           uint64_t Word) {
  MachineFunction &MF = *MI.getMF();
  LLVMContext &Context = MF.getFunction().getContext();
  MF.getRegInfo().clearKillFlags(Value);
  BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
          MF.getSubtarget().getInstrInfo()->get(IsHalf ? HFADDri : FADDri),
          MI.getOperand(0).getReg())
      .addReg(Value)
      .addFPImm(cast<ConstantFP>(ConstantFP::get(
          IsHalf ? Type::getHalfTy(Context) : Type::getFloatTy(Context), 0)))
      .addImm(Word | Mod::Neg1 | Mod::DestConvert);
  MI.eraseFromParent();
}

/// Whether "x + -0.0" with a converted result is exact. On many chips additions
/// flush denormal halves to 0, which would be normal numbers as floats.
static bool isAddExact(bool IsHalf) {
  return !IsHalf || getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING);
}

/// Replaces the conversion of -x or |x| with an addition that converts x.
static bool foldSign(MachineInstr &Conversion) {
  MachineFunction &MF = *Conversion.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  if (Conversion.getOpcode() != CVTr ||
      KGPUInstrInfo::getModifierVal(Conversion) != Mod::Default ||
      !Conversion.getOperand(1).getReg().isVirtual())
    return false;
  const Register Changed = Conversion.getOperand(1).getReg();
  const MachineInstr *Sign = MRI.getVRegDef(Changed);
  if (!Sign || !InstrKind(Sign).is(FABSNEGr, HFABSNEGr) ||
      Sign->getParent() != Conversion.getParent() ||
      !MRI.hasOneNonDBGUse(Changed))
    return false;
  constexpr uint64_t Signs = Mod::SrcMod[0].mask();
  const bool IsHalf = Sign->getOpcode() == HFABSNEGr;
  const unsigned To = MOVCVTInstrInfo::getDstDataType(Conversion);
  const uint64_t Word = KGPUInstrInfo::getModifierVal(*Sign);
  const Register Value = Sign->getOperand(1).getReg();
  if (To != (IsHalf ? KGPU_DT_F32 : KGPU_DT_F16) ||
      (Word & ~Signs) != Mod::Default || !Value.isVirtual() ||
      KGPURI::getKind(MRI, Value) == KGPURI::RegAgg || !isAddExact(IsHalf))
    return false;
  replaceWithAdd(Conversion, Value, IsHalf, Word);
  return true;
}

/// Replaces the negation of a converted x with an addition that converts -x.
static bool foldConvertedSign(MachineInstr &Sign) {
  if (!InstrKind(Sign).is(FABSNEGr, HFABSNEGr) ||
      KGPUInstrInfo::getModifierVal(Sign) != (Mod::Default | Mod::Neg0))
    return false;
  const MachineRegisterInfo &MRI = Sign.getMF()->getRegInfo();
  const Register Converted = Sign.getOperand(1).getReg();
  const MachineInstr *Conversion =
      Converted.isVirtual() && MRI.hasOneNonDBGUse(Converted)
          ? MRI.getVRegDef(Converted)
          : nullptr;
  const bool ToHalf = Sign.getOpcode() == HFABSNEGr;
  if (!Conversion || Conversion->getOpcode() != CVTr ||
      Conversion->getParent() != Sign.getParent() ||
      KGPUInstrInfo::getModifierVal(*Conversion) != Mod::Default ||
      MOVCVTInstrInfo::getCVTTypeOpd(*Conversion) !=
          (ToHalf ? MOVCVTInstrInfo::getCVTTypes(KGPU_DT_F32, KGPU_DT_F16)
                  : MOVCVTInstrInfo::getCVTTypes(KGPU_DT_F16, KGPU_DT_F32)))
    return false;
  const Register Value = Conversion->getOperand(1).getReg();
  if (!Value.isVirtual() || KGPURI::getKind(MRI, Value) == KGPURI::RegAgg ||
      !isAddExact(/*IsHalf=*/!ToHalf))
    return false;
  replaceWithAdd(Sign, Value, /*IsHalf=*/!ToHalf, Mod::Default | Mod::Neg0);
  return true;
}

/// Whether conversions are folded into \p MI even with \c NoFolding: only into
/// comparisons, minima and maxima.
static bool isAlwaysFolded(const MachineInstr &MI) {
  return ALU2InstrInfo::isCompareInstruction(MI) ||
         ALU2InstrInfo::isMinMaxInstruction(MI);
}

bool KGPU::foldResultConversions(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF) {
    for (auto I = Block.begin(); I != Block.end(); ++I)
      if (!NoFolding || isAlwaysFolded(*I))
        Changed |= fold(*I);
    for (MachineInstr &MI : make_early_inc_range(Block))
      Changed |= foldSign(MI) || foldConvertedSign(MI);
  }
  return Changed;
}
