//===- TruthValues.cpp - Registers that hold 0 or 1 -----------------------===//
//
// Selection computes with conditions in half registers. Where comparisons can't
// write these, each condition goes through a conversion, and the result through
// another one if a selection of 32 bits reads it.
//
//   %a = ICMP32rr %x, %y, equal            %a = ICMP32rr %x, %y, equal
//   %b = UCMP32rr %x, %z, less             %b = UCMP32rr %x, %z, less
//   %h = HANDrr (CVTr %a), (CVTr %b)   =>  %c = ANDrr %a, %b
//   %r = BSELECTrrr %x, (CVTr %h), %y      %r = BSELECTrrr %x, %c, %y
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Conditions/TruthValues.h"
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

/// Instructions to look at, one behind the other.
static constexpr unsigned MaxDepth = 5;

/// Whether \p MI only moves an integer into a register of some width.
static bool isPlainConversion(const MachineInstr &MI) {
  return MI.isCopy() || (MOVCVTInstrInfo::isIntCVTInstr(MI) &&
                         !Mod::Sat.get(KGPUInstrInfo::getModifierVal(MI)) &&
                         !KGPUInstrInfo::getSrcModVal(MI, 0));
}

/// The sources of an instruction that gives a truth value if they are some; 0
/// for others.
static unsigned countTruthSources(const MachineInstr &MI) {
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
  const unsigned NumSources =
      isPlainConversion(*Def) ? 1 : countTruthSources(*Def);
  for (unsigned I = 1; I <= NumSources; ++I)
    if (!Def->getOperand(I).isReg() ||
        !isTruth(MRI, Def->getOperand(I).getReg(), Depth - 1))
      return false;
  return NumSources;
}

bool KGPU::isTruthValue(const MachineRegisterInfo &MRI, Register Reg) {
  return isTruth(MRI, Reg, MaxDepth);
}

/// The full register of which \p Reg is the lower half, if it holds a truth
/// value.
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
  case ANDG16rrr:
    return ANDG32rrr;
  default:
    return 0;
  }
}

/// Computes \p MI in full registers when all of its sources come from there.
static bool widen(MachineInstr &MI) {
  const unsigned Opcode = getWideOpcode(MI.getOpcode());
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const unsigned NumSources = Opcode ? countTruthSources(MI) : 0;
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

/// Lets the readers of a conversion back to full width read what was there.
static bool undoConversion(MachineInstr &MI) {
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

bool KGPU::widenTruthValues(MachineFunction &MF) {
  if (KeepConversions)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      if (undoConversion(MI)) {
        MI.eraseFromParent();
        Changed = true;
      } else {
        Changed |= widen(MI);
      }
  return Changed;
}
