//===- InstructionAnalyzer.h - Checking a statement -------------*- C++ -*-===//
//
// The base of the classes that check one kind of instruction each. Their steps
// write what they find into the instruction's word and return whether the
// statement is right so far.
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
  // Mistakes
  //===--------------------------------------------------------------------===//

  /// Reports an error.
  template <class... Ts>
  bool fail(TextSpan Span, const Message &M, const Ts &...Arguments) {
    return report({}, Span, M, {toText(Arguments)...}, /*CanWarn=*/false);
  }
  /// Reports an error and says which generations do better.
  template <class... Ts>
  bool fail(ArchitectureSupport Support, TextSpan Span, const Message &M,
            const Ts &...Arguments) {
    return report(Support, Span, M, {toText(Arguments)...}, /*CanWarn=*/false);
  }
  /// Reports an error or a warning, as the options say. Returns whether the
  /// statement may go on.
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

  /// Flags that were given already, by name.
  using FlagNames = SmallVector<StringRef, 4>;
  /// Reports a flag that is among \p Seen, and adds it.
  bool once(FlagNames &Seen, TextSpan Span, const Message &M, StringRef Name);
  /// Reports the first flag of an operand that takes none.
  template <class... Ts>
  bool expectNoFlags(const Operand &O, const Message &M,
                     const Ts &...Arguments) {
    return O.Modifiers.empty() ||
           fail(O.Modifiers.front().Span, M, Arguments...);
  }
  bool expectNoSourceFlags(const Operand &O, unsigned Number);
  /// Reports a number that the word has no room for.
  bool expectInRange(int64_t Number, int64_t First, int64_t Last, TextSpan Span,
                     StringRef Name) {
    return (First <= Number && Number <= Last) ||
           fail(Span, Messages::NumberOutOfRange, Name, First, Last);
  }

  //===--------------------------------------------------------------------===//
  // Prefixes and modifiers
  //===--------------------------------------------------------------------===//

  /// (sy) and (jp), which all instructions have.
  bool analyzeCommonPrefix(const Token<PrefixName> &Prefix);
  bool analyzeCommonPrefixes();
  /// (ss) and (ul), of which not all classes report a second one.
  bool analyzeWaits(const Token<PrefixName> &Prefix, bool Once);

  /// Reports (rpt), the old way to write (rpt1).
  bool expectRepeatCount(const Token<PrefixName> &Prefix);

  /// What a modifier says to this kind of instruction.
  struct ModifierUse {
    const ModifierAttrs *Row = nullptr;
    unsigned Value = 0;
    explicit operator bool() const { return Row; }
  };
  static ModifierUse findUse(ModifierKind Kind, const Modifier &M);
  bool acceptModifier(ModifierUse Use, const Modifier &M);
  bool expectOneModifier(ModifierUse Use, const Modifier &M);
  void rememberModifier(ModifierUse Use, const Modifier &M) {
    Given[unsigned(Use.Row->Slot)] = {&M, Use.Value};
  }
  /// Remembers the modifier and writes its value.
  void placeModifier(ModifierUse Use, const Modifier &M);

  struct GivenModifier {
    const Modifier *M = nullptr;
    unsigned Value = 0;
    explicit operator bool() const { return M; }
  };
  const GivenModifier &given(Slot Place) const {
    return Given[unsigned(Place)];
  }

  //===--------------------------------------------------------------------===//
  // Registers
  //===--------------------------------------------------------------------===//

  bool validateRegister(const AsmRegister &R, TextSpan Span);
  bool getRegister(const AsmRegister &R, TextSpan Span,
                   RegisterOperand &Result);
  /// The register that an operand is; others are reported.
  template <class... Ts>
  bool getNamedRegister(const Operand &O, RegisterOperand &R, const Message &M,
                        const Ts &...Arguments) {
    const auto *Named = O.as<AsmRegister>();
    return Named ? getRegister(*Named, O.Span, R)
                 : fail(O.Span, M, Arguments...);
  }
  bool getRelativeRegister(const AsmRelativeRegister &R, TextSpan Span,
                           RegisterOperand &Result);
  /// Counts registers: \p Extra more than one, for the reason \p Name.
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
