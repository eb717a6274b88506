//===- IndexedOperands.cpp - Elements in the instructions that read them --===//
//
// A move brings an element of a table from the place that the address register
// says. Most arithmetic can read it there, as long as the address register
// still has the same value.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Copies/IndexedOperands.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/OperandForms.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Each reader needs the address register a little longer.
static constexpr unsigned MostReaders = 8;

/// Whether \p MI indexes constant registers or an array. What a program starts
/// with stays where it is for others, too.
static bool hasSteadyArray(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Start = MI.getOperand(1).getReg();
  if (Start.isPhysical())
    return KGPUInstrInfo::isConstRegOpd(MI, MI.getOperand(1));
  return KGPURI::getKind(MRI, Start) == KGPURI::RegAgg &&
         none_of(MRI.use_nodbg_instructions(Start), [](const auto &User) {
           return KGPUInstrInfo::isExtendRegUseInstruction(User);
         });
}

/// Whether \p MI only brings an element from its place.
static bool isElementMove(const MachineInstr &MI) {
  return InstrKind(MI).is(IMOVra, HIMOVra, FMOVra, HFMOVra) &&
         (KGPUInstrInfo::getModifierVal(MI) & ~Mod::RelAddrRange.mask() &
          ~Mod::Uniformity.mask()) == Mod::Default &&
         MI.getOperand(0).getReg().isVirtual() && hasSteadyArray(MI) &&
         !KGPURI::isBound(MI.getMF()->getRegInfo(), MI.getOperand(0).getReg());
}

/// Whether the element or the address register may have changed behind \p MI.
static bool changesElements(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  return MI.isCall() || MI.isInlineAsm() ||
         KGPUInstrInfo::isRelAddrWriteInstr(MI) ||
         any_of(MI.defs(), [&](const MachineOperand &MO) {
           const Register Reg = MO.getReg();
           return Reg.isVirtual()
                      ? KGPURI::getKind(MRI, Reg) == KGPURI::RegAgg
                      : Reg == HW_A0 || KGPURegisterInfo::isConstReg(Reg);
         });
}

/// Whether the sources of \p User leave room for one with an address.
static bool hasRoom(const MachineInstr &User, unsigned Src) {
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(User);
  const unsigned Operation = KGPUInstrInfo::getISAOpcode(User);
  if (Class == KIC_ALU2
          ? !ALU2InstrInfo::isRelativeAddrAllowed(Operation, Src)
          : Class != KIC_ALU3 || !ALU3InstrInfo::isRelativeAddrAllowed(
                                     Operation, Src, /*AnySrc=*/false))
    return false;
  const MachineRegisterInfo &MRI = User.getMF()->getRegInfo();
  const bool TakesNumbers =
      Class == KIC_ALU2 &&
      getTargetFeatureFlag(KF_SUPPORTS_ALU2_TWO_CONST_SOURCES);
  for (unsigned I = 0, E = KGPUInstrInfo::getNumISASrcOpds(User); I != E; ++I) {
    const MachineOperand &MO = User.getOperand(1 + I);
    if (I != Src &&
        (MO.isReg() ? !KGPUOperandQueries::isGeneralReg(MRI, MO.getReg())
                    : !TakesNumbers))
      return false;
  }
  return true;
}

/// Some chips fail at products with an addend in programs that ask where their
/// registers begin.
static bool failsWithAddress(const MachineInstr &User) {
  return ALU3InstrInfo::isMADInstruction(User) &&
         getTargetFeatures().getWorkarounds().NoRelativeMadWithGprBase() &&
         isIntrinsicCalled(*User.getMF()->getFunction().getParent(),
                           Intrinsic::kgpu_get_gpr_base);
}

unsigned KGPU::getIndexedOpcode(const MachineInstr &User, unsigned Src,
                                char Form) {
  return !KGPUInstrInfo::isRelAddrInstruction(User) && hasRoom(User, Src) &&
                 !failsWithAddress(User)
             ? getVariantOpcode(User, Src, Form)
             : 0;
}

static void readElement(MachineInstr &User, unsigned Src,
                        const MachineInstr &Move) {
  MachineFunction &MF = *User.getMF();
  auto New = BuildMI(
      *User.getParent(), User, User.getDebugLoc(),
      MF.getSubtarget().getInstrInfo()->get(getIndexedOpcode(User, Src, 'a')));
  New->setFlags(User.getFlags());
  for (unsigned I = 0; I != User.getNumExplicitOperands(); ++I)
    if (I != 1 + Src)
      New.add(User.getOperand(I));
    else
      for (unsigned Part : {1, 2, 3})
        New.add(Move.getOperand(Part));
  uint64_t Word = KGPUInstrInfo::getModifierVal(*New);
  Mod::RelAddrRange.set(
      Word,
      std::max(Mod::RelAddrRange.get(Word),
               Mod::RelAddrRange.get(KGPUInstrInfo::getModifierVal(Move))));
  KGPUInstrInfo::setModifierVal(*New, Word);
  User.eraseFromParent();
}

static bool fold(MachineInstr &Move) {
  MachineRegisterInfo &MRI = Move.getMF()->getRegInfo();
  const Register Element = Move.getOperand(0).getReg();
  SmallVector<std::pair<MachineInstr *, unsigned>, MostReaders> Readers;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Element)) {
    MachineInstr &User = *Use.getParent();
    const unsigned Src = User.getOperandNo(&Use) - 1;
    if (Readers.size() == MostReaders || User.getParent() != Move.getParent() ||
        !getIndexedOpcode(User, Src, 'a') ||
        any_of(Readers, [&](const auto &R) { return R.first == &User; }))
      return false;
    Readers.push_back({&User, Src});
  }
  unsigned NumLeft = Readers.size();
  for (auto I = std::next(Move.getIterator()); NumLeft; ++I) {
    if (I == Move.getParent()->end())
      return false;
    NumLeft -= I->readsVirtualRegister(Element) && !I->isDebugInstr();
    if (NumLeft && changesElements(*I))
      return false;
  }
  if (Readers.empty())
    return false;
  for (const auto &[User, Src] : Readers)
    readElement(*User, Src, Move);
  if (Move.getOperand(1).getReg().isVirtual())
    MRI.clearKillFlags(Move.getOperand(1).getReg());
  MRI.markUsesInDebugValueAsUndef(Element);
  Move.eraseFromParent();
  return true;
}

bool KGPU::foldIndexedOperands(MachineFunction &MF) {
  // Readers are built anew, so that walks must not stop at them.
  SmallVector<MachineInstr *, 8> Moves;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      if (isElementMove(MI))
        Moves.push_back(&MI);
  bool Changed = false;
  for (MachineInstr *Move : Moves)
    Changed |= fold(*Move);
  return Changed;
}
