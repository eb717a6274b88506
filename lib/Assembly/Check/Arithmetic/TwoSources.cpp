//===- TwoSources.cpp - Check two-source instructions ---------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Arithmetic/ALUAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaALU2;

namespace {
// Checks and encodes an instruction with one or two sources, depending on the attribute
// TwoSources. Prefixes and modifiers come first, then the destination, and then each source with
// its flags before the operand itself. Two sources are compared with each other afterwards, which
// may narrow an immediate, and only then is the conversion of the result decided. Most flags go
// into Word right away, while the sources are encoded and the registers counted at the end.
class ALU2Analyzer : ALUAnalyzer {
public:
  using ALUAnalyzer::ALUAnalyzer;
  bool analyze();

private:
  bool analyzePrefix(const Token<PrefixName> &Prefix);
  bool analyzeModifier(const Modifier &M);
  bool analyzeDestinationFlag(const OperandModifierToken &Flag,
                              FlagNames &Seen);
  bool analyzeDst(const Operand &O);
  bool analyzeSourceFlag(const OperandModifierToken &Flag, const Operand &O,
                         unsigned Number, FlagNames &Seen);
  bool analyzeSourceOperand(unsigned Number);
  bool compareSources();
  bool checkConversion();

  RegisterOperand Dst;
  ALUSource Sources[2];
};
} // namespace

bool ALU2Analyzer::analyze() {
  const unsigned NumSources = Op.get(Attr::TwoSources) ? 2 : 1;
  for (const Token<PrefixName> &Prefix : S.Prefixes)
    if (!analyzePrefix(Prefix))
      return false;
  for (const Modifier &M : S.Modifiers)
    if (!analyzeModifier(M))
      return false;
  if (S.Operands.size() != 1 + NumSources)
    return fail(S.Operation.Span, Messages::WrongNumberOfSources, NumSources);
  // compareSources has to run before checkConversion, because it can change the width of the first
  // source. A full integer next to a half register becomes half, and a half destination then needs
  // no conversion.
  if (!analyzeDst(S.Operands[0]) || !analyzeSourceOperand(0) ||
      (NumSources == 2 && !(analyzeSourceOperand(1) && compareSources())) ||
      !checkConversion())
    return false;
  // One bit describes both sources, which works because compareSources leaves them with equal
  // widths or stops the analysis.
  F::Full.set(Word, Sources[0].Width != Precision::Half);
  for (unsigned N = 0; N != NumSources; ++N)
    encodeSource(Word, N, Sources[N], A.Generation);
  return countDestination(Dst) && countUse(Sources[0]) &&
         (NumSources == 1 || countUse(Sources[1]));
}

bool ALU2Analyzer::analyzePrefix(const Token<PrefixName> &Prefix) {
  if (Prefix.Value == PrefixName::Ss || Prefix.Value == PrefixName::Ul)
    return analyzeWaits(Prefix, /*Once=*/false);
  if (const unsigned Count = getNumNops(Prefix.Value)) {
    // More than one nop prefix is reported with check, so the analysis may go on and use the later
    // count.
    if (NumNops && !check(Prefix.Span, Messages::RepeatedNops))
      return false;
    return analyzeNops(F::SrcRpt, Count, Prefix.Span);
  }
  if (!isRepeat(Prefix.Value))
    return analyzeCommonPrefix(Prefix);
  if (!expectRepeatCount(Prefix))
    return false;
  // The SrcRpt fields already hold the number of nops, so a repeat can't follow them.
  return NumNops ? fail(Prefix.Span, Messages::RepeatAfterNops)
                 : analyzeRepeat(Prefix);
}

