//===- ALUAnalyzer.h - Base class of ALU and EFU checks ---------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_CHECK_ARITHMETIC_ALUANALYZER_H
#define KCLC_ASSEMBLY_CHECK_ARITHMETIC_ALUANALYZER_H

#include "Assembly/Check/InstructionAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

class ALUAnalyzer : protected InstructionAnalyzer {
protected:
  using InstructionAnalyzer::InstructionAnalyzer;

  /// Whether \p Name is (rpt1) to (rpt3), or (rpt), which means (rpt1).
  static bool isRepeat(PrefixName Name);
  bool analyzeRepeat(const Token<PrefixName> &Prefix);
  static unsigned getNumNops(PrefixName Name);
  /// Encodes (nop1) to (nop3) in the repeat bits of the sources. Reports an
  /// error if the instruction is repeated, too.
  bool analyzeNops(ArrayRef<BitField> SrcRpt, unsigned Count, TextSpan Span);

  /// Gets a destination register. Reports \p Relative if it is a relative one,
  /// and \p Other for anything else.
  bool analyzeDestination(const Operand &O, const Message &Relative,
                          const Message &Other, RegisterOperand &Dst);

  /// Handles flags that all sources accept.
  bool analyzeSourceRepeat(const OperandModifierToken &Flag, FlagNames &Seen,
                           const Message &Repeated, ALUSource &Source);
  bool analyzeLastUse(const OperandModifierToken &Flag, const Operand &O,
                      FlagNames &Seen, const Message &Repeated,
                      ALUSource &Source);
  /// Checks the operand itself, without its flags. \p NumBits: the width of
  /// immediates.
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
