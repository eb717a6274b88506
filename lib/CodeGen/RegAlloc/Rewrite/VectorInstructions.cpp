//===- VectorInstructions.cpp - The lanes of a vector instruction ---------===//

#include "CodeGen/RegAlloc/Rewrite/VectorInstructions.h"
#include "CodeGen/RegAlloc/Rewrite/PseudoInstructions.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

// The operands are four results, three times four sources, the number of lanes,
// the operation, 0, and the modifier word.
static constexpr unsigned MaxLanes = 4, FirstSource = MaxLanes,
                          Count = 4 * MaxLanes, Operation = Count + 1,
                          Word = Count + 3;

static MachineInstrBuilder buildLane(MachineInstr &MI) {
  return BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
                 MI.getMF()->getSubtarget().getInstrInfo()->get(
                     MI.getOperand(Operation).getImm()));
}

/// One instruction repeats itself for all results; each reads all sources.
static void lowerScale(MachineInstr &MI) {
  const Register Dst = MI.getOperand(0).getReg();
  buildLane(MI)
      .addDef(Dst)
      .addReg(MI.getOperand(4).getReg())
      .addReg(MI.getOperand(8).getReg())
      .addReg(MI.getOperand(12).getReg())
      .addImm(Mod::Default | Mod::Rpt.of(2))
      .addReg(Dst + 1, RegState::ImplicitDefine)
      .addReg(Dst + 2, RegState::ImplicitDefine);
}

namespace {

/// Writes the lanes one by one, in an order in which none loses a source.
class LaneSequence {
public:
  explicit LaneSequence(MachineInstr &MI) : MI(MI) {}
  void emit();

private:
  Register result(unsigned Lane) const { return MI.getOperand(Lane).getReg(); }
  bool isRead(Register Reg, unsigned ExceptBy = MaxLanes) const;
  bool copiesSources() const;
  void emit(unsigned Lane, Register Result);
  void restoreResults();
  MCRegister takeTemporary(bool Half);

  struct Postponed {
    Register Result;
    MCRegister Temporary;
  };

  MachineInstr &MI;
  SmallVector<unsigned, MaxLanes> Waiting;
  SmallVector<Postponed, MaxLanes> Results;
};

} // namespace

/// Whether a lane that is still to come needs what \p Reg holds.
bool LaneSequence::isRead(Register Reg, unsigned ExceptBy) const {
  return any_of(Waiting, [&](unsigned Lane) {
    for (unsigned I = FirstSource + Lane; I < Count; I += MaxLanes)
      if (Lane != ExceptBy &&
          KGPURegisterInfo::areOverlappingRegs(
              MI.getOperand(I).getReg().asMCReg(), Reg.asMCReg()))
        return true;
    return false;
  });
}

void LaneSequence::emit(unsigned Lane, Register Result) {
  MachineInstrBuilder MIB = buildLane(MI).addDef(
      Result, getDeadRegState(MI.getOperand(Lane).isDead()));
  for (unsigned I = FirstSource + Lane; I < Count; I += MaxLanes)
    if (!KGPURegisterInfo::isNullOrDummyReg(MI.getOperand(I).getReg()))
      MIB.addReg(MI.getOperand(I).getReg(),
                 getUndefRegState(MI.getOperand(I).isUndef()));
  MIB.addImm(MI.getOperand(Word).getImm());
  if (KGPUTargetMachine::get(*MI.getMF()).CompileOpts.EnableUPPF)
    legalizeUniformOperands(*MIB);
}

/// Whether a lane copies a source before it reads it: no instruction takes two
/// from registers that all lanes of a wave share.
bool LaneSequence::copiesSources() const {
  if (!KGPUTargetMachine::get(*MI.getMF()).CompileOpts.EnableUPPF)
    return false;
  const auto IsShared = [&](unsigned Source) {
    const MCRegister Reg = MI.getOperand(Source).getReg();
    return KGPURegisterInfo::isNullOrDummyReg(Reg) ||
           KGPURegisterInfo::isUniformReg(Reg) ||
           KGPURegisterInfo::isConstReg(Reg);
  };
  return any_of(Waiting, [&](unsigned Lane) {
    return IsShared(FirstSource + Lane) &&
           IsShared(FirstSource + MaxLanes + Lane);
  });
}

/// The first one belongs to this pass, unless its copies go there; others are
/// those that nobody uses.
MCRegister LaneSequence::takeTemporary(bool Half) {
  const MCRegister Own = Half ? HW_TREG16 : HW_TREG32;
  if (!copiesSources() && none_of(Results, [Own](const Postponed &P) {
        return P.Temporary == Own;
      }))
    return Own;
  const MCRegister Free =
      KGPUTargetMachine::get(*MI.getMF())
          .getRegisterInfo()
          ->obtianFreeReg(*MI.getMF(),
                          Half ? &HalfRCRegClass : &FullRCRegClass);
  KCLC_ASSERT(Free && "More temp registers are needed");
  KGPURegisterInfo::reserveForFunction(*MI.getMF(), Free);
  return Free;
}

void LaneSequence::restoreResults() {
  erase_if(Results, [this](const Postponed &P) {
    if (isRead(P.Result))
      return false;
    const bool Half = KGPURegisterInfo::isHalfReg(P.Result);
    MOVCVTInstrBuilder::buildMove(
        *MI.getParent(), MI, P.Result,
        MachineOperand::CreateReg(P.Temporary, /*isDef=*/false),
        Half ? HIMOVrr : IMOVrr);
    return true;
  });
}

void LaneSequence::emit() {
  for (unsigned Lane = 0, E = MI.getOperand(Count).getImm(); Lane != E; ++Lane)
    Waiting.push_back(Lane);
  while (!Waiting.empty()) {
    auto Next = find_if(Waiting, [this](unsigned Lane) {
      return !isRead(result(Lane), /*ExceptBy=*/Lane);
    });
    Register Result;
    if (Next != Waiting.end()) {
      Result = result(*Next);
    } else {
      // All wait for each other.
      Next = Waiting.begin();
      const MCRegister Temporary =
          takeTemporary(KGPURegisterInfo::isHalfReg(result(*Next)));
      Results.push_back({result(*Next), Temporary});
      Result = Temporary;
    }
    emit(*Next, Result);
    Waiting.erase(Next);
    restoreResults();
  }
}

void KGPU::lowerVectorInstr(MachineInstr &MI) {
  if (MI.getOperand(Operation).getImm() == SCALErrr)
    lowerScale(MI);
  else
    LaneSequence(MI).emit();
  MI.eraseFromParent();
}
