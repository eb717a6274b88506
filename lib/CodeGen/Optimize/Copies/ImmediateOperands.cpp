//===- ImmediateOperands.cpp - Numbers in the instructions that read them -===//
//
// Selection gives numbers to arithmetic with two sources. Newer chips have room
// for one among three sources, too, but not as the second.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/EmbeddedNumbers.h"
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

static cl::opt<bool> FoldNumbers("enable-fold-imm", cl::init(true), cl::Hidden,
                                 cl::desc("Enable immediate folding peephole"));

static bool isNumber(const MachineOperand &MO) {
  return MO.isImm() || MO.isFPImm();
}

/// Whether \p User computes with numbers of the kind that \p Number is, and has
/// room for this one.
static bool hasRoom(const MachineInstr &User, const MachineOperand &Number) {
  const unsigned Type = KGPUInstrInfo::getKGPUDataType(User);
  if (Number.isImm()) {
    const bool IsUnsigned = Type == KGPU_DT_U16 || Type == KGPU_DT_U32;
    return Type >= KGPU_DT_U16 && isEmbedded(User, Number.getImm()) &&
           !(IsUnsigned && Number.getImm() < 0);
  }
  const APFloat &Value = Number.getFPImm()->getValueAPF();
  const bool IsHalf = &Value.getSemantics() == &APFloat::IEEEhalf();
  return Type == (IsHalf ? KGPU_DT_F16 : KGPU_DT_F32) &&
         getNamedConstant(Value);
}

/// Of the first two factors only the first can be a number.
static bool moveToFirst(MachineInstr &User) {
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

/// The sign is a matter of the source's modifier.
static void changeToFloat(MachineInstr &User, unsigned Src,
                          const ConstantFP &Number) {
  const APFloat &Value = Number.getValueAPF();
  User.getOperand(1 + Src).ChangeToFPImmediate(
      ConstantFP::get(Number.getContext(), abs(Value)));
  if (Value.isNegative())
    KGPUInstrInfo::setSrcModVal(User, Src, Mod::Negate);
}

static bool canTakeSign(const MachineInstr &User, unsigned Src) {
  const SrcModifierRule Rule = KGPUInstrInfo::getSrcModifierRule(User, Src);
  return Rule.Means == SrcModifierRule::Sign && (Rule.Allowed & Mod::Negate);
}

static bool fold(MachineOperand &Use, const MachineOperand &Number) {
  MachineInstr &User = *Use.getParent();
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(User);
  const bool HasThree = Class == KIC_ALU3;
  if ((!HasThree && Class != KIC_ALU2) ||
      KGPUInstrInfo::isRelAddrInstruction(User) || !hasRoom(User, Number) ||
      (HasThree && !hasShortImmediates(User)))
    return false;
  unsigned Src = User.getOperandNo(&Use) - 1;
  const unsigned NumSources = HasThree ? 3 : 2;
  // Comparisons have an operand of their own behind them.
  if (Src >= NumSources || KGPUInstrInfo::getSrcModVal(User, Src))
    return false;
  for (unsigned Other = 0; Other != NumSources; ++Other)
    if (isNumber(User.getOperand(1 + Other)))
      return false;
  if (HasThree && Src == 1) {
    if (!moveToFirst(User))
      return false;
    Src = 0;
  }
  const unsigned Opcode = getVariantOpcode(User, Src, 'i');
  if (!Opcode || (Number.isFPImm() && Number.getFPImm()->isNegative() &&
                  !canTakeSign(User, Src)))
    return false;
  MachineOperand &Source = User.getOperand(1 + Src);
  if (Number.isImm())
    Source.ChangeToImmediate(Number.getImm());
  else
    changeToFloat(User, Src, *Number.getFPImm());
  User.setDesc(User.getMF()->getSubtarget().getInstrInfo()->get(Opcode));
  return true;
}

static bool foldIntoReaders(MachineInstr &Move) {
  if (!InstrKind(Move).is(IMOVri, HIMOVri, FMOVri, HFMOVri) ||
      KGPUInstrInfo::getModifierVal(Move) != Mod::Default ||
      !isNumber(Move.getOperand(1)) || !Move.getOperand(0).getReg().isVirtual())
    return false;
  bool Changed = false;
  for (MachineOperand &Use :
       make_early_inc_range(Move.getMF()->getRegInfo().use_nodbg_operands(
           Move.getOperand(0).getReg())))
    Changed |= fold(Use, Move.getOperand(1));
  return Changed;
}

bool KGPU::foldNumberOperands(MachineFunction &MF) {
  const CompileOptions &Options = KGPUTargetMachine::get(MF).CompileOpts;
  if (!FoldNumbers || (Options.Program.isKernel() && !Options.ShortImmediates))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= foldIntoReaders(MI);
  return Changed;
}
