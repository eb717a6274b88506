//===- TruthValues.cpp - Keep Boolean logic in full registers -------------===//
//
// Instruction selection keeps most Booleans in half registers. But a comparison
// of 32-bit values can write 0 or 1 to a full register, and a select of 32-bit
// values reads its condition from one. So logical operations between them need
// conversions before and after. This pass replaces them with 32-bit operations
// if all sources are converted from Booleans in full registers:
//
//   %a = ICMP32rr %x, %y, equal            %a = ICMP32rr %x, %y, equal
//   %b = UCMP32rr %x, %z, less             %b = UCMP32rr %x, %z, less
//   %h = HANDrr (CVTr %a), (CVTr %b)   =>  %c = ANDrr %a, %b
//   %r = BSELECTrrr %x, (CVTr %h), %y      %r = BSELECTrrr %x, %c, %y
//
// The second operand of BSELECTrrr is the condition.
//
// Inverse conditions needn't be computed: logical operations can complement a
// source, and a select can exchange its operands, as for "else if":
//
//   %n = XORri %a, 1
//   %c = ORrr %b, %n                       %c = ANDrr %a, not %b
//   %r = BSELECTrrr %x, %c, %y        =>   %r = BSELECTrrr %y, %c, %x
//
// Without this, searches for two elements at once run 1.5 times as long.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Conditions/TruthValues.h"
#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> KeepConversions("disable-cvtopt", cl::init(false),
                                     cl::Hidden, cl::desc("Disable CVT opt."));

/// The most instructions to follow from a register to the comparisons.
static constexpr unsigned MaxDepth = 5;

/// Whether \p MI only truncates, extends or copies an integer.
static bool isPlainConversion(const MachineInstr &MI) {
  return MI.isCopy() || (MOVCVTInstrInfo::isIntCVTInstr(MI) &&
                         !Mod::Sat.get(KGPUInstrInfo::getModifierVal(MI)) &&
                         !KGPUInstrInfo::getSrcModVal(MI, 0));
}

/// Whether \p MI computes the inverse of a source that holds a Boolean.
static bool isInversion(const MachineInstr &MI) {
  return InstrKind(MI).is(XORri, HXORri) && isPlain(MI) &&
         MI.getOperand(1).isReg() && MI.getOperand(2).isImm() &&
         MI.getOperand(2).getImm() == 1;
}

/// The number of sources of a logical operation, whose result is a Boolean if
/// all of them are. Returns 0 for other instructions.
static unsigned getNumLogicalSources(const MachineInstr &MI) {
  if (isInversion(MI))
    return 1;
  constexpr uint64_t Modifiers = Mod::SrcMod[0].mask() | Mod::SrcMod[1].mask() |
                                 Mod::SrcMod[2].mask() | Mod::Sat.mask();
  if (KGPUInstrInfo::getModifierVal(MI) & Modifiers)
    return 0;
  const InstrKind K(MI);
  return K.is(ANDrr, HANDrr, ORrr, HORrr, XORrr, HXORrr) ? 2
         : K.is(ANDG32rrr, ANDG16rrr)                    ? 3
                                                         : 0;
}

static bool isTruth(const MachineRegisterInfo &MRI, Register Reg,
                    unsigned Depth) {
  const MachineInstr *Def = Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
  if (!Def || !Depth)
    return false;
  if (ALU2InstrInfo::isCmpsInstruction(*Def))
    return true;
  // The other source may have any bits.
  if (InstrKind(*Def).is(ANDrr, HANDrr) && isPlain(*Def, Mod::Neg1))
    if (KGPUInstrInfo::getSrcModVal(*Def, 1))
      return isTruth(MRI, Def->getOperand(1).getReg(), Depth - 1);
  const unsigned NumSources =
      isPlainConversion(*Def) ? 1 : getNumLogicalSources(*Def);
  for (unsigned I = 1; I <= NumSources; ++I)
    if (!Def->getOperand(I).isReg() ||
        !isTruth(MRI, Def->getOperand(I).getReg(), Depth - 1))
      return false;
  return NumSources;
}

