//===- SpecialFunctions.cpp - Check EFU instructions ----------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Arithmetic/ALUAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaEFU;

namespace {
// Checks a parsed EFU instruction and encodes it into Word. The prefixes come first, then any
// modifier is refused, and then one destination and one source are handled; a step that returns
// false stops the rest. The flags of the source and the source operand itself fill the same Source
// object, so both have to be done before its fields are encoded. Registers are counted last, once
// the other checks have passed.
class EFUAnalyzer : ALUAnalyzer {
public:
  using ALUAnalyzer::ALUAnalyzer;
  bool analyze();

private:
  bool analyzePrefix(const Token<PrefixName> &Prefix);
  bool analyzeDst(const Operand &O);
  bool analyzeSourceFlag(const OperandModifierToken &Flag, FlagNames &Seen);

  RegisterOperand Dst;
  ALUSource Source;
};
} // namespace

bool EFUAnalyzer::analyze() {
  constexpr unsigned NumBits = 11;
  for (const Token<PrefixName> &Prefix : S.Prefixes)
    if (!analyzePrefix(Prefix))
      return false;
  if (!S.Modifiers.empty())
    return fail(S.Modifiers.front().Span, Messages::NoEFUModifiers);
  if (S.Operands.size() != 2)
    return fail(S.Operation.Span, Messages::WrongNumberOfSources, 1);
  if (!analyzeDst(S.Operands[0]))
    return false;
  FlagNames Seen;
  for (const OperandModifierToken &Flag : S.Operands[1].Modifiers)
    if (!analyzeSourceFlag(Flag, Seen))
      return false;
  if (!analyzeSource(S.Operands[1], 0, NumBits, Source))
    return false;

  const bool ReadsHalf = Source.Width == Precision::Half;
  // Any width other than half counts as full here. A half source with a full destination gives
  // Full = 0 and DstConvert = 1, while two half operands give 0 and 0.
  const bool Converts = ReadsHalf != (Dst.Width == Precision::Half);
  if (Converts && !accepts(Attr::Convert) &&
      !check(S.span(), Messages::UnsupportedConversionOfResult))
    return false;
  F::Full.set(Word, !ReadsHalf);
  F::DstConvert.set(Word, Converts);
  F::SrcRpt[0].set(Word, Source.Repeats);
  F::Dst.set(Word, getRegisterNumber(Dst));
  encodeSource(Word, 0, Source, A.Generation);
  return countDestination(Dst) && countUse(Source);
}

bool EFUAnalyzer::analyzePrefix(const Token<PrefixName> &Prefix) {
  if (Prefix.Value == PrefixName::Ss)
    return analyzeWaits(Prefix, /*Once=*/false);
  if (!isRepeat(Prefix.Value))
    return analyzeCommonPrefix(Prefix);
  return expectRepeatCount(Prefix) && analyzeRepeat(Prefix);
}

// The type tests have to follow analyzeDestination, which fills Dst. Of the registers that it lets
// through, general ones and PCReg are accepted.
bool EFUAnalyzer::analyzeDst(const Operand &O) {
  return expectNoFlags(O, Messages::EFUResultWithFlags) &&
         analyzeDestination(O, Messages::RelativeEFUDestination,
                            Messages::NoEFUDestination, Dst) &&
         (Dst.isGeneral() || Dst.Type == RegisterType::PCReg ||
          fail(O.Span, Messages::NoEFUDestination));
}

bool EFUAnalyzer::analyzeSourceFlag(const OperandModifierToken &Flag,
                                    FlagNames &Seen) {
  // Bit 0 negates and bit 1 takes the absolute value, so (absneg) is 1 + 2 = 3. (neg) and (not)
  // share the value 1.
  unsigned Sign = 0;
  switch (Flag.Name) {
  case OperandModifier::Neg:
  case OperandModifier::Not:
    Sign = 1;
    break;
  case OperandModifier::Abs:
    Sign = 2;
    break;
  case OperandModifier::Absneg:
    Sign = 3;
    break;
  case OperandModifier::R:
    return analyzeSourceRepeat(Flag, Seen, Messages::RepeatedSourceALUFlag,
                               Source);
  case OperandModifier::Last:
    return analyzeLastUse(Flag, S.Operands[1], Seen,
                          Messages::RepeatedSourceALUFlag, Source);
  default:
    return fail(Flag.Span, Messages::UnknownEFUSourceFlag);
  }
  F::SrcMod[0].set(Word, Sign);
  // A second sign flag isn't combined with the first one: (neg)(abs) writes 2 and not 3, and the
  // earlier flag is reported as overridden.
  if (is_contained(Seen, "sign"))
    return check(Flag.Span, Messages::OverriddenSourceFlag);
  Seen.push_back("sign");
  return true;
}

bool llvm::KGPU::Asm::analyze_efu(AsmAnalyzer &A, const AsmInstruction &S,
                                  ShaderInstruction &I) {
  return EFUAnalyzer(A, S, I).analyze();
}
