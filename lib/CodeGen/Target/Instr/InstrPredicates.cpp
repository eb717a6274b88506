//===- InstrPredicates.cpp - Predicates and dumps of instructions ---------===//

#include "CodeGen/Target/Instr/InstrPredicates.h"
#include "Chip/ProgramKind.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/Instr/OperandQueries.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;
using Operands = KGPUOperandQueries;
using RegInfo = KGPURegisterInfo;

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

bool InstrInfo::isImmediateMove(const MachineInstr &MI) {
  // The class is tested first, so operand 1 is only read from a move. A floating-point immediate
  // isn't an isImm() operand and gives false.
  return InstrKind(MI).getClass() == KIC_MOV && MI.getOperand(1).isImm();
}

bool InstrInfo::isPredDef(const MachineInstr &MI) {
  return any_of(MI.defs(), [&](const MachineOperand &MO) {
    // A definition without a register (number 0) is skipped before the class query. Only explicit
    // definitions are searched, not implicit ones.
    return MO.isReg() && MO.getReg() &&
           Operands::isPredicateReg(MI, MO.getReg());
  });
}

bool InstrInfo::readsConstantInDstPrecision(const MachineInstr &MI,
                                            const ProgramKind &Program) {
  using Move = MOVCVTInstrInfo;
  // The sum doesn't depend on the order of the two types, so one comparison accepts both f16 to
  // f32 and f32 to f16.
  if (Program.isKernel() || !Move::isCVTInstr(MI) || Move::isF2hpdInstr(MI) ||
      Move::getSrcDataType(MI) + Move::getDstDataType(MI) !=
          KGPU_DT_F16 + KGPU_DT_F32)
    return false;
  // isReg() has to come before getReg(0), which asserts that the set has an element. Sources
  // relative to A0 are rejected too.
  const MachOpdSet Src = Base::getISASrcOpd(MI, 0);
  return Src.isReg() && !Src.isRegRelAddr() &&
         RegInfo::isConstReg(Src.getReg(0));
}

//===----------------------------------------------------------------------===//
// Printing
//===----------------------------------------------------------------------===//

void KGPU::printModifier(raw_ostream &OS, const MachineInstr &MI) {
  InstrKind K(MI);
  if (K.isGeneric() && !MI.isInlineAsm())
    return;
  uint64_t Word = Base::getModifierVal(MI);
  uint64_t Repeat = Mod::Rpt.get(Word);
  if (Repeat) {
    OS << " rpt=" << Repeat;
    // Appends one flag per entry of SrcRpt: a count of 2 whose first source advances starts as "
    // rpt=2:1".
    for (BitField Advances : Mod::SrcRpt)
      OS << ':' << Advances.get(Word);
  }
  if (uint64_t Range = Mod::RelAddrRange.get(Word))
    OS << " rel-addr-range=" << Range;
  // The field is only shown without a repeat count, and only for these two classes.
  if (!Repeat && Mod::Nop.get(Word) &&
      (K.getClass() == KIC_ALU2 || K.getClass() == KIC_ALU3))
    OS << " (nop" << Mod::Nop.get(Word) << ')';
  if (Mod::Sync.get(Word))
    OS << " (sy)";
  if (Mod::SyncShort.get(Word))
    OS << " (ss)";
  if (Mod::JoinPoint.get(Word))
    OS << " (jp)";
}