bool KGPU::isTruthValue(const MachineRegisterInfo &MRI, Register Reg) {
  return isTruth(MRI, Reg, MaxDepth);
}

/// Returns the full register that \p Reg is converted from, if that holds a
/// Boolean, or none.
static Register getWide(const MachineRegisterInfo &MRI, Register Reg) {
  const MachineInstr *Def = Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
  if (!Def || Def->isCopy() || !isPlainConversion(*Def))
    return {};
  const Register Wide = Def->getOperand(1).getReg();
  return Wide.isVirtual() && MRI.getRegClass(Wide) == &FullRCRegClass &&
                 isTruthValue(MRI, Wide)
             ? Wide
             : Register();
}

static unsigned getWideOpcode(unsigned Opcode) {
  switch (Opcode) {
  case HANDrr:
    return ANDrr;
  case HORrr:
    return ORrr;
  case HXORrr:
    return XORrr;
  case HXORri:
    return XORri;
  case ANDG16rrr:
    return ANDG32rrr;
  default:
    return 0;
  }
}

/// Makes \p MI a 32-bit operation if all of its sources are converted from
/// full registers. Its result is converted instead.
static bool widen(MachineInstr &MI) {
  const unsigned Opcode = getWideOpcode(MI.getOpcode());
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const unsigned NumSources = Opcode ? getNumLogicalSources(MI) : 0;
  SmallVector<Register, 3> Sources;
  for (unsigned I = 1; I <= NumSources; ++I)
    if (const Register Wide = getWide(MRI, MI.getOperand(I).getReg()))
      Sources.push_back(Wide);
  if (!NumSources || Sources.size() != NumSources ||
      Mod::DestConvert.get(KGPUInstrInfo::getModifierVal(MI)))
    return false;
  const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
  for (unsigned I = 0; I < NumSources; ++I) {
    MI.getOperand(1 + I).setReg(Sources[I]);
    MRI.clearKillFlags(Sources[I]);
  }
  MI.setDesc(TII.get(Opcode));
  const Register Result = MI.getOperand(0).getReg();
  if (KGPUInstrInfo::isPredicateReg(MRI, Result))
    return true;
  const Register Wide = MRI.createVirtualRegister(&FullRCRegClass);
  MI.getOperand(0).setReg(Wide);
  BuildMI(*MI.getParent(), std::next(MI.getIterator()), MI.getDebugLoc(),
          TII.get(CVTr), Result)
      .addReg(Wide)
      .addImm(MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U32, KGPU_DT_U16))
      .addImm(Mod::Default);
  return true;
}

/// Replaces the result of \p MI, which converts a Boolean back to a full
/// register, with the register that it was converted from before.
static bool foldRoundTrip(MachineInstr &MI) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  if (MI.isCopy() || !isPlainConversion(MI))
    return false;
  const Register Result = MI.getOperand(0).getReg(),
                 Wide = getWide(MRI, MI.getOperand(1).getReg());
  if (!Wide || !Result.isVirtual() ||
      MRI.getRegClass(Result) != &FullRCRegClass ||
      KGPURI::isGroup(MRI, Result))
    return false;
  MRI.clearKillFlags(Wide);
  MRI.replaceRegWith(Result, Wide);
  return true;
}

/// Returns the Boolean of which \p Reg is the inverse, or none.
static Register getInverse(const MachineRegisterInfo &MRI, Register Reg) {
  const MachineInstr *Def = Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
  if (!Def || !isInversion(*Def))
    return {};
  const Register Source = Def->getOperand(1).getReg();
  return isTruthValue(MRI, Source) && !KGPURI::isBound(MRI, Source)
             ? Source
             : Register();
}

