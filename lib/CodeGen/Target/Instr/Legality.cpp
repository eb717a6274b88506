//===- Legality.cpp - Verify the operands of instructions -----------------===//
//
// Implements KGPUInstrInfo::verifyInstruction(): restrictions on constant
// registers, immediates, modifiers, repeat counts and vectors. An instruction
// that violates a restriction can be encoded to a word that computes something
// else, its encoder can end the request, or passes can miss registers that it
// accesses. Operand types and register classes are in the instruction's
// description, which LLVM's verifier checks by itself.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/LDSTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

static bool isArithmetic(InstrKind K) {
  return KGPUInstrInfo::isALU(K) || KGPUInstrInfo::isEFU(K);
}

static bool isAllocated(const MachineInstr &MI) {
  return MI.getMF()->getProperties().hasProperty(
      MachineFunctionProperties::Property::NoVRegs);
}

//===----------------------------------------------------------------------===//
// Single operands
//===----------------------------------------------------------------------===//

/// Whether \p IsWrong returns true for any source. It is called with the index
/// and the machine operand of each source that consists of only one.
template <typename Callback>
static bool anySource(const MachineInstr &MI, Callback IsWrong) {
  for (unsigned N = 0, E = KGPUInstrInfo::getNumISASrcOpds(MI); N != E; ++N) {
    const ISAOperandLoc Loc = KGPUInstrInfo::getISASrcOpdLoc(MI.getOpcode(), N);
    if (Loc.isPresent() && Loc.size() == 1 &&
        IsWrong(N, MI.getOperand(Loc.First)))
      return true;
  }
  return false;
}

/// Whether \p MI reads a constant register where the encoding doesn't permit
/// it. Only checked after register allocation: before, a copy may still be
/// inserted.
static bool hasMisplacedConstant(const MachineInstr &MI) {
  return isArithmetic(MI) && isAllocated(MI) &&
         anySource(MI, [&](unsigned, const MachineOperand &MO) {
           return KGPUInstrInfo::isConstRegOpd(MI, MO) &&
                  !KGPUInstrInfo::isOpdConstAllowed(MI, MI.getOperandNo(&MO));
         });
}

/// Whether \p MI has an immediate that can't be encoded. Offsets from a frame
/// index may be larger: eliminateFrameIndex() handles them.
static bool hasLargeImmediate(const MachineInstr &MI) {
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  if ((Class != KIC_ALU2 && Class != KIC_ALU3) ||
      any_of(MI.operands(), [](const MachineOperand &MO) { return MO.isFI(); }))
    return false;
  return anySource(MI, [&](unsigned, const MachineOperand &MO) {
    return (MO.isImm() && !KGPU::isLegalImmediate(MI, MO.getImm())) ||
           (MO.isFPImm() &&
            !KGPU::getNamedConstant(MO.getFPImm()->getValueAPF()));
  });
}

static bool hasWrongModifier(const MachineInstr &MI) {
  return isArithmetic(MI) &&
         anySource(MI, [&](unsigned N, const MachineOperand &) {
           const SrcModifierRule Rule =
               KGPUInstrInfo::getSrcModifierRule(MI, N);
           return Rule.Means != SrcModifierRule::Nothing &&
                  KGPUInstrInfo::getSrcModVal(MI, N) & ~Rule.Allowed;
         });
}

//===----------------------------------------------------------------------===//
// Consecutive registers
//===----------------------------------------------------------------------===//

/// Whether \p MI has a repeat count, but lacks some operands. The explicit ones
/// are the registers of its first execution. It needs the others as implicit
/// operands, so that passes see that it accesses them.
static bool lacksImplicitOperands(const MachineInstr &MI) {
  const uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = Mod::Rpt.get(Word);
  if (!isArithmetic(MI) || !Repeat || !isAllocated(MI) ||
      MI.getNumExplicitDefs() != 1)
    return false;
  const auto Accesses = [&](const MachineOperand &First, bool IsDef) {
    return !First.isReg() ||
           KGPURegisterInfo::isNullOrDummyReg(First.getReg()) ||
           any_of(MI.implicit_operands(), [&](const MachineOperand &MO) {
             return MO.isReg() && MO.isDef() == IsDef &&
                    MO.getReg() == First.getReg() + Repeat;
           });
  };
  return !Accesses(MI.getOperand(0), /*IsDef=*/true) ||
         anySource(MI, [&](unsigned N, const MachineOperand &MO) {
           return KGPUInstrInfo::getSrcRptVal(MI, N) &&
                  !Accesses(MO, /*IsDef=*/false);
         });
}

static bool isScattered(const MachineInstr &MI, const MachOpdSet &Data) {
  if (!Data.isReg())
    return false;
  const unsigned Length =
      std::min(LDSTInstrInfo::getDataLength(MI), Data.getNumElems());
  for (unsigned I = 1; I < Length; ++I)
    if (Data.getReg(I) != Data.getReg(0) + I)
      return true;
  return false;
}

/// Whether \p MI is a load or store whose data isn't in consecutive registers.
/// Its instruction word only contains the first one.
static bool hasScatteredData(const MachineInstr &MI) {
  if (!KGPUInstrInfo::isLDSTWithSizeInst(MI) || !isAllocated(MI))
    return false;
  for (unsigned N = 0; N != KGPUInstrInfo::getNumISADstOpds(MI); ++N)
    if (isScattered(MI, KGPUInstrInfo::getISADstOpd(MI, N)))
      return true;
  for (unsigned N = 0; N != KGPUInstrInfo::getNumISASrcOpds(MI); ++N)
    if (isScattered(MI, KGPUInstrInfo::getISASrcOpd(MI, N)))
      return true;
  return false;
}

//===----------------------------------------------------------------------===//
// Verifier
//===----------------------------------------------------------------------===//

static constexpr struct {
  bool (*IsBroken)(const MachineInstr &MI);
  StringLiteral Text;
} Rules[] = {
    {hasMisplacedConstant, "a constant register where only others may stand"},
    {hasLargeImmediate, "an immediate that a source has no room for"},
    {hasWrongModifier, "a modifier that the source has not"},
    {lacksImplicitOperands,
     "a repetition without operands for all of its registers"},
    {hasScatteredData, "data in registers that don't follow each other"},
};

bool KGPUInstrInfo::verifyInstruction(const MachineInstr &MI,
                                      StringRef &ErrInfo) const {
  if (InstrKind(MI).isGeneric())
    return true;
  for (const auto &Rule : Rules)
    if (Rule.IsBroken(MI)) {
      ErrInfo = Rule.Text;
      return false;
    }
  return true;
}
