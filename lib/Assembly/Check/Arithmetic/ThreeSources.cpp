//===- ThreeSources.cpp - Check three-source instructions -----------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Arithmetic/ALUAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaALU3;

namespace {
/// The flags that a source accepts. The attribute SourceFlags has one
/// hexadecimal digit for each source.
enum class SourceFlags {
  // The order matters, because getFlags casts a digit of the attribute straight to this type: 0 is
  // Plain, 4 is HalfSelect and 6 is SignHalfSelect.
  Plain,
  Negatable,
  Invertible,
  Absolute,
  HalfSelect,
  SignSelect,
  SignHalfSelect
};

// Checks a three-source instruction in stages. Prefixes and modifiers come first, because the
// later width checks look at the modifiers given. Each operand is then analyzed by itself, and
// after that the operands are compared with one another. The results are collected in Dst and
// Sources, and encode() writes them at the end, although some flags go into Word as soon as they
// are read.
class ALU3Analyzer : ALUAnalyzer {
public:
  using ALUAnalyzer::ALUAnalyzer;
  bool analyze();

private:
  bool analyzePrefix(const Token<PrefixName> &Prefix);
  bool analyzeModifiers();
  bool analyzeDst(const Operand &O);
  SourceFlags getFlags(unsigned Number) const;
  bool analyzeSourceFlag(const OperandModifierToken &Flag, unsigned Number);
  bool analyzeSign(const OperandModifierToken &Flag, unsigned Number);
  bool analyzeHalf(const OperandModifierToken &Flag, unsigned Number);
  bool analyzeSourceOperand(unsigned Number);
  bool analyzeMask(const Operand &O, const Literal &L, ALUSource &Source);
  bool expectSignAndHalf(unsigned Number);

  bool checkSecondSource();
  bool checkWidths();
  bool checkWidth(unsigned Number, Precision Width);
  bool checkHalves();
  bool countMatrix();
  void encode();

  struct ALU3Source : ALUSource {
    FlagNames Seen;
    // Empty if the source has neither (high) nor (low), which is different from false, the value
    // for (low).
    Optional<bool> High;
    // The place of the (high) or (low) flag. It is set together with High and has no meaning
    // without it.
    TextSpan HalfSpan;
  };

  // Names of the prefixes given so far, used here for the nop group. Each source has a list of its
  // own, and analyzeDst uses a local one that hides this member.
  FlagNames Seen;
  RegisterOperand Dst;
  ALU3Source Sources[3];
};
} // namespace

bool ALU3Analyzer::analyze() {
  for (const Token<PrefixName> &Prefix : S.Prefixes)
    if (!analyzePrefix(Prefix))
      return false;
  if (!analyzeModifiers())
    return false;
  if (S.Operands.size() != 4)
    return fail(S.span(), Messages::NotThreeSources, S.Operands.size());
  // The order is needed: the combined checks read what the operand steps stored, and checkWidths
  // may still change the width of an immediate before encode() reads it.
  if (!analyzeDst(S.Operands[0]) || !analyzeSourceOperand(0) ||
      !analyzeSourceOperand(1) || !analyzeSourceOperand(2) ||
      !checkSecondSource() || !checkWidths() || !checkHalves())
    return false;
  encode();
  // The number of registers that a matrix operation touches depends on its last source, so the
  // usual count of single operands doesn't fit.
  if (Op.get(Attr::Matrix))
    return countMatrix();
  return countDestination(Dst) && all_of(Sources, [&](const ALUSource &Source) {
           return countUse(Source);
         });
}

void ALU3Analyzer::encode() {
  F::Dst.set(Word, getRegisterNumber(Dst));
  // A result width of the operation takes precedence over its source width. If it has neither, no
  // conversion is encoded here.
  const Optional<unsigned> Width = Op.get(Attr::ResultWidth)
                                       ? Op.get(Attr::ResultWidth)
                                       : Op.get(Attr::SourceWidth);
  // With a width of 32 and a half destination the two sides differ, so the result is converted.
  // With 16 and a half destination they agree and the bit is left alone.
  if (Width && (*Width == 16) != (Dst.Width == Precision::Half))
    F::DstConvert.set(Word, 1);
  for (unsigned N = 0; N != 3; ++N) {
    encodeALU3Source(Word, N, Sources[N], Op.get(Attr::Masks).hasValue(),
                     A.Generation);
    // Written only if set, because analyzeNops gets the same SrcRpt fields for the number of nops,
    // and storing a 0 could wipe that out.
    if (Sources[N].Repeats)
      F::SrcRpt[N].set(Word, 1);
    // For packed operations SrcNeg tells the width of a source: 1 stands for a half one.
    if (Op.get(Attr::Packed) && Sources[N].Width == Precision::Half)
      F::SrcNeg[N].set(Word, 1);
  }
}

