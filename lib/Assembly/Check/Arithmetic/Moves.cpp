//===- Moves.cpp - Check move instructions --------------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaMOV;

namespace {
// Checks one move and encodes it into Word as it goes. Prefixes come first, because (r) on a
// source depends on the repeat count. Modifiers follow, because they store the types from which
// getWidth() derives the expected register widths. Operands come next, and register use is counted
// last, when types, registers and repeats are known. The attributes of the operation select the
// operands and flags that apply.
class MOVEAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;
  bool analyze();
  bool analyzeShift();
  bool analyzeCycles();
  bool analyzeSwizzle();

private:
  bool analyzePrefixes();
  bool analyzeModifiers();
  bool analyzeType(ModifierUse Use, const Modifier &M);
  bool checkOperandCount();

  bool analyzeDstFlag(const OperandModifierToken &Flag, FlagNames &Seen);
  bool analyzeDst(const Operand &O);
  bool getDst(const Operand &O);
  bool checkDst(TextSpan Span);

  bool analyzeSourceFlag(const OperandModifierToken &Flag, const Operand &O,
                         FlagNames &Seen);
  bool analyzeSource(const Operand &O);
  bool analyzeSourceRegister(const Operand &O);
  bool analyzeNumber(const Operand &O, const Literal &L);
  bool keepLowBits(const Operand &O, int64_t Value, unsigned NumBits,
                   uint32_t &Low);
  bool analyzeBound(const Operand &O, BitField Bound);
  bool analyzeLane(const Operand &O);
  bool analyzeSwizzleOperand(const Operand &O, Precision Width, unsigned Extra,
                             unsigned &Number);

  /// Encodings of full-precision types are odd.
  Precision getWidth(BitField Type) const {
    // Reads the type back from the word, so the result is meaningful only after analyzeModifiers()
    // has stored the types.
    return Type.get(Word) & 1 ? Precision::Full : Precision::Half;
  }
  bool count();

  // Empty without a repeat prefix, otherwise 1 to 3.
  Optional<unsigned> Repeat;
  RegisterOperand Dst, Source;
  // HasRegister is false for literals, in which case Source keeps its defaults and must not be
  // judged. Repeats is set by an (r) that has a repeat to act on. LaneInA0 is set when the third
  // operand is a0.
  bool HasRegister = false, Repeats = false, LaneInA0 = false;
};
} // namespace

bool MOVEAnalyzer::analyze() {
  // The order matters: checkOperandCount() makes the operand indices used below valid, and the
  // earlier steps provide the repeat count and the types.
  if (!analyzePrefixes() || !analyzeModifiers() || !checkOperandCount() ||
      !analyzeDst(S.Operands[0]))
    return false;
  if (Op.get(Attr::NoSource))
    return true;
  if (!analyzeSource(S.Operands[1]))
    return false;
  if (Op.get(Attr::Bounds) && !(analyzeBound(S.Operands[2], F::LowBound) &&
                                analyzeBound(S.Operands[3], F::HighBound)))
    return false;
  // The lane is optional, so two operands are complete without it.
  if (Op.get(Attr::Lane) && S.Operands.size() == 3 &&
      !analyzeLane(S.Operands[2]))
    return false;
  return count();
}

bool MOVEAnalyzer::count() {
  const unsigned Extra = Repeat.getValueOr(0);
  // With (rpt2), the destination passes an extra count of 2. The source does so only if it has
  // (r), and 0 otherwise. Literals are skipped.
  return countRegisterUse(Dst, getWidth(F::DstType), S.Operands[0].Span, Extra,
                          "repeat") &&
         (!HasRegister ||
          countRegisterUse(Source, getWidth(F::SrcType), S.Operands[1].Span,
                           Repeats ? Extra : 0, "repeat"));
}

//===----------------------------------------------------------------------===//
// Prefixes and types
//===----------------------------------------------------------------------===//