/// Lets \p MI, a logical "and", complement a source itself. The other source is
/// 0 or 1, so that the other bits of the complement don't matter.
static bool foldInverseSource(MachineInstr &MI) {
  if (!InstrKind(MI).is(ANDrr, HANDrr) || !isPlain(MI))
    return false;
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  for (const unsigned I : {1, 2}) {
    const Register Other = MI.getOperand(3 - I).getReg(),
                   Source = getInverse(MRI, MI.getOperand(I).getReg());
    if (!Source || !isTruthValue(MRI, Other))
      continue;
    MRI.clearKillFlags(Source);
    MI.getOperand(1).setReg(Other);
    MI.getOperand(2).setReg(Source);
    KGPUInstrInfo::setSrcModVal(MI, 1, Mod::Negate);
    return true;
  }
  return false;
}

void KGPU::exchangeSelected(MachineInstr &Select) {
  const Register True = Select.getOperand(1).getReg();
  Select.getOperand(1).setReg(Select.getOperand(3).getReg());
  Select.getOperand(3).setReg(True);
  uint64_t Word = KGPUInstrInfo::getModifierVal(Select);
  const uint64_t First = Mod::SrcMod[0].get(Word);
  Mod::SrcMod[0].set(Word, Mod::SrcMod[2].get(Word));
  Mod::SrcMod[2].set(Word, First);
  KGPUInstrInfo::setModifierVal(Select, Word);
}

static bool isSelect(const MachineInstr &MI) {
  return InstrKind(MI).is(BSELECTrrr, HBSELECTrrr);
}

/// Returns the selects that use the condition \p Reg, or none if it has other
/// uses. Dead conversions, which the folds above leave, don't count.
static SmallVector<MachineInstr *, 8>
findSelects(const MachineRegisterInfo &MRI, Register Reg) {
  SmallVector<MachineInstr *, 8> Selects;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
    MachineInstr &User = *Use.getParent();
    if (isSelect(User) && User.getOperandNo(&Use) == 2)
      Selects.push_back(&User);
    else if (!isPlainConversion(User) ||
             !User.getOperand(0).getReg().isVirtual() ||
             !MRI.use_nodbg_empty(User.getOperand(0).getReg()))
      return {};
  }
  return Selects;
}

/// If only selects use \p MI, exchanges their operands: an inversion isn't
/// necessary then, and "a or not b" becomes "b and not a", a single
/// instruction.
static bool invertCondition(MachineInstr &MI) {
  const bool IsInversion = isInversion(MI);
  if ((!IsInversion && !InstrKind(MI).is(ORrr, HORrr)) || !isPlain(MI))
    return false;
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Result = MI.getOperand(0).getReg();
  Register Source, Other;
  if (IsInversion) {
    Source = getInverse(MRI, Result);
  } else {
    for (const unsigned I : {1, 2})
      if (!Source) {
        Other = MI.getOperand(3 - I).getReg();
        Source = isTruthValue(MRI, Other)
                     ? getInverse(MRI, MI.getOperand(I).getReg())
                     : Register();
      }
  }
  if (!Source || !Result.isVirtual() || KGPURI::isBound(MRI, Result))
    return false;
  const auto Selects = findSelects(MRI, Result);
  if (Selects.empty())
    return false;
  MRI.clearKillFlags(Source);
  MRI.markUsesInDebugValueAsUndef(Result);
  for (MachineInstr *Select : Selects) {
    exchangeSelected(*Select);
    if (IsInversion)
      Select->getOperand(2).setReg(Source);
  }
  if (IsInversion)
    return true;
  MI.setDesc(MI.getMF()->getSubtarget().getInstrInfo()->get(
      MI.getOpcode() == ORrr ? ANDrr : HANDrr));
  MI.getOperand(1).setReg(Source);
  MI.getOperand(2).setReg(Other);
  KGPUInstrInfo::setSrcModVal(MI, 1, Mod::Negate);
  return true;
}

bool KGPU::widenTruthValues(MachineFunction &MF) {
  if (KeepConversions)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      if (foldRoundTrip(MI)) {
        MI.eraseFromParent();
        Changed = true;
      } else {
        Changed |= widen(MI);
      }
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= foldInverseSource(MI) || invertCondition(MI);
  return Changed;
}
