//===- AliasOperands.cpp - Fold literals into texture and memory operands -===//
//
// Most operands of texture and memory instructions have to be registers, so
// that a literal needs a move and a register. Instead, an ALIAS before the
// instruction can make a register number represent the literal, only for that
// instruction:
//
//     mov r1.y, 2.0              alias r1.y, 2.0
//     sam r0.x, r1.x        =>   sam r0.x, r1.x      reads r1.x and 2.0
//
// This pass folds such literals into the operands; AliasFixup.cpp later inserts
// the ALIAS.
//
// An ALIAS takes an issue slot each time that the instruction executes, while a
// move can be hoisted out of loops. So the pass only changes shaders and, with
// -enable-kernel-aliases, the code of kernels outside of loops.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/AliasLiterals.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    InKernels("enable-kernel-aliases", cl::init(false), cl::Hidden,
              cl::desc("Let samples of kernels read literals by alias"));

/// Returns the literal that \p MO holds, looking through copies, or null.
static const MachineOperand *findLiteral(const MachineOperand &MO) {
  const MachineRegisterInfo &MRI = MO.getParent()->getMF()->getRegInfo();
  if (!MO.isReg() || !MO.getReg().isVirtual() ||
      KGPURI::getKind(MRI, MO.getReg()) == KGPURI::RegAgg)
    return nullptr;
  const MachineInstr *Def = MRI.getUniqueVRegDef(MO.getReg());
  if (!Def)
    return nullptr;
  if (Def->isCopy())
    return findLiteral(Def->getOperand(1));
  const bool IsLiteral =
      InstrKind(Def).is(FMOVri, HFMOVri, IMOVri, HIMOVri) &&
      KGPUInstrInfo::getModifierVal(*Def) == Mod::Default &&
      (Def->getOperand(1).isImm() || Def->getOperand(1).isFPImm());
  return IsLiteral ? &Def->getOperand(1) : nullptr;
}

/// Removes the tuple hints of a source, so that its registers needn't be
/// consecutive: PostSchedFixups makes a new tuple of the remaining ones.
/// Returns false if another instruction reads the tuple, too.
static bool dissolveVector(const MachineInstr &MI, ISAOperandLoc Loc) {
  MachineRegisterInfo &MRI =
      const_cast<MachineFunction &>(*MI.getMF()).getRegInfo();
  const Register First = MI.getOperand(Loc.First).getReg();
  if (!First.isVirtual() || !KGPURI::isMustVec(KGPURI::getKind(MRI, First)))
    return First.isVirtual();
  const KGPURI::VectorHint Hint = KGPURI::getVectorHint(MRI, First);
  if (Hint.Position || Hint.getLength() > Loc.size())
    return false;
  for (unsigned I = 0; I != Hint.getLength(); ++I) {
    const MachineOperand &MO = MI.getOperand(Loc.First + I);
    if (!MO.isReg() || MO.getReg() != First + I ||
        !MRI.hasOneNonDBGUse(MO.getReg()))
      return false;
  }
  KGPURI::resetRegHint(MRI, First, Hint.getLength());
  return true;
}

static bool fold(MachineInstr &MI, unsigned Src) {
  const ISAOperandLoc Loc = KGPUInstrInfo::getISASrcOpdLoc(MI, Src);
  // The data of a store and the base address of an indexed load have to be in
  // registers.
  if (!Loc.isPresent() || Loc.size() < 2 ||
      (!Src &&
       (KGPUInstrInfo::isStoreInstruction(MI) || KGPUInstrInfo::isLDGA(MI))))
    return false;
  const auto Operands = make_range(MI.operands_begin() + Loc.First + 1,
                                   MI.operands_begin() + Loc.End);
  if (none_of(Operands, findLiteral) || !dissolveVector(MI, Loc))
    return false;
  bool Changed = false;
  // The instruction encodes the first register, which can't be an alias.
  for (int I = Loc.First + 1; I < Loc.End; ++I) {
    const MachineOperand *Literal = findLiteral(MI.getOperand(I));
    if (!Literal)
      continue;
    setAliasLiteral(MI, I, *Literal);
    Changed = true;
  }
  return Changed;
}

static bool foldInBlock(MachineBasicBlock &Block) {
  bool Changed = false;
  for (MachineInstr &MI : Block) {
    bool HasFull = false, HasHalf = false;
    if (!KGPUInstrInfo::isAliasCandidate(MI))
      continue;
    KGPUInstrInfo::hasFullAndHalfSrc(MI, HasFull, HasHalf);
    for (unsigned Src = 0; Src != KGPUInstrInfo::getNumISASrcOpds(MI); ++Src)
      Changed |= !(HasFull && HasHalf) && fold(MI, Src);
  }
  return Changed;
}

bool KGPU::foldAliasOperands(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const bool IsKernel = TM.CompileOpts.Program.isKernel();
  if (!KGPUInstrInfo::supportsAliases(MF) || (IsKernel && !InKernels))
    return false;
  MachineLoopInfo Loops;
  if (IsKernel) {
    MachineDominatorTree Dominators(MF);
    Loops.getBase().analyze(Dominators.getBase());
  }
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    if (!TM.Preambles.isInPreamble(Block) && !Loops.getLoopFor(&Block))
      Changed |= foldInBlock(Block);
  return Changed;
}