bool MOVEAnalyzer::analyzePrefixes() {
  FlagNames Seen;
  for (const Token<PrefixName> &Prefix : S.Prefixes) {
    if (Prefix.Value == PrefixName::Ss || Prefix.Value == PrefixName::Ul) {
      if (!analyzeWaits(Prefix, /*Once=*/true))
        return false;
      continue;
    }
    // A range test on the enumeration, which needs Rpt to Rpt3 to be consecutive. Prefixes outside
    // the range are left to the common handling.
    if (Prefix.Value < PrefixName::Rpt || Prefix.Value > PrefixName::Rpt3) {
      if (!analyzeCommonPrefix(Prefix))
        return false;
      continue;
    }
    if (!expectRepeatCount(Prefix))
      return false;
    if (!Op.get(Attr::Repeat))
      return fail(Prefix.Span, Messages::NoRepeat);
    // Plain (rpt) has distance 0 and is raised to 1, the same as (rpt1); (rpt2) and (rpt3) give 2
    // and 3.
    Repeat = std::max(1, int(Prefix.Value) - int(PrefixName::Rpt));
    F::Repeat.set(Word, *Repeat);
    if (!expectOnce(Seen, Prefix.Span, Messages::RepeatedPrefix, "(rpt*)"))
      return false;
  }
  return true;
}

bool MOVEAnalyzer::analyzeModifiers() {
  for (const Modifier &M : S.Modifiers) {
    const ModifierUse Use = findUse(ModifierKind::Move, M);
    if (!Use)
      return fail(M.Span, Messages::UnknownModifier);
    if (!acceptModifier(Use, M))
      return false;
    // Types given for an operation that has its own are reported through check(), so analysis may
    // continue and the modifier is still encoded.
    if (Use.Row->Slot == Slot::Types && Op.get(Attr::OwnTypes) &&
        !check(M.Span, Messages::OverriddenTypes))
      return false;
    if (!expectOneModifier(Use, M))
      return false;
    encodeModifier(Use, M);
  }
  if (const GivenModifier &Types = given(Slot::Types)) {
    constexpr unsigned NumTypes = 6; // Types with a modifier.
    // One value holds both types, as source times 6 plus destination. A value of 8 thus means
    // source type 1 and destination type 2. Changing NumTypes requires the same change to the
    // values of the modifiers.
    F::SrcType.set(Word, Types.Value / NumTypes);
    F::DstType.set(Word, Types.Value % NumTypes);
    // Compares the encoded types, so f16 and f32 count as different here. Operations without
    // Converts report this through check().
    if (F::SrcType.get(Word) != F::DstType.get(Word) &&
        !Op.get(Attr::Converts) &&
        !check(Types.M->Span, Messages::NoConversion))
      return false;
  } else if (Op.get(Attr::Types) && !Op.get(Attr::OwnTypes)) {
    return fail(S.span(), Messages::NoMoveTypes);
  }
  // A mask width has no default: operations that take one fail without it.
  return !Op.get(Attr::MaskWidth) || given(Slot::MaskWidth) ||
         fail(S.span(), Messages::NoMaskWidth);
}

