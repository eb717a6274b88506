//===- ResourceAnalyzer.cpp - Check accesses through a descriptor ---------===//

#include "Assembly/Check/Memory/ResourceAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

// Checks the modifiers and operands that instructions accessing memory through a descriptor have
// in common, and encodes them. Derived analyzers call begin() first: it sorts the modifiers into
// slots, encoding most at once but only recording the base and the offset until all have been
// read. The operand checks come afterwards, since they consult these slots and the length. Failing
// steps return false, which ends the && chains of the callers.
static constexpr ArchitectureSupport OnlyMk6{Mk6, Mk6};

// The limit for an offset beside a low base. High bases leave it fewer bits, see
// encodeBaseAndOffset().
static constexpr unsigned MaxOffset = 127;

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool ResourceAnalyzer::begin(ModifierKind Kind) {
  // The base and the offset can only be encoded after the last modifier, because each affects what
  // the other may be.
  return analyzeCommonPrefixes() &&
         all_of(S.Modifiers,
                [&](const Modifier &M) { return analyzeModifier(Kind, M); }) &&
         encodeBaseAndOffset();
}

bool ResourceAnalyzer::analyzeModifier(ModifierKind Kind, const Modifier &M) {
  // A modifier without a row in the table for this kind is taken for a data type, and
  // analyzeDataType() deals with it.
  const ModifierUse Use = findUse(Kind, M);
  if (!Use)
    return analyzeDataType(M);
  switch (Use.Row->Slot) {
  case Slot::K: // Part of the mnemonic, unless that contains it already.
    // Compares by address the operation of the written mnemonic with the one being analyzed. They
    // differ if an old spelling is analyzed again as another operation, for instance "ldc.1.k" as
    // "ldc.k", and just then the separate "k" is accepted.
    return &getOperation(getMnemonics()[S.Operation.Value].Operation) != &Op ||
           fail(M.Span, Messages::UnsupportedK);
  case Slot::Ignored:
    return check(M.Span, Kind == ModifierKind::Image
                             ? Messages::IgnoredGlobal
                             : Messages::IgnoredComponent);
  case Slot::Base:
    return analyzeBase(Use, M);
  case Slot::Offset:
  case Slot::VectorLength:
  case Slot::Length:
    return expectOneModifier(Use, M) && analyzeNumber(Kind, Use, M);
  case Slot::Component:
    if (!accepts(Attr::Component))
      return fail(M.Span, Messages::UnsupportedComponent);
    break;
  case Slot::Source2Mode:
    // The remainder is 3 for modes 3 and 7, so both the plain mode and its counterpart 4 higher
    // are reported.
    if (Kind == ModifierKind::Image && Use.Value % 4 == 3 &&
        !check(M.Span, Messages::ReservedMode))
      return false;
    break;
  default:
    break;
  }
  if (!expectOneModifier(Use, M) || !acceptModifier(Use, M))
    return false;
  encodeModifier(Use, M);
  return true;
}

bool ResourceAnalyzer::analyzeBase(ModifierUse Use, const Modifier &M) {
  // Bases that don't fit BaseLow need the wider field, which is used from Mk6 on.
  if (Use.Value > F::BaseLow.max() && A.Generation < Mk6)
    return fail(OnlyMk6, M.Span, Messages::NoHighBase);
  if (!expectOneModifier(Use, M))
    return false;
  // The order of the modifiers matters: the mode of source 2 has to be given before the base.
  if (!given(Slot::Source2Mode))
    return fail(M.Span, Messages::BaseBeforeMode);
  // Only recorded, because which field receives it is decided in encodeBaseAndOffset().
  recordModifier(Use, M);
  return true;
}

