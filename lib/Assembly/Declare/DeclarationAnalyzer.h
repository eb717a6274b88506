//===- DeclarationAnalyzer.h - Base class of declaration checks -*- C++ -*-===//
//
// Declarations describe the program. Most add entries to the records of the
// shader object, and none adds an instruction.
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
  /// Reports prefixes and modifiers.
  bool expectPlain();
  /// Reports prefixes, modifiers, and a number of operands other than \p Min to
  /// \p Max.
  bool expectOperands(unsigned Min, unsigned Max, const Message &M);
  bool expectNoFlagsAt(unsigned Number);
  /// Reports anything but a single operand without flags.
  bool expectOneOperand();
  /// Records \p Value under the name of the declaration.
  bool declare(uint32_t Value, StringRef Label = "") {
    Records.Numbers[Op.Name] = {Value, Label};
    return true;
  }

  static bool isNumber(const Operand &O);
  /// Returns the value of a decimal literal that isn't marked as half
  /// precision.
  static Optional<uint64_t> getDecimal(const Operand &O);
  static bool isDecimalNumber(const Operand &O);
  static const KeywordAttrs *getKeyword(const Operand &O, KeywordKind Kind);
  /// Returns the encoding of a data type in records.
  static uint32_t getDataTypeCode(const KeywordAttrs &Type);

  /// Gets the constant register that operand \p Number names. Reports \p M if
  /// it is anything else.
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