// Guards the indexing in analyze(). The attributes are tested in order, so NoSource takes
// precedence over Bounds, and Bounds over Lane.
bool MOVEAnalyzer::checkOperandCount() {
  const unsigned Count = S.Operands.size();
  if (Op.get(Attr::NoSource))
    return Count == 1 || fail(S.span(), Messages::NotOneOperand, Count);
  if (Op.get(Attr::Bounds))
    return Count == 4 || fail(S.span(), Messages::NotFourMoveOperands, Count);
  if (Op.get(Attr::Lane))
    return Count == 2 || Count == 3 ||
           fail(S.span(), Messages::NotTwoOrThreeOperands, Count);
  return Count == 2 || fail(S.span(), Messages::NotTwoMoveOperands, Count);
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool MOVEAnalyzer::analyzeDstFlag(const OperandModifierToken &Flag,
                                  FlagNames &Seen) {
  // The three rounding modes share one name in Seen, so two different modes on a destination are
  // rejected just like the same one twice.
  switch (Flag.Name) {
  case OperandModifier::Even:
  case OperandModifier::PosInfinity:
  case OperandModifier::NegInfinity:
    if (!expectOnce(Seen, Flag.Span, Messages::RepeatedDestinationFlag,
                    "Rounding mode"))
      return false;
    // Encodes Even, PosInfinity and NegInfinity as 1, 2 and 3, which needs them to be consecutive
    // in this order.
    F::Round.set(Word,
                 1 + unsigned(Flag.Name) - unsigned(OperandModifier::Even));
    return Op.get(Attr::Round) || fail(Flag.Span, Messages::NoRounding);
  case OperandModifier::Sat:
    if (!expectOnce(Seen, Flag.Span, Messages::RepeatedDestinationFlag,
                    "(sat)"))
      return false;
    F::Sat.set(Word, 1);
    return Op.get(Attr::Sat) || fail(Flag.Span, Messages::NoSaturation);
  default:
    return fail(Flag.Span, Messages::UnknownMoveFlag);
  }
}

bool MOVEAnalyzer::analyzeDst(const Operand &O) {
  FlagNames Seen;
  for (const OperandModifierToken &Flag : O.Modifiers)
    if (!analyzeDstFlag(Flag, Seen))
      return false;
  // getDst() fills Dst, which checkDst() then compares with what the operation demands.
  if (!getDst(O) || !checkDst(O.Span))
    return false;
  // The offset of a relative destination covers 256 values: -128 to 127 on Mk4, and 0 to 255 on
  // the other generations. The cast makes negative offsets comparable.
  const int FirstOffset = A.Generation == Mk4 ? -128 : 0;
  if (Dst.Relative &&
      !expectInRange(int32_t(Dst.Index), FirstOffset, FirstOffset + 255, O.Span,
                     "Destination offset"))
    return false;
  F::Dst.set(Word, getRegisterNumber(Dst));
  // Must not clear DstRel: the fixed bits of some operations use it for the
  // number of the address register.
  if (Dst.Relative)
    F::DstRel.set(Word, 1);
  return true;
}

bool MOVEAnalyzer::getDst(const Operand &O) {
  const auto *Name = O.as<Identifier>();
  if (Name && Name->Keyword &&
      Name->Keyword->Kind == KeywordKind::RegisterName) {
    // Registers given by keyword skip the width check below and set just the type.
    Dst.Type = RegisterType(Name->Keyword->Value);
    return true;
  }
  const auto *R = O.as<AsmRegister>();
  const auto *Relative = O.as<AsmRelativeRegister>();
  if (!R && !Relative)
    return fail(O.Span, Messages::DestinationNoRegister);
  const AsmRegisterType Type = R ? R->Type : Relative->Type;
  const Precision Width = getWidth(F::DstType);
  // Direct A and Dr registers are exempt from the comparison with the destination type. Relative
  // ones are compared in all cases.
  const bool HasWidth =
      Relative || (Type != AsmRegisterType::A && Type != AsmRegisterType::Dr);
  if (HasWidth && getPrecision(Type) != Width &&
      !check(O.Span, Messages::WrongDestinationWidth, getName(Width)))
    return false;
  return R ? getRegister(*R, O.Span, Dst)
           : getRelativeRegister(*Relative, O.Span, Dst);
}

/// Checks the destination of moves that have only one.
bool MOVEAnalyzer::checkDst(TextSpan Span) {
  struct Target {
    RegisterType Type;
    StringRef Name;
    unsigned Index = 0;
  };
  // Attr::To is an index into this table, so the order of the rows must match the attribute
  // values.
  static constexpr Target Targets[] = {
      {RegisterType::UniformGpr, "a uGPR"}, {RegisterType::PCReg, "PCReg"},
      {RegisterType::Dummy, "dr63.x"},      {RegisterType::Address, "a0"},
      {RegisterType::Address, "a1", 1},
  };
  // Without the attribute, the operation has no fixed destination and any register from getDst()
  // passes.
  const Optional<unsigned> To = Op.get(Attr::To);
  if (!To)
    return true;
  const Target &T = Targets[*To];
  // a0 and a1 share the type Address and differ by index, so the index is compared for them alone.
  // A row for uniform registers accepts whatever index was given.
  const bool IsRight = Dst.Type == T.Type && (T.Type != RegisterType::Address ||
                                              Dst.Index == T.Index);
  return IsRight || fail(Span, Messages::WrongDestination, T.Name);
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

bool MOVEAnalyzer::analyzeSourceFlag(const OperandModifierToken &Flag,
                                     const Operand &O, FlagNames &Seen) {
  if (Flag.Name == OperandModifier::Last) {
    const auto *R = O.as<AsmRegister>();
    // analyzeSource() later looks for this exact text in Seen to set the last-use bit. Both
    // spellings must stay the same.
    return expectOnce(Seen, Flag.Span, Messages::RepeatedSourceFlag,
                      "(last)") &&
           ((R && (R->Type == AsmRegisterType::R ||
                   R->Type == AsmRegisterType::Hr)) ||
            fail(Flag.Span, Messages::LastWithoutRegister));
  }
  if (Flag.Name != OperandModifier::R)
    return fail(Flag.Span, Messages::UnknownMoveSourceFlag);
  if (!expectOnce(Seen, Flag.Span, Messages::RepeatedSourceFlag, "(r)"))
    return false;
  // Needs analyzePrefixes() to have run. If check() lets this pass, neither Repeats nor the bit in
  // the word is set, so the flag changes nothing.
  if (!Repeat)
    return check(Flag.Span, Messages::RepeatWithoutEffect);
  Repeats = true;
  F::Src0Rpt.set(Word, 1);
  return true;
}

bool MOVEAnalyzer::analyzeSource(const Operand &O) {
  FlagNames Seen;
  for (const OperandModifierToken &Flag : O.Modifiers)
    if (!analyzeSourceFlag(Flag, O, Seen))
      return false;
  // Literals return before HasRegister is set, which keeps them out of the register count and of
  // the checks on source types.
  if (const auto *L = O.as<Literal>())
    return analyzeNumber(O, *L);
  if (!analyzeSourceRegister(O))
    return false;
  HasRegister = true;
  // A relative constant is encoded with the class of registers; the class for constants is used
  // for direct ones only.
  const bool IsConstant =
      Source.Type == RegisterType::Constant && !Source.Relative;
  F::SrcClass.set(
      Word, unsigned(IsConstant ? SourceType::Constant : SourceType::Register));
  unsigned Value = getSourceRegister(Source, A.Generation);
  // The last-use mark is part of the source value, so it must be added before the field is
  // written.
  if (is_contained(Seen, "(last)"))
    Value |= SourceValue::LastUse;
  F::Src.set(Word, Value);
  return true;
}

bool MOVEAnalyzer::analyzeSourceRegister(const Operand &O) {
  const auto *Name = O.as<Identifier>();
  // Matched by name without regard to case. It has no width to compare, but still counts as a
  // register for the caller.
  if (Name && Name->Keyword && Name->Name.equals_insensitive("mbreg")) {
    Source.Type = RegisterType::MBReg;
    return true;
  }
  const auto *R = O.as<AsmRegister>();
  const auto *Relative = O.as<AsmRelativeRegister>();
  if (!R && !Relative)
    return fail(O.Span, Messages::NoMoveSource);
  const Precision Width = getWidth(F::SrcType);
  // A mismatch goes through check(), so the register may still be encoded under the type of the
  // modifier.
  if (getPrecision(R ? R->Type : Relative->Type) != Width &&
      !check(O.Span, Messages::WrongMoveSourceWidth, getName(Width)))
    return false;
  return R ? getRegister(*R, O.Span, Source)
           : getRelativeRegister(*Relative, O.Span, Source);
}

/// Truncates \p Value to \p NumBits. Reports an error if it fits neither as a
/// signed nor as an unsigned integer.
bool MOVEAnalyzer::keepLowBits(const Operand &O, int64_t Value,
                               unsigned NumBits, uint32_t &Low) {
  // With 16 bits, -1 and 65535 both give 0xFFFF without a message, since one fits as signed and
  // the other as unsigned. 70000 fits as neither: it is reported and leaves 4464.
  Low = Value & maskTrailingOnes<uint32_t>(NumBits);
  return isIntN(NumBits, Value) || isUIntN(NumBits, Value) ||
         check(O.Span, Messages::MoveNumberOutOfRange, NumBits, Low);
}

bool MOVEAnalyzer::analyzeNumber(const Operand &O, const Literal &L) {
  const Precision Width = getWidth(F::SrcType);
  const bool IsFull = Width == Precision::Full;
  // True for a half literal with a full type and for a full literal with a half type.
  const bool HasOtherWidth = L.Half == IsFull;
  // Ordinary floats keep these bits as written. Integers and named floats replace them below.
  uint32_t Value = L.Value;
  if (L.isInteger()) {
    if (HasOtherWidth &&
        !check(O.Span, Messages::NumberWithOtherWidth, getName(Width)))
      return false;
    // Integers are cut to the width of the source type, not to that of the literal.
    if (!keepLowBits(O, L.Value, IsFull ? 32 : 16, Value))
      return false;
  } else {
    if (HasOtherWidth &&
        !check(O.Span, Messages::WrongMoveSourceWidth, getName(Width)))
      return false;
    if (L.Type == Literal::Named) {
      // Named floats have no bits of their own, so the source type selects the pattern. An empty
      // result means that the constant has none here.
      const auto Bits = getSpecialFloat(NamedFloat(L.Value), IsFull);
      if (!Bits)
        return fail(O.Span, Messages::UnsupportedNamedFloat);
      Value = *Bits;
    }
  }
  // The bits above hold the lane.
  constexpr unsigned MaxWithLane = 4095;
  // Tests the truncated bits, so a negative number fails too: -1 has become 0xFFFF or 0xFFFFFFFF,
  // far above 4095. Without a lane, the whole field is available.
  if (Op.get(Attr::Lane) && S.Operands.size() == 3 &&
      !expectInRange(Value, 0, MaxWithLane, O.Span, "Source 0"))
    return false;
  F::SrcClass.set(Word, unsigned(SourceType::Immediate));
  F::Src.set(Word, Value);
  return true;
}

// Returns null for anything but a decimal integer without the half marker, and leaves Value unset
// then. The returned pointer serves as the test for success.
static const int64_t *getPlainInteger(const Operand &O, int64_t &Value) {
  const auto *L = O.as<Literal>();
  if (!L || L->Type != Literal::Decimal || L->Half)
    return nullptr;
  Value = L->Value;
  return &Value;
}

bool MOVEAnalyzer::analyzeBound(const Operand &O, BitField Bound) {
  int64_t Value;
  if (!expectNoFlags(O, Messages::BoundWithFlags))
    return false;
  if (!getPlainInteger(O, Value))
    return fail(O.Span, Messages::BoundNoNumber);
  uint32_t Low;
  // The limit follows from the field. A bound may be written as signed or unsigned, as long as it
  // fits the width one way.
  if (!keepLowBits(O, Value, Bound.Width, Low))
    return false;
  Bound.set(Word, Low);
  return true;
}

bool MOVEAnalyzer::analyzeLane(const Operand &O) {
  // Values of ShiftKind that tell whether the lane is a number in the word or is read from a0.
  enum { ByNumber = 2, ByA0 = 3 };
  if (!expectNoFlags(O, Messages::LaneWithFlags))
    return false;
  int64_t Value;
  if (const auto *R = O.as<AsmRegister>()) {
    if (!validateRegister(*R, O.Span))
      return false;
    // Other registers, a1 among them, leave this false and end in the error at the bottom.
    // analyzeShift() needs the flag later.
    LaneInA0 = R->Type == AsmRegisterType::A && !R->Index;
    if (LaneInA0) {
      F::ShiftKind.set(Word, ByA0);
      return true;
    }
  } else if (getPlainInteger(O, Value)) {
    uint32_t Low;
    // ShiftAmount sets the range, and a number that doesn't fit is reported with its low bits.
    if (!keepLowBits(O, Value, F::ShiftAmount.Width, Low))
      return false;
    F::ShiftKind.set(Word, ByNumber);
    F::ShiftAmount.set(Word, Low);
    return true;
  }
  return fail(O.Span, Messages::NoLane);
}

//===----------------------------------------------------------------------===//
// Moves between lanes, and cycle counter
//===----------------------------------------------------------------------===//

bool MOVEAnalyzer::analyzeShift() {
  // The common analysis must come first, as it fills Dst, Source and the flags tested below.
  if (!analyze())
    return false;
  // HasRegister is tested first because Source has no meaning for a literal. At least one side has
  // to be a uniform register.
  const bool FromUniform =
      HasRegister && Source.Type == RegisterType::UniformGpr;
  if (Dst.Type != RegisterType::UniformGpr && !FromUniform)
    return fail(S.span(), Messages::NoUniformRegister);
  // f16 and f32, u16 and u32, and so on differ only in the lowest bit.
  const unsigned From = F::SrcType.get(Word), To = F::DstType.get(Word);
  // Applies from general to uniform registers. Types 2 and 3 both halve to 1 and pass, whereas 2
  // and 4 give 1 and 2 and are reported.
  if (Dst.Type == RegisterType::UniformGpr && HasRegister &&
      Source.Type == RegisterType::Gpr && From / 2 != To / 2 &&
      !check(given(Slot::Types).M->Span, Messages::NoMoveConversion))
    return false;
  // The offset of a relative source and the lane would both come from a0, which can hold just one
  // value.
  return !(HasRegister && Source.Relative && LaneInA0) ||
         fail(S.span(), Messages::TwoUsesOfA0);
}

bool MOVEAnalyzer::analyzeCycles() {
  if (!analyze())
    return false;
  // No repeat, (rpt) and (rpt1) pass; (rpt2) and (rpt3) are rejected.
  if (Repeat.getValueOr(0) < 2)
    return true;
  // A count of 2 or more came from a prefix, so the search finds one and the result can be
  // dereferenced.
  const auto *Prefix = find_if(S.Prefixes, [](const Token<PrefixName> &P) {
    return P.Value >= PrefixName::Rpt;
  });
  return fail(Prefix->Span, Messages::RepeatedTooOften);
}

//===----------------------------------------------------------------------===//
// Several registers
//===----------------------------------------------------------------------===//

/// Checks moves of several registers. swz has two destinations and two sources.
/// gat and sct move four registers to or from four consecutive ones, of which
/// the text names the first.
bool MOVEAnalyzer::analyzeSwizzle() {
  if (!analyzePrefixes() || !analyzeModifiers())
    return false;
  // Dereferenced without a test, so each operation checked here must have the Destinations
  // attribute.
  const unsigned NumDestinations = *Op.get(Attr::Destinations);
  // Two destinations take two sources. Otherwise there are five operands: one destination and four
  // sources, or four destinations and one source.
  const unsigned NumOperands = NumDestinations == 2 ? 4 : 5;
  const unsigned NumSources = NumOperands - NumDestinations;
  if (S.Operands.size() != NumOperands)
    return fail(S.span(), Messages::WrongOperandCount, NumOperands,
                S.Operands.size());
  unsigned Numbers[5];
  for (unsigned N = 0; N != NumOperands; ++N) {
    const bool IsDestination = N < NumDestinations;
    // A side with a single operand stands for four consecutive registers, hence three more than
    // the named one. Both sides of swz name all their registers and add none.
    const unsigned Extra =
        (IsDestination ? NumDestinations : NumSources) == 1 ? 3 : 0;
    if (!analyzeSwizzleOperand(
            S.Operands[N], getWidth(IsDestination ? F::DstType : F::SrcType),
            Extra, Numbers[N]))
      return false;
  }
  // In the word, the sources precede the other destinations.
  F::Dst.set(Word, Numbers[0]);
  // Moves the sources in front of the remaining destinations. For swz, d0 d1 s0 s1 becomes d0 s0
  // s1 d1; with four destinations, d0 d1 d2 d3 s0 becomes d0 s0 d1 d2 d3. With one destination,
  // nothing moves.
  std::rotate(Numbers + 1, Numbers + NumDestinations, Numbers + NumOperands);
  for (unsigned N = 1; N != NumOperands; ++N)
    F::Register[N - 1].set(Word, Numbers[N]);
  return true;
}

bool MOVEAnalyzer::analyzeSwizzleOperand(const Operand &O, Precision Width,
                                         unsigned Extra, unsigned &Number) {
  if (!expectNoFlags(O, Messages::SwizzleWithFlags))
    return false;
  const auto *Named = O.as<AsmRegister>();
  // Stricter than the other moves: a wrong width is an error at once, and relative registers and
  // keywords are refused.
  if (!Named || getPrecision(Named->Type) != Width)
    return fail(O.Span, Messages::NoDirectSwizzleRegister, getName(Width));
  RegisterOperand R;
  if (!getRegister(*Named, O.Span, R))
    return false;
  // The type is known only after getRegister(), so registers of the right width that aren't
  // general are refused here.
  if (!R.isGeneral())
    return fail(O.Span, Messages::NoSwizzleRegister, getName(Width));
  Number = getRegisterNumber(R);
  // Registers are counted one by one here, because count() knows a single destination and a single
  // source.
  return countRegisterUse(R, Width, O.Span, Extra,
                          "additional component count");
}

bool llvm::KGPU::Asm::analyze_move(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  // A new analyzer for each instruction, so repeat counts and flags can't carry over from the one
  // before.
  return MOVEAnalyzer(A, S, I).analyze();
}

bool llvm::KGPU::Asm::analyze_movs(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  return MOVEAnalyzer(A, S, I).analyzeShift();
}

bool llvm::KGPU::Asm::analyze_getcycle(AsmAnalyzer &A, const AsmInstruction &S,
                                       ShaderInstruction &I) {
  return MOVEAnalyzer(A, S, I).analyzeCycles();
}

bool llvm::KGPU::Asm::analyze_swizzle(AsmAnalyzer &A, const AsmInstruction &S,
                                      ShaderInstruction &I) {
  // Bypasses analyze(), whose operand checks expect one destination followed by a source.
  return MOVEAnalyzer(A, S, I).analyzeSwizzle();
}