/// High bases use the same bits as the top of an offset.
bool ResourceAnalyzer::encodeBaseAndOffset() {
  const GivenModifier &Base = given(Slot::Base), &Offset = given(Slot::Offset);
  const bool IsHigh = Base.Value > F::BaseLow.max();
  // The limit depends on the base, so an offset that passed the test against 127 in
  // analyzeNumber() can still be refused here.
  const unsigned Max = IsHigh ? F::OffsetLow.max() : MaxOffset;
  if (Offset && given(Slot::VectorLength))
    return fail(Offset.M->Span, Messages::OffsetBesideVectorLength);
  if (Offset.Value > Max)
    return fail(Offset.M->Span, Messages::ImageOffsetOutOfRange, Max);
  if (Offset) {
    // The low bits go to OffsetLow and the rest to OffsetHigh. With a high base the rest is 0, as
    // the offset was limited to OffsetLow above.
    F::OffsetLow.set(Word, Offset.Value & F::OffsetLow.max());
    F::OffsetHigh.set(Word, Offset.Value >> F::OffsetLow.Width);
  }
  F::BaseHigh.set(Word, IsHigh);
  (IsHigh ? F::Base : F::BaseLow).set(Word, Base.Value);
  return true;
}

bool ResourceAnalyzer::analyzeNumber(ModifierKind Kind, ModifierUse Use,
                                     const Modifier &M) {
  constexpr unsigned MaxVectorLength = 16, MaxLength = 4, MaxConstants = 256;
  const bool IsLength = Use.Row->Slot == Slot::Length;
  if (!acceptModifier(Use, M))
    return false;
  if (Use.Row->Slot == Slot::Offset) {
    if (M.Number > MaxOffset)
      return fail(M.Span, Messages::ImageOffsetOutOfRange, MaxOffset);
    // The modifier's number becomes the slot's value. It is recorded without being encoded, as the
    // final limit is not known before the base is.
    Use.Value = M.Number;
    recordModifier(Use, M);
    return true;
  }
  // Tells whether the instruction has a place for the number. A length on an image access has one
  // only if the operation has the Length attribute.
  const bool IsPlaced =
      !IsLength || Kind == ModifierKind::Constants || accepts(Attr::Length);
  if (!IsPlaced && !check(M.Span, Messages::UnsupportedLength))
    return false;
  unsigned Max = MaxVectorLength;
  if (IsLength)
    Max = Kind == ModifierKind::Constants ? MaxConstants : MaxLength;
  // Zero is refused in each case. The upper limit is 16 for vector lengths, 256 for lengths of
  // loads to constants and 4 for other lengths.
  if (!M.Number || M.Number > Max)
    return fail(M.Span, Messages::LengthOutOfRange, Max);
  // Kept as written for analyzeResult(), which counts the destination registers; a length of 4 is
  // encoded as 3 below.
  if (IsLength)
    Length = M.Number;
  // Encoded lengths start from 0, vector lengths from 1.
  Use.Value = IsLength ? M.Number - 1 : M.Number;
  // A length without a place is still recorded, so that expectLength() finds it and a second one
  // can be noticed.
  if (IsPlaced)
    encodeModifier(Use, M);
  else
    recordModifier(Use, M);
  return true;
}

bool ResourceAnalyzer::expectLength() {
  return given(Slot::Length) || check(S.span(), Messages::NoLength);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool ResourceAnalyzer::analyzeResult(const Operand &O) {
  // The Component attribute tells loads from constant buffers apart from image accesses here. It
  // widens the accepted registers and changes the messages.
  const bool IsConstant = accepts(Attr::Component);
  const bool AcceptsDummy = accepts(Attr::ToDummy);
  if (!expectNoFlags(O, Messages::OnlyDestinationWithFlags))
    return false;
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongDestination,
                        IsConstant ? "a full register"
                                   : "a full-precision register"))
    return false;
  F::Dst.set(Word, getRegisterNumber(R));
  // Returns before the registers are counted: the dummy register is either accepted as it is or
  // refused.
  if (R.Type == RegisterType::Dummy)
    return AcceptsDummy || fail(Op.getSupport(Attr::ToDummy), O.Span,
                                IsConstant ? Messages::DummyDestination
                                           : Messages::ResultNotGeneral,
                                "");
  if (Op.get(Attr::OnlyUniform) &&
      (R.Type != RegisterType::UniformGpr || R.Width != Precision::Full))
    return fail(O.Span, Messages::WrongDestination, "a full uGPR");
  // Uniform registers are accepted as a destination just for loads from constant buffers.
  if (R.Type != RegisterType::Gpr &&
      (!IsConstant || R.Type != RegisterType::UniformGpr))
    return fail(O.Span, Messages::ResultNotGeneral,
                AcceptsDummy ? " or the dummy register" : "");
  // The length includes the named register: a length of 4 adds 3 to it.
  return countRegisterUse(R, Precision::Full, O.Span, Length - 1,
                          IsConstant ? "length count" : "");
}