bool ALU2Analyzer::analyzeModifier(const Modifier &M) {
  const ModifierUse Use = findUse(ModifierKind::TwoSources, M);
  if (!Use)
    return fail(M.Span, Messages::UnsupportedALUModifier);
  // The modifiers accepted here choose a comparison, so they are reported for an operation that
  // doesn't compare. If the check lets it pass, the modifier is still encoded.
  if (!Op.get(Attr::Compare) && !check(M.Span, Messages::NoComparison))
    return false;
  // Has to be tested before encodeModifier, while the slot still shows just the earlier modifiers.
  if (given(Slot::Comparison) && !check(M.Span, Messages::RepeatedComparison))
    return false;
  encodeModifier(Use, M);
  return true;
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool ALU2Analyzer::analyzeDestinationFlag(const OperandModifierToken &Flag,
                                          FlagNames &Seen) {
  // Ties a flag to the attribute that an operation needs to accept it, the field that it sets, and
  // the text that serves both in messages and as the key in Seen.
  struct KnownFlag {
    OperandModifier Name;
    Attr Needed;
    BitField Field;
    const char *Text;
  };
  // Two flags share each field: (clamp) and (sat) set Sat, (shr) and (ei) set EndInput. Which of a
  // pair is allowed depends on the attributes of the operation.
  static constexpr KnownFlag Flags[] = {
      {OperandModifier::Clamp, Attr::Clamp, F::Sat, "(clamp)"},
      {OperandModifier::Sat, Attr::Sat, F::Sat, "(sat)"},
      {OperandModifier::Shr, Attr::Shr, F::EndInput, "(shr)"},
      {OperandModifier::Ei, Attr::EndInput, F::EndInput, "(ei)"}};
  const auto *Known =
      find_if(Flags, [&](const KnownFlag &K) { return K.Name == Flag.Name; });
  if (Known == std::end(Flags))
    return fail(Flag.Span, Messages::UnknownDestinationFlag);
  if (!Op.get(Known->Needed))
    return fail(Flag.Span, Messages::UnsupportedDestinationFlag, Known->Text);
  Known->Field.set(Word, 1);
  return expectOnce(Seen, Flag.Span, Messages::RepeatedALUFlag, Known->Text);
}

bool ALU2Analyzer::analyzeDst(const Operand &O) {
  FlagNames Seen;
  for (const OperandModifierToken &Flag : O.Modifiers)
    if (!analyzeDestinationFlag(Flag, Seen))
      return false;
  // The same message serves analyzeDestination and the test of the register type below, so it is
  // chosen once, by whether a predicate would have been allowed.
  const Message &Other = Op.get(Attr::ToPredicate)
                             ? Messages::NoDestinationOrPredicate
                             : Messages::NoDestination;
  if (!analyzeDestination(O, Messages::RelativeDestination, Other, Dst))
    return false;
  const RegisterType Type = Dst.Type;
  const bool IsPredicate =
      Type == RegisterType::Predicate || Type == RegisterType::UniformPredicate;
  // General registers and PCReg are open to every operation. Predicates and the dummy register
  // need an attribute that permits them.
  if (!Dst.isGeneral() && Type != RegisterType::PCReg &&
      !(IsPredicate && Op.get(Attr::ToPredicate)) &&
      !(Type == RegisterType::Dummy && Op.get(Attr::ToDummy)))
    return fail(O.Span, Other);
  F::Dst.set(Word, getRegisterNumber(Dst));
  return true;
}

/// Encodes a conversion of the result if the destination and the sources differ
/// in width. Reports it if the operation can't convert.
bool ALU2Analyzer::checkConversion() {
  // Predicates and the dummy register have no width to compare, so they never ask for a
  // conversion.
  const bool HasWidth = Dst.isGeneral() || Dst.Type == RegisterType::PCReg;
  const bool WritesHalf = Dst.Width == Precision::Half;
  // The first source speaks for both, as their widths are equal by now.
  const bool ReadsHalf = Sources[0].Width == Precision::Half;
  if (!HasWidth || WritesHalf == ReadsHalf || Op.get(Attr::FixedWidths))
    return true;
  // Set before the test, so the bit is in place if the check only reports the problem and the
  // analysis goes on.
  F::DstConvert.set(Word, 1);
  return accepts(Attr::Convert) ||
         check(Op.getSupport(Attr::Convert), S.span(),
               Messages::UnsupportedConversionOfResult);
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

bool ALU2Analyzer::analyzeSourceFlag(const OperandModifierToken &Flag,
                                     const Operand &O, unsigned Number,
                                     FlagNames &Seen) {
  // The two sources have separate attributes, so an operation can select a half for one source and
  // take sign flags on the other.
  const Attr Half = Number ? Attr::Half1 : Attr::Half0;
  ALUSource &Source = Sources[Number];
  switch (Flag.Name) {
  case OperandModifier::Neg:
  case OperandModifier::Not:
  case OperandModifier::Abs:
  case OperandModifier::Absneg: {
    if (Op.get(Half)) // Uses the same bits.
      return fail(Flag.Span, Messages::SignBesideHalf, Number);
    if (is_contained(Seen, "sign") &&
        !check(Flag.Span, Messages::OverriddenSourceFlag))
      return false;
    Seen.push_back("sign");
    const bool Negates = Flag.Name != OperandModifier::Abs;
    const bool IsAbsolute = Flag.Name == OperandModifier::Abs ||
                            Flag.Name == OperandModifier::Absneg;
    // The shift binds tighter than the bitwise or, so the values are 1 for (neg) and (not), 2 for
    // (abs) and 3 for (absneg). A later sign flag replaces the earlier value and isn't merged with
    // it.
    F::SrcMod[Number].set(Word, Negates | IsAbsolute << 1);
    return true;
  }
  case OperandModifier::High:
  case OperandModifier::Low:
    if (!Op.get(Half))
      return fail(Flag.Span, Messages::UnsupportedHalfChoice, Number);
    F::SrcMod[Number].set(Word, Flag.Name == OperandModifier::High);
    // Both flags use the key "half", so (high)(low) counts as a repetition. analyzeSourceOperand
    // looks for the same key to find out whether a choice was made.
    return expectOnce(Seen, Flag.Span, Messages::RepeatedHalfChoice, "half");
  case OperandModifier::R:
    return analyzeSourceRepeat(Flag, Seen, Messages::RepeatedSourceALUFlag,
                               Source);
  case OperandModifier::Last:
    return analyzeLastUse(Flag, O, Seen, Messages::RepeatedSourceALUFlag,
                          Source);
  default:
    return fail(Flag.Span, Messages::UnknownSourceFlag);
  }
}

bool ALU2Analyzer::analyzeSourceOperand(unsigned Number) {
  constexpr unsigned NumBits = 11;
  const Operand &O = S.Operands[1 + Number];
  FlagNames Seen;
  for (const OperandModifierToken &Flag : O.Modifiers)
    if (!analyzeSourceFlag(Flag, O, Number, Seen))
      return false;
  // An operation that selects a half has no default, so a source without (high) or (low) is
  // refused.
  if (Op.get(Number ? Attr::Half1 : Attr::Half0) && !is_contained(Seen, "half"))
    return fail(O.Span, Messages::NoHalfChoice, Number);
  // Left alone if the source doesn't repeat, because the field may hold part of the number of
  // nops.
  if (Sources[Number].Repeats)
    F::SrcRpt[Number].set(Word, 1);
  return analyzeSource(O, Number, NumBits, Sources[Number]);
}

static bool isConstant(const ALUSource &Source) {
  // The kind is tested first, since Reg describes the source only if it is a register.
  return Source.Kind == ALUSource::IsRegister &&
         Source.Reg.Type == RegisterType::Constant;
}

bool ALU2Analyzer::compareSources() {
  const TextSpan Span = Sources[1].Span;
  // At most one source may be a constant register and at most one an immediate, but one of each is
  // not refused here.
  if (isConstant(Sources[0]) && isConstant(Sources[1]))
    return fail(Span, Messages::TwoConstants);
  if (Sources[0].isImmediate() && Sources[1].isImmediate())
    return fail(Span, Messages::TwoImmediates);
  if (Sources[0].Width == Sources[1].Width)
    return true;
  // An integer immediate takes the width of the other source.
  for (unsigned N : {0, 1}) {
    ALUSource &Source = Sources[N];
    // Only a full integer can give way. With the integer 5 as source 0 and a half register as
    // source 1, N is 0 and the integer becomes half. A half integer next to a full register falls
    // through to the failure below.
    if (Source.Kind == ALUSource::IsInteger &&
        Source.Width == Precision::Full) {
      // Changed before the check, so that checkConversion and the Full bit see the new width if
      // the analysis continues.
      Source.Width = Precision::Half;
      return check(Source.Span, Messages::AssumedHalf, N, 1 - N);
    }
  }
  return fail(Span, Messages::DifferentWidths);
}

bool llvm::KGPU::Asm::analyze_alu2(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  return ALU2Analyzer(A, S, I).analyze();
}
