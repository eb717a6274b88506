//===- ImmediateOperands.cpp - Fold immediates into arithmetic ------------===//
//
// Selection already uses most immediates of two-source arithmetic, and this
// pass folds more of them. Newer chips also have a short immediate in
// three-source arithmetic, but not as the second source, so the factors of a
// product are swapped where needed:
//
//     %1 = IMOVri 100
//     %3 = IMAD24rrr %0, %1, %2   =>   %3 = IMAD24irr 100, %0, %2
//
// The pass folds at most one immediate into an instruction. Only a few
// floating-point constants can be encoded. Kernels for chips without the short
// immediate remain unchanged.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "CodeGen/Target/Instr/OperandForms.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    FoldImmediates("enable-fold-imm", cl::init(true), cl::Hidden,
                   cl::desc("Enable immediate folding peephole"));

static bool isImmediate(const MachineOperand &MO) {
  return MO.isImm() || MO.isFPImm();
}

/// Whether \p Imm has the type of the sources of \p User, and fits into its
/// encoding.
static bool canEncode(const MachineInstr &User, const MachineOperand &Imm) {
  const unsigned Type = KGPUInstrInfo::getKGPUDataType(User);
  if (Imm.isImm()) {
    const bool IsUnsigned = Type == KGPU_DT_U16 || Type == KGPU_DT_U32;
    return Type >= KGPU_DT_U16 && isLegalImmediate(User, Imm.getImm()) &&
           !(IsUnsigned && Imm.getImm() < 0);
  }
  const APFloat &Value = Imm.getFPImm()->getValueAPF();
  const bool IsHalf = &Value.getSemantics() == &APFloat::IEEEhalf();
  return Type == (IsHalf ? KGPU_DT_F16 : KGPU_DT_F32) &&
         getNamedConstant(Value);
}

/// Swaps the first two sources, of which only the first can be an immediate.
static bool swapFirstTwoSources(MachineInstr &User) {
  MachineOperand &First = User.getOperand(1), &Second = User.getOperand(2);
  const MachineRegisterInfo &MRI = User.getMF()->getRegInfo();
  if (!ALU3InstrInfo::canSwapFirstTwoSrcs(User) || !First.isReg() ||
      !First.getReg().isVirtual() || First.getReg() == Second.getReg() ||
      !KGPUInstrInfo::isGeneralReg(MRI, First.getReg()))
    return false;
  const Register Reg = First.getReg();
  First.setReg(Second.getReg());
  Second.setReg(Reg);
  KGPUInstrInfo::setModifierVal(
      User, Mod::swapSources01(KGPUInstrInfo::getModifierVal(User)));
  return true;
}

/// The encoding has only positive constants: a source modifier negates them.
static void changeToFPImm(MachineInstr &User, unsigned Src,
                          const ConstantFP &Imm) {
  const APFloat &Value = Imm.getValueAPF();
  User.getOperand(1 + Src).ChangeToFPImmediate(
      ConstantFP::get(Imm.getContext(), abs(Value)));
  if (Value.isNegative())
    KGPUInstrInfo::setSrcModVal(User, Src, Mod::Negate);
}

static bool canNegateSource(const MachineInstr &User, unsigned Src) {
  const SrcModifierRule Rule = KGPUInstrInfo::getSrcModifierRule(User, Src);
  return Rule.Means == SrcModifierRule::Sign && (Rule.Allowed & Mod::Negate);
}

static bool fold(MachineOperand &Use, const MachineOperand &Imm) {
  MachineInstr &User = *Use.getParent();
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(User);
  const bool HasThree = Class == KIC_ALU3;
  if ((!HasThree && Class != KIC_ALU2) ||
      KGPUInstrInfo::isRelAddrInstruction(User) || !canEncode(User, Imm) ||
      (HasThree && !hasNarrowImmediates(User)))
    return false;
  unsigned Src = User.getOperandNo(&Use) - 1;
  const unsigned NumSources = HasThree ? 3 : 2;
  // The operand after the sources of a comparison is its condition code.
  if (Src >= NumSources || KGPUInstrInfo::getSrcModVal(User, Src))
    return false;
  for (unsigned Other = 0; Other != NumSources; ++Other)
    if (isImmediate(User.getOperand(1 + Other)))
      return false;
  if (HasThree && Src == 1) {
    if (!swapFirstTwoSources(User))
      return false;
    Src = 0;
  }
  const unsigned Opcode = getVariantOpcode(User, Src, 'i');
  if (!Opcode || (Imm.isFPImm() && Imm.getFPImm()->isNegative() &&
                  !canNegateSource(User, Src)))
    return false;
  MachineOperand &Source = User.getOperand(1 + Src);
  if (Imm.isImm())
    Source.ChangeToImmediate(Imm.getImm());
  else
    changeToFPImm(User, Src, *Imm.getFPImm());
  User.setDesc(User.getMF()->getSubtarget().getInstrInfo()->get(Opcode));
  return true;
}

static bool foldIntoUsers(MachineInstr &Move) {
  if (!InstrKind(Move).is(IMOVri, HIMOVri, FMOVri, HFMOVri) ||
      KGPUInstrInfo::getModifierVal(Move) != Mod::Default ||
      !isImmediate(Move.getOperand(1)) ||
      !Move.getOperand(0).getReg().isVirtual())
    return false;
  bool Changed = false;
  for (MachineOperand &Use :
       make_early_inc_range(Move.getMF()->getRegInfo().use_nodbg_operands(
           Move.getOperand(0).getReg())))
    Changed |= fold(Use, Move.getOperand(1));
  return Changed;
}

bool KGPU::foldImmediateOperands(MachineFunction &MF) {
  const CompileOptions &Options = KGPUTargetMachine::get(MF).CompileOpts;
  if (!FoldImmediates ||
      (Options.Program.isKernel() && !Options.ShortImmediates))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= foldIntoUsers(MI);
  return Changed;
}
