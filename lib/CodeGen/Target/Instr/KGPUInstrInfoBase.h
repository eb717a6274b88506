//===- KGPUInstrInfoBase.h - Map machine to hardware operands ---*- C++ -*-===//
//
// Finds the operands of the hardware's instruction in a machine instruction. A
// hardware operand ("ISA operand") consists of one or several consecutive
// machine operands, such as the registers of a vector, or the base and the
// offset of an address. Destinations precede sources. The remaining machine
// operands are mostly attributes of the instruction, and the last explicit one
// usually is its modifier word.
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
  ISA_REG_OR_IMM = 5 ///< Depends on the instruction, not on its opcode.
};

/// The range of machine operands that an ISA operand consists of.
struct ISAOperandLoc {
  int16_t First = -1;
  int16_t End = -1;
  ISAOperandType Type = ISA_ABSENT;
  /// The repeat count, and whether each repetition reads the next register.
  uint8_t Repeat = 0;
  bool RepeatIncrements = false;

  bool isPresent() const { return Type != ISA_ABSENT; }
  unsigned size() const { return End - First; }
};

/// The range of an ISA operand as stored in the generated layouts.
class ISAOperandSlot {
public:
  unsigned first() const { return Word & 0xFFF; }
  /// Number of machine operands; 0 if the opcode has no such operand.
  unsigned size() const { return Word >> 12 & 0xFFF; }
  ISAOperandType type() const { return ISAOperandType(Word >> 24); }

private:
  uint32_t Word;
};

class KGPUInstrInfoBase {
public:
  static unsigned getISAOpcode(InstrKind K) { return K.getISAOpcode(); }
  /// Like InstrKind::getClass, but KIC_INTERNAL for generic instructions other
  /// than BUNDLE.
  static KGPUInstrClass getInstrClass(InstrKind K) {
    return K.isGeneric() && !K.is(TargetOpcode::BUNDLE) ? KIC_INTERNAL
                                                        : K.getClass();
  }

  /// Returns the operation that VECTORr repeats. For all other instructions
  /// this is \p MI itself.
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
  /// For an opcode the type may be ISA_REG_OR_IMM, for an instruction it isn't.
  static ISAOperandLoc getISASrcOpdLoc(InstrKind K, unsigned N);
  static ISAOperandLoc getISASrcOpdLoc(const MachineInstr &MI, unsigned N);
  /// Returns the index of the ISA operand that contains machine operand
  /// \p OpNo, counting destinations first. For attributes and the modifier word
  /// this is the number of ISA operands. \p IsFirst returns whether \p OpNo is
  /// the first machine operand of the ISA operand.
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

  /// Returns the modifier word, or 0 if there is none.
  static uint64_t getModifierVal(const MachineInstr &MI) {
    const MachineOperand *MO = getModifierOpd(MI);
    return MO ? MO->getImm() : 0;
  }
  /// Returns the repeat count: the number of executions after the first one.
  /// Each of them writes the next register.
  static unsigned getDestRptVal(const MachineInstr &MI);
  /// Whether each repetition reads the next register of source \p N.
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
