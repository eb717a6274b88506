//===- ResultConversions.cpp - Results in another width -------------------===//
//
// Most arithmetic can convert its result between half and full width while it
// writes it. A conversion behind it costs a slot and the wait for the value.
//
//   %x:fullrc = FMULrr %a, %b  =>  %h:halfrc = FMULrr %a, %b, convert
//   %h:halfrc = CVTr %x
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

/// The same kind of number at the other width.
static unsigned getPartner(unsigned Type) { return Type ^ 1; }

/// What kind of number \p MI makes. All ones of a comparison stay all ones at
/// the other width, whatever was compared, as minus one does.
static unsigned getMadeType(const MachineInstr &MI) {
  if (!ALU2InstrInfo::isCompareInstruction(MI) ||
      ALU2InstrInfo::isCmpsInstruction(MI))
    return KGPUInstrInfo::getKGPUDataType(MI);
  return ALU2InstrInfo::is16BitOperation(MI) ? KGPU_DT_S16 : KGPU_DT_S32;
}

/// Whether \p MI is a sum or a difference that can be cut as well. Those that
/// are known not to wrap can be extended: others might keep a carry.
static bool isConvertibleSum(const MachineInstr &MI) {
  constexpr uint64_t Further = Mod::Sat | Mod::Shr;
  const InstrKind K(MI);
  if (KGPUInstrInfo::getModifierVal(MI) & Further)
    return false;
  return K.is(IADDrr, IADDri, UADDrr, UADDri) ||
         K.is(ISUBrr, ISUBri, ISUBir, USUBrr) ||
         (K.is(HUADDrr, HUSUBrr) && MI.getFlag(MachineInstr::NoUWrap)) ||
         (K.is(HIADDrr, HISUBrr) && MI.getFlag(MachineInstr::NoSWrap));
}

/// Whether \p Conversion does what \p MI can do with its own result.
static bool matches(const MachineInstr &MI, const MachineInstr &Conversion) {
  if (!MOVCVTInstrInfo::isCVTInstr(Conversion) ||
      MOVCVTInstrInfo::isF2hpdInstr(Conversion))
    return false;
  const uint64_t Word = KGPUInstrInfo::getModifierVal(Conversion);
  if (Mod::Sat.get(Word) || Mod::Rounding.get(Word) || Mod::SrcMod[0].get(Word))
    return false;
  const unsigned Made = getMadeType(MI),
                 From = MOVCVTInstrInfo::getSrcDataType(Conversion),
                 To = MOVCVTInstrInfo::getDstDataType(Conversion);
  // Narrowing an integer does not ask for its sign.
  if ((Made == KGPU_DT_U32 && From == KGPU_DT_S32) ||
      (Made == KGPU_DT_S32 && From == KGPU_DT_U32))
    return To == getPartner(From);
  if (Made != From &&
      !isTruthValue(MI.getMF()->getRegInfo(), MI.getOperand(0).getReg()))
    return false;
  if (To == KGPU_DT_F32 && KGPUInstrInfo::isEFU(MI) && !EFUWidens)
    return false;
  return To == getPartner(From);
}

/// The conversions that read the result of \p MI, all to the same type. Empty
/// if anything else does, but for those that only tie it to its neighbours.
static SmallVector<MachineInstr *, 2> findConversions(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  SmallVector<MachineInstr *, 2> Found;
  for (MachineInstr &Reader :
       MRI.use_nodbg_instructions(MI.getOperand(0).getReg())) {
    if (KGPUInstrInfo::isCombineInstruction(Reader))
      continue;
    // Another block may be left before it comes to the conversion.
    if (Reader.getParent() != MI.getParent() || !matches(MI, Reader) ||
        !Reader.getOperand(0).getReg().isVirtual())
      return {};
    Found.push_back(&Reader);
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

/// Whether \p Reg is an index for the address register. Sums of these keep
/// their conversion: kernels with few registers spill more without it, which
/// costs as much as the others gain.
static bool isIndex(const MachineRegisterInfo &MRI, Register Reg) {
  return any_of(MRI.use_nodbg_instructions(Reg), [](const MachineInstr &MI) {
    return InstrKind(MI).is(IMOVAr, IMOVArii);
  });
}

static bool fold(MachineInstr &MI) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  if (MI.getNumExplicitDefs() != 1 ||
      !(KGPUInstrInfo::isDstConvertAllowed(MI) || isConvertibleSum(MI)) ||
      KGPUInstrInfo::getModifierVal(MI) & Mod::DestConvert)
    return false;
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || KGPURI::isBound(MRI, Result))
    return false;
  const auto Conversions = findConversions(MI);
  if (Conversions.empty())
    return false;
  const Register Converted = Conversions.front()->getOperand(0).getReg();
  if (isConvertibleSum(MI) && isIndex(MRI, Converted))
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

/// A changed sign can't be converted while it is written, but a sum can: adds
/// -0.0 to \p Value, which changes nothing else, in place of \p MI.
static void replaceBySum(MachineInstr &MI, Register Value, bool IsHalf,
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

/// Whether a sum gives back each number that becomes one of the other width.
/// Many chips take denormal halves for zeros in sums, which floats hold.
static bool keepsNumbers(bool IsHalf) {
  return !IsHalf || getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING);
}

/// Converts what a sign is taken from or given to.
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
      KGPURI::getKind(MRI, Value) == KGPURI::RegAgg || !keepsNumbers(IsHalf))
    return false;
  replaceBySum(Conversion, Value, IsHalf, Word);
  return true;
}

/// Negates what was converted for that alone.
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
      !keepsNumbers(/*IsHalf=*/!ToHalf))
    return false;
  replaceBySum(Sign, Value, /*IsHalf=*/!ToHalf, Mod::Default | Mod::Neg0);
  return true;
}

/// Comparisons, minima and maxima only write the other width, which is no
/// conversion that \c NoFolding means.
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
