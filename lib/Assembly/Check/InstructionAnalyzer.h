//===- InstructionAnalyzer.h - Base class of instruction checks -*- C++ -*-===//
//
// Most derived classes check one kind of statement. The member functions for
// instructions write what they have checked into the instruction word. They
// return false after an error.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_CHECK_INSTRUCTIONANALYZER_H
#define KCLC_ASSEMBLY_CHECK_INSTRUCTIONANALYZER_H

#include "Assembly/Check/AsmAnalyzer.h"
#include "Assembly/Check/OperandKinds.h"

namespace llvm {
namespace KGPU {
namespace Asm {

class InstructionAnalyzer {
public:
  InstructionAnalyzer(AsmAnalyzer &A, const AsmInstruction &S,
                      ShaderInstruction &I)
      : A(A), S(S), Op(*I.Operation), Word(I.Word), I(I) {}

protected:
  //===--------------------------------------------------------------------===//
  // Diagnostics
  //===--------------------------------------------------------------------===//

  /// Reports an error. Returns false.
  template <class... Ts>
  bool fail(TextSpan Span, const Message &M, const Ts &...Arguments) {
    return report({}, Span, M, {toText(Arguments)...}, /*CanWarn=*/false);
  }
  /// Reports an error, with a note about the generations that \p Support lists.
  template <class... Ts>
  bool fail(ArchitectureSupport Support, TextSpan Span, const Message &M,
            const Ts &...Arguments) {
    return report(Support, Span, M, {toText(Arguments)...}, /*CanWarn=*/false);
  }
  /// Reports an error, or a warning if the options say so. Returns whether it
  /// was a warning, so that the check can continue.
  template <class... Ts>
  bool check(TextSpan Span, const Message &M, const Ts &...Arguments) {
    return report({}, Span, M, {toText(Arguments)...}, /*CanWarn=*/true);
  }
  template <class... Ts>
  bool check(ArchitectureSupport Support, TextSpan Span, const Message &M,
             const Ts &...Arguments) {
    return report(Support, Span, M, {toText(Arguments)...}, /*CanWarn=*/true);
  }

  bool accepts(Attr Name) const {
    return Op.getSupport(Name).contains(A.Generation);
  }

  /// Names of the flags seen so far.
  using FlagNames = SmallVector<StringRef, 4>;
  /// Adds \p Name to \p Seen, or reports a repeated flag.
  bool expectOnce(FlagNames &Seen, TextSpan Span, const Message &M,
                  StringRef Name);
  /// Reports the first flag of an operand that accepts none.
  template <class... Ts>
  bool expectNoFlags(const Operand &O, const Message &M,
                     const Ts &...Arguments) {
    return O.Modifiers.empty() ||
           fail(O.Modifiers.front().Span, M, Arguments...);
  }
  bool expectNoSourceFlags(const Operand &O, unsigned Number);
  /// Reports a number that doesn't fit into its field.
  bool expectInRange(int64_t Number, int64_t First, int64_t Last, TextSpan Span,
                     StringRef Name) {
    return (First <= Number && Number <= Last) ||
           fail(Span, Messages::NumberOutOfRange, Name, First, Last);
  }

  //===--------------------------------------------------------------------===//
  // Prefixes and modifiers
  //===--------------------------------------------------------------------===//

  /// Handles (sy) and (jp), which all instructions accept.
  bool analyzeCommonPrefix(const Token<PrefixName> &Prefix);
  bool analyzeCommonPrefixes();
  /// Handles (ss) and (ul). Not all instructions report repeated ones
  /// (\p Once).
  bool analyzeWaits(const Token<PrefixName> &Prefix, bool Once);

  /// Reports (rpt), the deprecated spelling of (rpt1).
  bool expectRepeatCount(const Token<PrefixName> &Prefix);

  /// The meaning of a modifier for one kind of instruction.
  struct ModifierUse {
    const ModifierAttrs *Row = nullptr;
    unsigned Value = 0;
    explicit operator bool() const { return Row; }
  };
  static ModifierUse findUse(ModifierKind Kind, const Modifier &M);
  bool acceptModifier(ModifierUse Use, const Modifier &M);
  bool expectOneModifier(ModifierUse Use, const Modifier &M);
  void recordModifier(ModifierUse Use, const Modifier &M) {
    Given[unsigned(Use.Row->Slot)] = {&M, Use.Value};
  }
  /// Records the modifier and encodes its value.
  void encodeModifier(ModifierUse Use, const Modifier &M);

  struct GivenModifier {
    const Modifier *M = nullptr;
    unsigned Value = 0;
    explicit operator bool() const { return M; }
  };
  const GivenModifier &given(Slot ModSlot) const {
    return Given[unsigned(ModSlot)];
  }

  //===--------------------------------------------------------------------===//
  // Registers
  //===--------------------------------------------------------------------===//

  bool validateRegister(const AsmRegister &R, TextSpan Span);
  bool getRegister(const AsmRegister &R, TextSpan Span,
                   RegisterOperand &Result);
  /// Gets the register that operand \p O names. Reports \p M if it is anything
  /// else.
  template <class... Ts>
  bool getNamedRegister(const Operand &O, RegisterOperand &R, const Message &M,
                        const Ts &...Arguments) {
    const auto *Named = O.as<AsmRegister>();
    return Named ? getRegister(*Named, O.Span, R)
                 : fail(O.Span, M, Arguments...);
  }
  bool getRelativeRegister(const AsmRelativeRegister &R, TextSpan Span,
                           RegisterOperand &Result);
  /// Updates the number of registers that the program needs. \p Extra: further
  /// consecutive registers, for the reason \p Name. Reports a register beyond
  /// the limit.
  bool countRegisterUse(const RegisterOperand &R, Precision Width,
                        TextSpan Span, unsigned Extra = 0, StringRef Name = "");

  AsmAnalyzer &A;
  const AsmInstruction &S;
  const OpcodeAttrs &Op;
  uint64_t &Word;
  ShaderInstruction &I;

private:
  bool report(ArchitectureSupport Support, TextSpan Span, const Message &M,
              ArrayRef<std::string> Arguments, bool CanWarn);

  FlagNames SeenPrefixes;
  GivenModifier Given[unsigned(Slot::NumSlots)];
};

Precision getPrecision(AsmRegisterType Type);
Optional<MemoryType> getMemoryType(AsmRegisterType Type);
StringRef getName(Precision Width);
StringRef getName(MemoryType Type);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_INSTRUCTIONANALYZER_H
