//===- ALUAnalyzer.h - What ALU and EFU instructions share ------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_CHECK_ARITHMETIC_ALUANALYZER_H
#define KCLC_ASSEMBLY_CHECK_ARITHMETIC_ALUANALYZER_H

#include "Assembly/Check/InstructionAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

class ALUAnalyzer : protected InstructionAnalyzer {
protected:
  using InstructionAnalyzer::InstructionAnalyzer;

  /// (rpt1) to (rpt3), and (rpt), which means (rpt1).
  static bool isRepeat(PrefixName Name);
  bool analyzeRepeat(const Token<PrefixName> &Prefix);
  static unsigned getNumNops(PrefixName Name);
  /// Idle cycles, which take the place of the sources' repeats.
  bool analyzeNops(ArrayRef<BitField> SrcRpt, unsigned Count, TextSpan Span);

  /// A destination that is a register by name or by keyword. \p Relative and
  /// \p Other say what is wrong with others.
  bool analyzeDestination(const Operand &O, const Message &Relative,
                          const Message &Other, RegisterOperand &Dst);

  /// Flags that all sources can have; false in \p Known for others.
  bool analyzeSourceRepeat(const OperandModifierToken &Flag, FlagNames &Seen,
                           const Message &Repeated, ALUSource &Source);
  bool analyzeLastUse(const OperandModifierToken &Flag, const Operand &O,
                      FlagNames &Seen, const Message &Repeated,
                      ALUSource &Source);
  /// The operand behind the flags. Immediates have \p NumBits.
  bool analyzeSource(const Operand &O, unsigned Number, unsigned NumBits,
                     ALUSource &Source);

  bool countUse(const ALUSource &Source);
  bool countDestination(const RegisterOperand &Dst);

  unsigned Repeat = 0, NumNops = 0;
  TextSpan DstSpan;

private:
  bool analyzeSourceRegister(const Operand &O, ALUSource &Source);
  bool analyzeImmediate(const Operand &O, const Literal &L, unsigned NumBits,
                        ALUSource &Source);
  bool analyzeInteger(const Operand &O, const Literal &L, unsigned NumBits,
                      ALUSource &Source);

  FlagNames SeenRepeats;
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_ARITHMETIC_ALUANALYZER_H
