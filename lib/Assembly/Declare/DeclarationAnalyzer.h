//===- DeclarationAnalyzer.h - What declarations share ----------*- C++ -*-===//
//
// Declarations describe a program to tools that store it. They leave no
// instruction: what they say goes into the records of the shader object.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_DECLARE_DECLARATIONANALYZER_H
#define KCLC_ASSEMBLY_DECLARE_DECLARATIONANALYZER_H

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

class DeclarationAnalyzer : protected InstructionAnalyzer {
public:
  DeclarationAnalyzer(AsmAnalyzer &A, const AsmInstruction &S,
                      ShaderInstruction &I)
      : InstructionAnalyzer(A, S, I), Records(A.Object.Records) {
    I.Operation = nullptr;
  }

protected:
  /// Without prefixes and modifiers.
  bool expectPlain();
  /// Without prefixes and modifiers, with \p Least to \p Most operands.
  bool expectOperands(unsigned Least, unsigned Most, const Message &M);
  bool expectNoFlagsAt(unsigned Number);
  /// One operand without flags.
  bool expectOneOperand();
  /// Records what the declaration says.
  bool declare(uint32_t Value, StringRef Label = "") {
    Records.Numbers[Op.Name] = {Value, Label};
    return true;
  }

  static bool isNumber(const Operand &O);
  /// The number of a decimal literal, which must not be a half one.
  static Optional<uint64_t> getDecimal(const Operand &O);
  static bool isDecimalNumber(const Operand &O);
  static const KeywordAttrs *getKeyword(const Operand &O, KeywordKind Kind);
  /// What records call a data type.
  static uint32_t getDataTypeCode(const KeywordAttrs &Type);

  /// The constant register that operand \p Number is; others are reported.
  template <class... Ts>
  bool getConstant(unsigned Number, RegisterOperand &R, const Message &M,
                   const Ts &...Arguments) {
    const Operand &O = S.Operands[Number];
    return getNamedRegister(O, R, M, Arguments...) &&
           (R.Type == RegisterType::Constant || fail(O.Span, M, Arguments...));
  }

  ShaderRecords &Records;
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_DECLARE_DECLARATIONANALYZER_H