bool ResourceAnalyzer::analyzeSource2(const Operand &O, StringRef NumberName) {
  enum { Number = 0, NumberWithBase = 4 };
  // Depends on begin() having read the modifiers, since the mode decides whether source 2 is a
  // number or a register.
  const unsigned Mode = given(Slot::Source2Mode).Value;
  if (!expectNoSourceFlags(O, 2))
    return false;
  if (Mode == Number || Mode == NumberWithBase) {
    const Optional<int64_t> Value = getNumber(O);
    if (!Value || !isUInt<8>(*Value))
      return fail(O.Span, Messages::WrongSource, 2, NumberName);
    // Numbers and registers share this field, and the mode tells which of them it holds.
    F::DstAddr.set(Word, *Value);
    return true;
  }
  constexpr const char *Needed = "a full GPR or uGPR";
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongSource, 2, Needed))
    return false;
  if (!R.isGeneral() || R.Width != Precision::Full)
    return fail(O.Span, Messages::WrongSourceRegister, 2, Needed);
  F::DstAddr.set(Word, getRegisterNumber(R));
  return countRegisterUse(R, Precision::Full, O.Span);
}

bool ResourceAnalyzer::expectFullSource1(Precision Width, TextSpan Span,
                                         const Message &M) {
  // Before Mk6, half-precision registers and literals are refused as source 1.
  return Width == Precision::Full || A.Generation == Mk6 ||
         fail(OnlyMk6, Span, M, 1, "full-precision");
}

/// Src1Imm marks an immediate, or an offset modifier if source 1 is a register.
void ResourceAnalyzer::encodeSource1(unsigned Value, Precision Width) {
  if (given(Slot::Offset))
    F::Src1Imm.set(Word, 1);
  F::Src1.set(Word, Value);
  // Mk6 encodes the width of source 1 here; older generations mark image
  // accesses.
  F::Flag21.set(Word, A.Generation == Mk6 ? Width == Precision::Full
                                          : accepts(Attr::Image));
}

bool ResourceAnalyzer::analyzeConstantOffset(const Operand &O,
                                             bool CountAsFull) {
  constexpr const char *Needed =
      "a GPR, uGPR, or an 8-bit unsigned integer immediate";
  if (const auto *L = O.as<Literal>()) {
    const Precision Width = L->Half ? Precision::Half : Precision::Full;
    // Src1Imm can't express both at once: beside an offset modifier it would no longer tell a
    // number from a register.
    if (given(Slot::Offset))
      return fail(O.Span, Messages::WrongSource, 1,
                  "a GPR or uGPR beside an offset modifier");
    // Just decimal literals from 0 to 255 pass; 256 needs a ninth bit, and negative values don't
    // fit either.
    if (L->Type != Literal::Decimal || !isUInt<8>(L->Value))
      return fail(O.Span, Messages::WrongSource, 1, Needed);
    F::Src1Imm.set(Word, 1);
    encodeSource1(L->Value, Width);
    return expectFullSource1(Width, O.Span, Messages::WrongSource);
  }
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongSource, 1, Needed))
    return false;
  if (!R.isGeneral())
    return fail(O.Span, Messages::WrongSource, 1, Needed);
  // The width is passed along because Mk6 stores it in the word; older generations have no bit for
  // it and reject half registers in the next step.
  encodeSource1(getRegisterNumber(R), R.Width);
  // Loads to the constant file count a half register as a full one, while loads to registers count
  // it with its own width.
  return expectFullSource1(R.Width, O.Span, Messages::WrongSource) &&
         countRegisterUse(R, CountAsFull ? Precision::Full : R.Width, O.Span);
}