//===----------------------------------------------------------------------===//
// Prefixes and modifiers
//===----------------------------------------------------------------------===//

bool ALU3Analyzer::analyzePrefix(const Token<PrefixName> &Prefix) {
  if (Prefix.Value == PrefixName::Ss || Prefix.Value == PrefixName::Ul)
    return analyzeWaits(Prefix, /*Once=*/true);
  // A count of 0 means that the prefix is no nop prefix. All nop prefixes share one name in Seen,
  // so two of them are refused even if their counts differ.
  if (const unsigned Count = getNumNops(Prefix.Value)) {
    if (!expectOnce(Seen, Prefix.Span, Messages::RepeatedPrefix, "(nop*)"))
      return false;
    return analyzeNops(F::SrcRpt, Count, Prefix.Span);
  }
  if (!isRepeat(Prefix.Value))
    return analyzeCommonPrefix(Prefix);
  if (Op.get(Attr::AllWidths)) // The modifier uses its bits.
    return fail(Prefix.Span, Messages::NoRepeat);
  // Nops and a repeat can't be combined, as both need the SrcRpt fields.
  return expectRepeatCount(Prefix) && analyzeRepeat(Prefix) &&
         (!NumNops || fail(Prefix.Span, Messages::RepeatAfterNops));
}

bool ALU3Analyzer::analyzeModifiers() {
  for (const Modifier &M : S.Modifiers) {
    const ModifierUse Use = findUse(ModifierKind::ThreeSources, M);
    if (!Use)
      return fail(M.Span, Messages::UnknownModifier);
    // Both tests come before the encoding, so a modifier that is repeated or doesn't suit the
    // operation leaves no bits behind.
    if (!expectOneModifier(Use, M) || !acceptModifier(Use, M))
      return false;
    encodeModifier(Use, M);
  }
  // checkWidths compares the operands with the widths from these modifiers, so the operations that
  // depend on them can't go without.
  if (Op.get(Attr::Matrix) && !given(Slot::Widths))
    return fail(S.span(), Messages::NoWidths);
  return !Op.get(Attr::AllWidths) || given(Slot::AllWidths) ||
         fail(S.span(), Messages::NoAllWidths);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool ALU3Analyzer::analyzeDst(const Operand &O) {
  FlagNames Seen;
  for (const OperandModifierToken &Flag : O.Modifiers) {
    const bool IsSat = Flag.Name == OperandModifier::Sat;
    if (!IsSat && Flag.Name != OperandModifier::Clamp)
      return fail(Flag.Span, Messages::UnknownResultFlag);
    const StringRef Name = IsSat ? "(sat)" : "(clamp)";
    if (!expectOnce(Seen, Flag.Span, Messages::RepeatedDestinationFlag, Name))
      return false;
    if (!Op.get(IsSat ? Attr::Sat : Attr::Clamp))
      return fail(Flag.Span, Messages::UnsupportedResultFlag, Name);
    // Both flags set the same bit. The attributes of the operation decide which of the two names
    // it takes.
    F::Sat.set(Word, 1);
  }
  const auto *R = O.as<AsmRegister>();
  // Stored before the first test of the operand, since checkWidths and countMatrix report problems
  // of the destination at this place later on.
  DstSpan = O.Span;
  if (!R)
    return fail(O.Span, Messages::DestinationNoRegister);
  // Predicates, address registers and the like have no width. The word can't
  // name a constant register as its destination.
  return getRegister(*R, O.Span, Dst) &&
         ((Dst.Width != Precision::None &&
           Dst.Type != RegisterType::Constant) ||
          fail(O.Span, Messages::DestinationNoRegister));
}

SourceFlags ALU3Analyzer::getFlags(unsigned Number) const {
  // The first source has the leftmost of three digits. For 0x654, source 0 shifts by 8 and gets 6,
  // source 1 shifts by 4 and gets 5, and source 2 gets 4. The attribute has to be present, as it
  // is read without a test.
  return SourceFlags(*Op.get(Attr::SourceFlags) >> 4 * (2 - Number) & 0xF);
}

bool ALU3Analyzer::analyzeSourceFlag(const OperandModifierToken &Flag,
                                     unsigned Number) {
  ALU3Source &Source = Sources[Number];
  switch (Flag.Name) {
  case OperandModifier::Abs:
  case OperandModifier::Neg:
  case OperandModifier::Not:
  case OperandModifier::Signed:
  case OperandModifier::Unsigned:
    return analyzeSign(Flag, Number);
  case OperandModifier::High:
  case OperandModifier::Low:
    return analyzeHalf(Flag, Number);
  case OperandModifier::R:
    return analyzeSourceRepeat(Flag, Source.Seen, Messages::RepeatedSourceFlag,
                               Source);
  case OperandModifier::Last:
    if (Number == 1)
      return fail(Flag.Span, Messages::LastOnSecondSource);
    // Operand 0 is the destination, so source N is operand N + 1.
    return analyzeLastUse(Flag, S.Operands[1 + Number], Source.Seen,
                          Messages::RepeatedSourceFlag, Source);
  default:
    return fail(Flag.Span, Messages::UnsupportedSourceFlag, Number);
  }
}

/// Handles the flags that set SrcNeg. Its meaning depends on the operation.
bool ALU3Analyzer::analyzeSign(const OperandModifierToken &Flag,
                               unsigned Number) {
  struct Meaning {
    // Name is the key in the Seen list of the source, and Refusal is the wording for the message.
    StringRef Name, Refusal;
    bool IsAccepted;
  };
  const SourceFlags Flags = getFlags(Number);
  auto Describe = [&]() -> Meaning {
    switch (Flag.Name) {
    case OperandModifier::Abs:
      return {"(abs)", "(abs) flag", Flags == SourceFlags::Absolute};
    case OperandModifier::Neg:
      return {"(neg)", "(neg) flag", Flags == SourceFlags::Negatable};
    case OperandModifier::Not:
      return {"(not)", "(not) flag", Flags == SourceFlags::Invertible};
    // Only (signed) and (unsigned) get here, because analyzeSourceFlag passes on no other flags
    // than these and the three above. They share a name, so giving both counts as a repetition.
    // expectSignAndHalf looks for exactly this text, so the two have to stay the same.
    default:
      return {"(signed)/(unsigned)", "(signed) and (unsigned) flags",
              Flags == SourceFlags::SignSelect ||
                  Flags == SourceFlags::SignHalfSelect};
    }
  };
  const Meaning M = Describe();
  if (!expectOnce(Sources[Number].Seen, Flag.Span, Messages::RepeatedSourceFlag,
                  M.Name))
    return false;
  if (!M.IsAccepted)
    return fail(Flag.Span, Messages::UnsupportedFlagOfSource, M.Refusal,
                Number);
  // The bit is 0 for (unsigned) and 1 for the other four flags.
  F::SrcNeg[Number].set(Word, Flag.Name != OperandModifier::Unsigned);
  return true;
}

bool ALU3Analyzer::analyzeHalf(const OperandModifierToken &Flag,
                               unsigned Number) {
  ALU3Source &Source = Sources[Number];
  const SourceFlags Flags = getFlags(Number);
  if (!expectOnce(Source.Seen, Flag.Span, Messages::RepeatedSourceFlag,
                  "(high)/(low)"))
    return false;
  Source.High = Flag.Name == OperandModifier::High;
  Source.HalfSpan = Flag.Span;
  // SrcNeg selects the half only for HalfSelect. With SignHalfSelect the sign occupies that bit,
  // so the choice is just kept in High for checkHalves to compare.
  if (Flags == SourceFlags::HalfSelect)
    F::SrcNeg[Number].set(Word, *Source.High);
  return Flags == SourceFlags::HalfSelect ||
         Flags == SourceFlags::SignHalfSelect ||
         fail(Flag.Span, Messages::UnsupportedFlagOfSource,
              "(high) and (low) flags", Number);
}

bool ALU3Analyzer::analyzeSourceOperand(unsigned Number) {
  constexpr unsigned NumBits = 8;
  const Operand &O = S.Operands[1 + Number];
  ALU3Source &Source = Sources[Number];
  for (const OperandModifierToken &Flag : O.Modifiers)
    if (!analyzeSourceFlag(Flag, Number))
      return false;
  const auto *L = O.as<Literal>();
  // If the operation has masks, a literal is a mask and bypasses both the test for immediates and
  // analyzeSource.
  if (L && Op.get(Attr::Masks)) {
    if (!analyzeMask(O, *L, Source))
      return false;
  } else {
    if (L && !accepts(Attr::Immediates))
      return fail(Op.getSupport(Attr::Immediates), O.Span,
                  Messages::NoImmediates);
    if (!analyzeSource(O, Number, NumBits, Source))
      return false;
  }
  // Has to come last, since it reports at Source.Span, which the branches above fill in.
  return expectSignAndHalf(Number);
}

bool ALU3Analyzer::analyzeMask(const Operand &O, const Literal &L,
                               ALUSource &Source) {
  constexpr uint64_t Mask = 0xFFF;
  Source.Span = O.Span;
  Source.Kind = ALUSource::IsInteger;
  Source.Width = L.Half ? Precision::Half : Precision::Full;
  // The field can't hold floating-point constants.
  if (!L.isInteger())
    return fail(O.Span, Messages::NoImmediates);
  // Only the low 12 bits are kept, so 0x1234 becomes 0x234. The loss is reported below, and the
  // shortened value is used if the check lets the analysis go on.
  Source.Value = L.Value & Mask;
  if (L.Value <= Mask)
    return true;
  // Decimal literals are reported as signed numbers, so that a negative one appears as such and
  // not as a huge positive value.
  return L.Type == Literal::Decimal
             ? check(O.Span, Messages::MaskOutOfRange, "signed",
                     int64_t(L.Value), L.Value & Mask)
             : check(O.Span, Messages::MaskOutOfRange, "hex", L.Value,
                     L.Value & Mask);
}

/// Reports missing flags that a source needs.
bool ALU3Analyzer::expectSignAndHalf(unsigned Number) {
  const ALU3Source &Source = Sources[Number];
  const SourceFlags Flags = getFlags(Number);
  if ((Flags == SourceFlags::SignSelect ||
       Flags == SourceFlags::SignHalfSelect) &&
      !is_contained(Source.Seen, "(signed)/(unsigned)") &&
      !check(Source.Span, Messages::NoSign, Number))
    return false;
  // SignHalfSelect isn't covered here; checkHalves looks for the missing half of such a first
  // source.
  if (Flags == SourceFlags::HalfSelect && !Source.High)
    return fail(Source.Span, Messages::NoHalf, Number);
  if (!Source.isImmediate() || !Source.Repeats)
    return true;
  // The search can't come up empty, because Repeats is set through an (r) flag of this same
  // operand.
  const auto *Flag =
      find_if(S.Operands[1 + Number].Modifiers,
              [](const auto &Flag) { return Flag.Name == OperandModifier::R; });
  return check(Flag->Span, Messages::RepeatedImmediate);
}

//===----------------------------------------------------------------------===//
// Combinations of operands
//===----------------------------------------------------------------------===//

bool ALU3Analyzer::checkSecondSource() {
  const ALUSource &Source = Sources[1];
  // Immediates are sorted out first, since Reg describes the source only if it is a register.
  if (Source.isImmediate() || !Source.Reg.isGeneral())
    return fail(Source.Span, Messages::SecondSourceNotGeneral);
  return !Source.Reg.Relative ||
         fail(Source.Span, Messages::SecondSourceRelative);
}

bool ALU3Analyzer::checkWidths() {
  const auto toWidth = [](bool IsFull) {
    return IsFull ? Precision::Full : Precision::Half;
  };
  // The expected widths of the three sources. Each branch fills in all of them, except the last
  // one, which returns by itself.
  Precision Widths[3];
  if (const Optional<unsigned> Width = Op.get(Attr::SourceWidth)) {
    std::fill_n(Widths, 3, toWidth(*Width == 32));
  } else if (const GivenModifier &M = given(Slot::Widths)) {
    // Encoded as source width, destination width.
    if (Dst.Width != toWidth(M.Value & 1))
      return fail(DstSpan, Messages::WrongResultWidth,
                  getName(toWidth(M.Value & 1)));
    // Bit 1 is the width of the sources and bit 0 that of the result. The value 2 therefore asks
    // for three full sources and a half destination.
    std::fill_n(Widths, 3, toWidth(M.Value >> 1));
  } else if (const GivenModifier &M = given(Slot::AllWidths)) {
    // f16f16f32 f32f32f16 f32f16f32 f32f16f16
    Widths[0] = toWidth(M.Value != 0);
    // For the value 2, the first and third source are full and the second one is half.
    Widths[1] = toWidth(M.Value == 1);
    Widths[2] = toWidth(M.Value == 0 || M.Value == 2);
  } else {
    // Nothing prescribes the widths here, so the sources may be mixed. A packed operation is
    // reported if all three are half.
    return !Op.get(Attr::Packed) ||
           any_of(Sources,
                  [](const ALUSource &Source) {
                    return Source.Width != Precision::Half;
                  }) ||
           check(S.span(), Messages::NoFullSource);
  }
  return checkWidth(0, Widths[0]) && checkWidth(1, Widths[1]) &&
         checkWidth(2, Widths[2]);
}

bool ALU3Analyzer::checkWidth(unsigned Number, Precision Width) {
  ALUSource &Source = Sources[Number];
  if (Source.Width == Width)
    return true;
  // An integer has no register that fixes its width, so a full one is narrowed where a half source
  // is expected. Registers, other constants and a half integer in a full place are refused.
  if (Width == Precision::Half && Source.Kind == ALUSource::IsInteger) {
    Source.Width = Width;
    return check(Source.Span, Messages::SourceAssumedHalf, Number);
  }
  return fail(Source.Span, Messages::WrongSourceWidth, Number, getName(Width));
}

/// The first source has to select the same half as the second one.
bool ALU3Analyzer::checkHalves() {
  const ALU3Source &First = Sources[0];
  if (getFlags(0) != SourceFlags::SignHalfSelect)
    return true;
  // Tests whether a flag was given at all, not which one. A first source with (low) passes.
  if (!First.High)
    return check(First.Span, Messages::FirstHalfMissing);
  // The optional values are compared, so a second source without a half differs from a first
  // source that has one.
  return First.High == Sources[1].High ||
         check(First.HalfSpan, Messages::DifferentHalves);
}

/// Counts the registers of a matrix operation. Its last source encodes the
/// number of elements in a row.
bool ALU3Analyzer::countMatrix() {
  constexpr StringLiteral Reason = "matrix row element count";
  if (Sources[2].Kind != ALUSource::IsInteger)
    return fail(Sources[2].Span, Messages::MatrixSizeNoNumber);
  // Reg can be read here because checkSecondSource has already turned away immediates.
  if (Sources[1].Reg.Type != RegisterType::Gpr)
    return fail(Sources[1].Span, Messages::MatrixNoGeneralRegister);
  // Bits 2 to 4 give the row size of the second source and bits 5 to 7 that of the destination,
  // each as a power of two times 4. For 40 the fields are 2 and 1, so the rows have 16 and 8
  // elements, and 15 and 7 are passed on.
  const unsigned Size = Sources[2].Value;
  return countRegisterUse(Sources[1].Reg, Sources[1].Width, Sources[1].Span,
                          (4 << (Size >> 2 & 7)) - 1, Reason) &&
         countUse(Sources[0]) &&
         countRegisterUse(Dst, Dst.Width, DstSpan, (4 << (Size >> 5 & 7)) - 1,
                          Reason);
}

bool llvm::KGPU::Asm::analyze_alu3(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  return ALU3Analyzer(A, S, I).analyze();
}
