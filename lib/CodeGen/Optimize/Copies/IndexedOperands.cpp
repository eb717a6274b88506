//===- IndexedOperands.cpp - Fold array elements into arithmetic ----------===//
//
// An array in registers, usually constant ones, is indexed by the address
// register a0. Selection moves each element to a general register, but most
// arithmetic can use relative addressing itself, as long as neither a0 nor the
// array has changed:
//
//     mov r1.x, c<a0 + 4>
//     add.s r2.x, r1.x, r0.x   =>   add.s r2.x, c<a0 + 4>, r0.x
//
// Elements of a vector in general registers remain moves if its other registers
// may be dead after the move.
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

/// Limits how far folding extends the live range of the address register.
static constexpr unsigned MaxUsers = 8;

/// Whether the array that \p MI indexes is also live at later instructions:
/// constant registers are, but not vectors that EXTENDREGUSE keeps alive up to
/// \p MI only.
static bool isArrayLiveLater(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Start = MI.getOperand(1).getReg();
  if (Start.isPhysical())
    return KGPUInstrInfo::isConstRegOpd(MI, MI.getOperand(1));
  return KGPURI::getKind(MRI, Start) == KGPURI::RegAgg &&
         none_of(MRI.use_nodbg_instructions(Start), [](const auto &User) {
           return KGPUInstrInfo::isExtendRegUseInstruction(User);
         });
}

/// Whether \p MI only moves an array element to a register.
static bool isElementMove(const MachineInstr &MI) {
  return InstrKind(MI).is(IMOVra, HIMOVra, FMOVra, HFMOVra) &&
         (KGPUInstrInfo::getModifierVal(MI) & ~Mod::RelAddrRange.mask() &
          ~Mod::Uniformity.mask()) == Mod::Default &&
         MI.getOperand(0).getReg().isVirtual() && isArrayLiveLater(MI) &&
         !KGPURI::isBound(MI.getMF()->getRegInfo(), MI.getOperand(0).getReg());
}

/// Whether \p MI may clobber the element or the address register.
static bool mayClobberElement(const MachineInstr &MI) {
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

/// Whether source \p Src of \p User can use relative addressing. All other
/// sources have to be general registers, or immediates on some chips.
static bool canIndexSource(const MachineInstr &User, unsigned Src) {
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(User);
  const unsigned Operation = KGPUInstrInfo::getISAOpcode(User);
  if (Class == KIC_ALU2
          ? !ALU2InstrInfo::isRelativeAddrAllowed(Operation, Src)
          : Class != KIC_ALU3 || !ALU3InstrInfo::isRelativeAddrAllowed(
                                     Operation, Src, /*AnySrc=*/false))
    return false;
  const MachineRegisterInfo &MRI = User.getMF()->getRegInfo();
  const bool AllowsImmediates =
      Class == KIC_ALU2 &&
      getTargetFeatureFlag(KF_SUPPORTS_ALU2_TWO_CONST_SOURCES);
  for (unsigned I = 0, E = KGPUInstrInfo::getNumISASrcOpds(User); I != E; ++I) {
    const MachineOperand &MO = User.getOperand(1 + I);
    if (I != Src &&
        (MO.isReg() ? !KGPUOperandQueries::isGeneralReg(MRI, MO.getReg())
                    : !AllowsImmediates))
      return false;
  }
  return true;
}

/// Whether \p User can't use relative addressing because of an erratum: on some
/// chips, multiply-adds fail in programs that query the base of their general
/// registers.
static bool hasIndexingErratum(const MachineInstr &User) {
  return ALU3InstrInfo::isMADInstruction(User) &&
         getTargetFeatures().getWorkarounds().NoRelativeMadWithGprBase() &&
         isIntrinsicCalled(*User.getMF()->getFunction().getParent(),
                           Intrinsic::kgpu_get_gpr_base);
}

unsigned KGPU::getIndexedOpcode(const MachineInstr &User, unsigned Src,
                                char Form) {
  return !KGPUInstrInfo::isRelAddrInstruction(User) &&
                 canIndexSource(User, Src) && !hasIndexingErratum(User)
             ? getVariantOpcode(User, Src, Form)
             : 0;
}

static void foldElement(MachineInstr &User, unsigned Src,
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
  SmallVector<std::pair<MachineInstr *, unsigned>, MaxUsers> Users;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Element)) {
    MachineInstr &User = *Use.getParent();
    const unsigned Src = User.getOperandNo(&Use) - 1;
    if (Users.size() == MaxUsers || User.getParent() != Move.getParent() ||
        !getIndexedOpcode(User, Src, 'a') ||
        any_of(Users, [&](const auto &R) { return R.first == &User; }))
      return false;
    Users.push_back({&User, Src});
  }
  unsigned NumLeft = Users.size();
  for (auto I = std::next(Move.getIterator()); NumLeft; ++I) {
    if (I == Move.getParent()->end())
      return false;
    NumLeft -= I->readsVirtualRegister(Element) && !I->isDebugInstr();
    if (NumLeft && mayClobberElement(*I))
      return false;
  }
  if (Users.empty())
    return false;
  for (const auto &[User, Src] : Users)
    foldElement(*User, Src, Move);
  if (Move.getOperand(1).getReg().isVirtual())
    MRI.clearKillFlags(Move.getOperand(1).getReg());
  MRI.markUsesInDebugValueAsUndef(Element);
  Move.eraseFromParent();
  return true;
}

bool KGPU::foldIndexedOperands(MachineFunction &MF) {
  // Folding replaces the users, which would invalidate iterators.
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
