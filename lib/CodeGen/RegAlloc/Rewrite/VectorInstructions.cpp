//===- VectorInstructions.cpp - Expand component-wise instructions --------===//

#include "CodeGen/RegAlloc/Rewrite/VectorInstructions.h"
#include "CodeGen/RegAlloc/Rewrite/PseudoInstructions.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

// The operands are four results, three times four sources, the number of
// elements, the opcode, 0, and the modifier word.
static constexpr unsigned MaxElements = 4, FirstSource = MaxElements,
                          Count = 4 * MaxElements, Operation = Count + 1,
                          Word = Count + 3;

static MachineInstrBuilder buildElement(MachineInstr &MI) {
  return BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
                 MI.getMF()->getSubtarget().getInstrInfo()->get(
                     MI.getOperand(Operation).getImm()));
}

/// A single instruction with a repeat count defines all results. Each of them
/// depends on all sources.
static void lowerScale(MachineInstr &MI) {
  const Register Dst = MI.getOperand(0).getReg();
  buildElement(MI)
      .addDef(Dst)
      .addReg(MI.getOperand(4).getReg())
      .addReg(MI.getOperand(8).getReg())
      .addReg(MI.getOperand(12).getReg())
      .addImm(Mod::Default | Mod::Rpt.of(2))
      .addReg(Dst + 1, RegState::ImplicitDefine)
      .addReg(Dst + 2, RegState::ImplicitDefine);
}

namespace {

/// Emits an instruction for each element, in an order that overwrites no source
/// that another element still needs.
class ElementSequence {
public:
  explicit ElementSequence(MachineInstr &MI) : MI(MI) {}
  void emit();

private:
  Register result(unsigned Element) const {
    return MI.getOperand(Element).getReg();
  }
  bool isRead(Register Reg, unsigned ExceptBy = MaxElements) const;
  bool copiesSources() const;
  void emit(unsigned Element, Register Result);
  void restoreResults();
  MCRegister getTemporary(bool Half);

  struct Postponed {
    Register Result;
    MCRegister Temporary;
  };

  MachineInstr &MI;
  SmallVector<unsigned, MaxElements> Remaining;
  SmallVector<Postponed, MaxElements> Results;
};

} // namespace

/// Whether an element that hasn't been emitted uses \p Reg.
bool ElementSequence::isRead(Register Reg, unsigned ExceptBy) const {
  return any_of(Remaining, [&](unsigned Element) {
    for (unsigned I = FirstSource + Element; I < Count; I += MaxElements)
      if (Element != ExceptBy &&
          KGPURegisterInfo::areOverlappingRegs(
              MI.getOperand(I).getReg().asMCReg(), Reg.asMCReg()))
        return true;
    return false;
  });
}

void ElementSequence::emit(unsigned Element, Register Result) {
  MachineInstrBuilder MIB = buildElement(MI).addDef(
      Result, getDeadRegState(MI.getOperand(Element).isDead()));
  for (unsigned I = FirstSource + Element; I < Count; I += MaxElements)
    if (!KGPURegisterInfo::isNullOrDummyReg(MI.getOperand(I).getReg()))
      MIB.addReg(MI.getOperand(I).getReg(),
                 getUndefRegState(MI.getOperand(I).isUndef()));
  MIB.addImm(MI.getOperand(Word).getImm());
  if (KGPUTargetMachine::get(*MI.getMF()).CompileOpts.EnableUPPF)
    legalizeUniformOperands(*MIB);
}

/// Whether legalizeUniformOperands uses the temporary register for an element,
/// as two of its sources are uniform or constant.
bool ElementSequence::copiesSources() const {
  if (!KGPUTargetMachine::get(*MI.getMF()).CompileOpts.EnableUPPF)
    return false;
  const auto IsUniform = [&](unsigned Source) {
    const MCRegister Reg = MI.getOperand(Source).getReg();
    return KGPURegisterInfo::isNullOrDummyReg(Reg) ||
           KGPURegisterInfo::isUniformReg(Reg) ||
           KGPURegisterInfo::isConstReg(Reg);
  };
  return any_of(Remaining, [&](unsigned Element) {
    return IsUniform(FirstSource + Element) &&
           IsUniform(FirstSource + MaxElements + Element);
  });
}

/// Returns the temporary register of this pass, or an unused one if that is in
/// use.
MCRegister ElementSequence::getTemporary(bool Half) {
  const MCRegister Reserved = Half ? HW_TREG16 : HW_TREG32;
  if (!copiesSources() && none_of(Results, [Reserved](const Postponed &P) {
        return P.Temporary == Reserved;
      }))
    return Reserved;
  const MCRegister Free =
      KGPUTargetMachine::get(*MI.getMF())
          .getRegisterInfo()
          ->obtianFreeReg(*MI.getMF(),
                          Half ? &HalfRCRegClass : &FullRCRegClass);
  KCLC_ASSERT(Free && "More temp registers are needed");
  KGPURegisterInfo::reserveForFunction(*MI.getMF(), Free);
  return Free;
}

void ElementSequence::restoreResults() {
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

void ElementSequence::emit() {
  for (unsigned Element = 0, E = MI.getOperand(Count).getImm(); Element != E;
       ++Element)
    Remaining.push_back(Element);
  while (!Remaining.empty()) {
    auto Next = find_if(Remaining, [this](unsigned Element) {
      return !isRead(result(Element), /*ExceptBy=*/Element);
    });
    Register Result;
    if (Next != Remaining.end()) {
      Result = result(*Next);
    } else {
      // A cycle: each element overwrites a source of another one.
      Next = Remaining.begin();
      const MCRegister Temporary =
          getTemporary(KGPURegisterInfo::isHalfReg(result(*Next)));
      Results.push_back({result(*Next), Temporary});
      Result = Temporary;
    }
    emit(*Next, Result);
    Remaining.erase(Next);
    restoreResults();
  }
}

void KGPU::lowerVectorInstr(MachineInstr &MI) {
  if (MI.getOperand(Operation).getImm() == SCALErrr)
    lowerScale(MI);
  else
    ElementSequence(MI).emit();
  MI.eraseFromParent();
}
