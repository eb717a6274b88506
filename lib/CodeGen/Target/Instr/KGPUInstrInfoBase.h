//===- KGPUInstrInfoBase.h - The hardware's operands ------------*- C++ -*-===//
//
// A hardware operand ("ISA operand") is a run of consecutive machine operands:
// a vector has one for each register, an address its base, index and offset.
// Destinations come first, then sources. Machine operands behind the last run
// are attributes of the instruction, the very last one is its modifier word.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_KGPUINSTRINFOBASE_H
#define KCLC_CODEGEN_TARGET_INSTR_KGPUINSTRINFOBASE_H

#include "CodeGen/Target/Instr/InstrKind.h"
#include "CodeGen/Target/Instr/MachOpdSet.h"
#include "CodeGen/Target/ModifierWord.h"

namespace llvm {

enum ISAOperandType : uint8_t {
  ISA_ABSENT,
  ISA_IMMEDIATE,
  ISA_REGISTER,
  ISA_MEMORY,
  ISA_REG_OR_IMM = 5 ///< Only an instruction can tell which.
};

/// Where an ISA operand stands in the list of machine operands.
struct ISAOperandLoc {
  int16_t First = -1;
  int16_t End = -1;
  ISAOperandType Type = ISA_ABSENT;
  /// How often the operand is read or written again, and whether it is the next
  /// register each time.
  uint8_t Repeat = 0;
  bool RepeatIncrements = false;

  bool isPresent() const { return Type != ISA_ABSENT; }
  unsigned size() const { return End - First; }
};

/// One entry of an instruction's layout.
class ISAOperandSlot {
public:
  unsigned first() const { return Word & 0xFFF; }
  /// Number of machine operands; 0 when the form lacks the operand.
  unsigned size() const { return Word >> 12 & 0xFFF; }
  ISAOperandType type() const { return ISAOperandType(Word >> 24); }

private:
  uint32_t Word;
};

class KGPUInstrInfoBase {
public:
  static unsigned getISAOpcode(InstrKind K) { return K.getISAOpcode(); }
  /// As InstrKind::getClass, but generic instructions are internal.
  static KGPUInstrClass getInstrClass(InstrKind K) {
    return K.isGeneric() && !K.is(TargetOpcode::BUNDLE) ? KIC_INTERNAL
                                                        : K.getClass();
  }

  /// The operation that a vector instruction repeats; others are their own.
  static InstrKind getOperation(const MachineInstr &MI) {
    unsigned OpcodeNo = MI.getNumExplicitOperands() - 3;
    return MI.getOpcode() == KGPU::VECTORr
               ? InstrKind(unsigned(MI.getOperand(OpcodeNo).getImm()))
               : InstrKind(MI);
  }

  static unsigned getNumISADstOpds(InstrKind K) { return getLayout(K)[0]; }
  static unsigned getNumISASrcOpds(InstrKind K) { return getLayout(K)[1]; }
  static ArrayRef<ISAOperandSlot> getISAOpdSizeList(InstrKind K);

  static ISAOperandLoc getISADstOpdLoc(InstrKind K, unsigned N);
  /// From an opcode, the type may remain ISA_REG_OR_IMM.
  static ISAOperandLoc getISASrcOpdLoc(InstrKind K, unsigned N);
  static ISAOperandLoc getISASrcOpdLoc(const MachineInstr &MI, unsigned N);
  /// The number of the ISA operand that machine operand \p OpNo belongs to,
  /// destinations first; past the last one for attributes and the modifier
  /// word.
  static unsigned getISAOpdForLoc(InstrKind K, unsigned OpNo,
                                  bool *IsFirst = nullptr);

  static MachOpdSet getISADstOpd(const MachineInstr &MI, unsigned N);
  static MachOpdSet getISASrcOpd(const MachineInstr &MI, unsigned N);
  static MachOpdSet getISADstOpd(const MachineInstr &MI, ISAOperandLoc Loc);
  static MachOpdSet getISASrcOpd(const MachineInstr &MI, ISAOperandLoc Loc);
  static void parseISARegisterOperand(MachOpdSet &Set, const MachineInstr &MI,
                                      ISAOperandLoc Loc);
  static void parseISAImmediateOperand(MachOpdSet &Set, const MachineInstr &MI,
                                       ISAOperandLoc Loc);
  static void parseISAMemoryOperand(MachOpdSet &Set, const MachineInstr &MI,
                                    ISAOperandLoc Loc);

  /// The modifier word; 0 for an instruction without one.
  static uint64_t getModifierVal(const MachineInstr &MI) {
    const MachineOperand *MO = getModifierOpd(MI);
    return MO ? MO->getImm() : 0;
  }
  /// Repetitions after the first execution; each writes the next register.
  static unsigned getDestRptVal(const MachineInstr &MI);
  /// Whether source \p N is the next register in each repetition.
  static bool getSrcRptVal(const MachineInstr &MI, unsigned N) {
    return N < 3 && Mod::SrcRpt[N].get(getModifierVal(MI));
  }

protected:
  static const MachineOperand *getModifierOpd(const MachineInstr &MI) {
    // The last operand of inline assembly may be any immediate.
    unsigned N = MI.isInlineAsm() ? 0 : MI.getNumExplicitOperands();
    return N && MI.getOperand(N - 1).isImm() ? &MI.getOperand(N - 1) : nullptr;
  }

private:
  static const uint32_t *getLayout(InstrKind K);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_KGPUINSTRINFOBASE_H
