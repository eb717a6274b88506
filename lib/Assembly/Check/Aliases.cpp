//===- Aliases.cpp - Check register aliases -------------------------------===//
//
// An alias maps a register, or a component of a render target, to another
// register, a constant register or an immediate. One instruction can define
// aliases of consecutive registers.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"
#include "Assembly/Encode/Sources.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaSYNC;

namespace {
// Checks one alias instruction and encodes it into its word as it goes. Prefixes and modifiers
// come first, because they supply the repeat count and the width that operands are checked
// against. The destination follows, then the sources, the first of which decides whether the alias
// reads registers, constant registers or an immediate. Any step that returns false ends the
// analysis. An alias of a render target can finally add an output record to the object.
class AliasAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;
  bool analyze();

private:
  bool analyzePrefix(const Token<PrefixName> &Prefix);
  bool analyzeModifier(const Modifier &M);
  bool analyzeCount(ModifierUse Use, const Modifier &M);
  bool checkOperandCount();

  bool analyzeDst(const Operand &O);
  bool analyzeNumber(const Operand &O, const Literal &L);
  bool analyzeInteger(const Operand &O, const Literal &L);
  bool analyzeSource(unsigned Number);
  void encodeSource(unsigned Number, const RegisterOperand &R);
  void declareOutput();

  FlagNames Seen;
  // The number from an rpt prefix, or 0 without one. RepeatSpan is meaningful only if this isn't
  // 0.
  unsigned Repeat = 0;
  TextSpan RepeatSpan;
  // Set by the data type modifier, which analyze() requires before it looks at any operand.
  Precision Width = Precision::Full;
  // Set by source 0 and then binding for the later ones.
  bool ReadsConstants = false;
  unsigned DstComponent = 0; ///< The component that gets the alias.
};
} // namespace

bool AliasAnalyzer::analyze() {
  for (const Token<PrefixName> &Prefix : S.Prefixes)
    if (!analyzePrefix(Prefix))
      return false;
  for (const Modifier &M : S.Modifiers)
    if (!analyzeModifier(M))
      return false;
  // Has to precede the subtraction below, which would wrap around without operands.
  if (!checkOperandCount())
    return false;
  if (!given(Slot::DataType))
    return fail(S.span(), Messages::NoDataType);
  const unsigned NumSources = S.Operands.size() - 1;
  // The field holds the number of aliases minus one. Three source registers give 2, and so does an
  // immediate with (rpt2). The two forms can't be combined, since analyzeSource() rejects
  // registers after a repeat prefix.
  F::AliasCount.set(Word, Repeat ? Repeat : NumSources - 1);
  if (!analyzeDst(S.Operands[0]))
    return false;
  for (unsigned N = 0; N != NumSources; ++N)
    if (!analyzeSource(N))
      return false;
  // With a base object no output is added here.
  if (Op.get(Attr::ToTarget) && !A.HasBaseObject)
    declareOutput();
  return true;
}

/// Declares the component of the render target as an output: the shader never
/// writes it.
void AliasAnalyzer::declareOutput() {
  KGPUSymbolRecord Output = {};
  // Four components make up one render target: component 6 is in target 1, with mask 1 << 2 = 4.
  Output.Descriptor = DstComponent / 4;
  Output.OutputWord = 1 << DstComponent % 4;
  A.Object.Records.Outputs.push_back(Output);
}

//===----------------------------------------------------------------------===//
// Prefixes and modifiers
//===----------------------------------------------------------------------===//

bool AliasAnalyzer::analyzePrefix(const Token<PrefixName> &Prefix) {
  if (Prefix.Value == PrefixName::Ss)
    return analyzeWaits(Prefix, /*Once=*/true);
  if (Prefix.Value < PrefixName::Rpt1 || Prefix.Value > PrefixName::Rpt3)
    return analyzeCommonPrefix(Prefix);
  if (!expectOnce(Seen, Prefix.Span, Messages::RepeatedPrefix, "(rpt*)"))
    return false;
  // Depends on the enumerators from Rpt to Rpt3 being consecutive, so that Rpt2 gives 2.
  Repeat = unsigned(Prefix.Value) - unsigned(PrefixName::Rpt);
  RepeatSpan = Prefix.Span;
  return accepts(Attr::Repeat) || fail(Op.getSupport(Attr::Repeat), Prefix.Span,
                                       Messages::NoRepeatedAlias);
}

bool AliasAnalyzer::analyzeModifier(const Modifier &M) {
  const ModifierUse Use = findUse(ModifierKind::Alias, M);
  if (!Use)
    return fail(M.Span, Messages::UnknownModifier);
  if (!expectOneModifier(Use, M))
    return false;
  // The operation knows this modifier, but not in the selected generation. Testing that before
  // acceptModifier() allows a message that names the generation.
  if (Use.Row->Slot == Slot::NoHelper && Op.get(Attr::NoHelper) &&
      !accepts(Attr::NoHelper))
    return fail(Op.getSupport(Attr::NoHelper), M.Span, Messages::NoHelperYet,
                getArchitectureName(A.Generation));
  if (!acceptModifier(Use, M))
    return false;
  // The count is a number from the text, which needs a range check and a field of its own.
  if (Use.Row->Slot == Slot::Count)
    return analyzeCount(Use, M);
  encodeModifier(Use, M);
  if (Use.Row->Slot != Slot::DataType)
    return true;
  // f16 f32 u16 u32 s16 s32 b16 b32 i16 i32
  constexpr unsigned FirstInteger = 2, FirstBits = 6, FirstSigned = 8;
  // The 16-bit and 32-bit types alternate in the list, so odd values are the full ones: u32 is 3.
  const bool IsFull = Use.Value & 1;
  Width = IsFull ? Precision::Full : Precision::Half;
  F::AliasFull.set(Word, IsFull);
  // True for u16 to s32 and for i16 and i32. The types b16 and b32 are left out here, but
  // analyzeInteger() sets the field for them if the source is an integer immediate.
  F::AliasInteger.set(Word,
                      (Use.Value >= FirstInteger && Use.Value < FirstBits) ||
                          Use.Value >= FirstSigned);
  return true;
}

bool AliasAnalyzer::analyzeCount(ModifierUse Use, const Modifier &M) {
  // Checked before encoding, so that the number fits its field.
  if (M.Number > F::AliasGroup.max())
    return fail(M.Span, Messages::AliasCountOutOfRange);
  encodeModifier(Use, M);
  F::AliasGroup.set(Word, M.Number);
  return true;
}

bool AliasAnalyzer::checkOperandCount() {
  const unsigned Count = S.Operands.size();
  TextSpan Span = S.Operation.Span;
  if (Count)
    Span.extend(S.Operands.back().Span);
  // Operations that accept a repeat take one destination and one to four sources; the others take
  // exactly one source.
  if (accepts(Attr::Repeat))
    return (Count >= 2 && Count <= 5) ||
           fail(Span, Messages::NotTwoToFiveOperands, Count);
  return Count == 2 || fail(Span, Messages::NotTwoAliasOperands, Count);
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool AliasAnalyzer::analyzeDst(const Operand &O) {
  if (!expectNoFlags(O, Messages::OnlyDestinationWithFlags))
    return false;
  const auto *Named = O.as<AsmRegister>();
  // Asks whether the operation has the attribute at all, whatever its value.
  const bool ToTarget = Op.get(Attr::ToTarget).hasValue();
  RegisterOperand R;
  if (!Named)
    return ToTarget ? fail(O.Span, Messages::NoRenderTarget)
                    : fail(O.Span, Messages::NoAliasRegister, getName(Width));
  // Render targets are exempt from the width comparison. For registers, a mismatch ends the
  // analysis only if check() returns false.
  if (!ToTarget && getPrecision(Named->Type) != Width &&
      !check(O.Span, Messages::WrongAliasWidth, getName(Width)))
    return false;
  if (!getRegister(*Named, O.Span, R))
    return false;
  F::Dst.set(Word, getRegisterNumber(R));
  // declareOutput() reads this after all sources have passed.
  DstComponent = R.Index;
  if (ToTarget)
    return R.Type == RegisterType::RenderTarget ||
           fail(O.Span, Messages::NoRenderTarget);
  return R.isGeneral() || fail(O.Span, Messages::AliasNotGeneral);
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

bool AliasAnalyzer::analyzeSource(unsigned Number) {
  const Operand &O = S.Operands[1 + Number];
  const unsigned NumSources = S.Operands.size() - 1;
  if (!expectNoFlags(O, Messages::OnlySourceWithFlags))
    return false;
  // A literal is valid only as source 0. Later ones fall through to the error for a source that
  // isn't a register.
  if (const auto *L = O.as<Literal>(); L && !Number)
    return analyzeNumber(O, *L);
  const auto *Named = O.as<AsmRegister>();
  if (!Named)
    return Number ? fail(O.Span, Messages::WrongAliasSource, Number)
                  : fail(O.Span, Messages::NoAliasSource);
  // Repeat prefixes are for immediates; consecutive registers have to be listed one by one.
  if (Repeat)
    return fail(RepeatSpan, Messages::RepeatedAliasRegister, Repeat);
  if (getPrecision(Named->Type) != Width &&
      !check(O.Span, Messages::WrongAliasSourceWidth, Number, getName(Width)))
    return false;
  RegisterOperand R;
  if (!getRegister(*Named, O.Span, R))
    return false;
  const bool IsConstant = R.Type == RegisterType::Constant;
  if (!Number) {
    ReadsConstants = IsConstant;
    // At most two constant registers fit into one instruction, compared with four general ones.
    if (IsConstant && NumSources > 2)
      return fail(O.Span, Messages::TooManyConstants, NumSources);
    if (!IsConstant && !R.isGeneral())
      return fail(O.Span, Messages::AliasSourceNotGeneral);
  }
  // The word has a single flag for the kind of source, so all sources have to be of the kind of
  // source 0.
  if (ReadsConstants ? !IsConstant : !R.isGeneral())
    return fail(O.Span, Messages::MixedAliasSources, Number,
                ReadsConstants ? "constant register" : "uGPR or GPR");
  encodeSource(Number, R);
  return true;
}

void AliasAnalyzer::encodeSource(unsigned Number, const RegisterOperand &R) {
  if (!ReadsConstants) {
    F::AliasRegisters[Number].set(Word, getRegisterNumber(R));
    return;
  }
  F::AliasConstant.set(Word, 1);
  // Constant registers are encoded by their index, unlike general ones, which use
  // getRegisterNumber().
  F::AliasConstants[Number].set(Word, R.Index);
}

bool AliasAnalyzer::analyzeNumber(const Operand &O, const Literal &L) {
  const bool IsFull = Width == Precision::Full;
  // An immediate has to be the only source, as a repeat prefix rather than a list extends it to
  // more registers.
  if (S.Operands.size() > 2)
    return fail(O.Span, Messages::NumberBesideSources);
  F::AliasImmediate.set(Word, 1);
  if (L.Type == Literal::Decimal)
    return analyzeInteger(O, L);
  // Both flags being equal means a mismatch: a half literal with a full type, or the reverse.
  if (L.Half == IsFull &&
      !check(O.Span, Messages::WrongAliasNumberWidth, getName(Width)))
    return false;
  if (L.Type == Literal::Hexadecimal)
    return fail(O.Span, Messages::HexadecimalAlias);
  uint32_t Bits = L.Value;
  if (L.Type == Literal::Named) {
    // The bits of a named value depend on the width, and not every name has an encoding.
    const auto Named = getSpecialFloat(NamedFloat(L.Value), IsFull);
    if (!Named)
      return fail(O.Span, Messages::UnsupportedNamedFloat);
    Bits = *Named;
  }
  F::AliasValue.set(Word, Bits);
  return true;
}

bool AliasAnalyzer::analyzeInteger(const Operand &O, const Literal &L) {
  constexpr unsigned FirstBits = 6, EndBits = 8;
  const bool IsFull = Width == Precision::Full;
  const int64_t Value = L.Value;
  if (L.Half == IsFull &&
      !check(O.Span, Messages::IgnoredAliasWidth, getName(Width)))
    return false;
  // Keeps the low bits and extends their sign, so that the comparison at the end shows whether
  // anything changed. For a 16-bit type, 40000 becomes -25536 and is reported, while -1 stays as
  // it is.
  const int64_t Truncated = SignExtend64(Value, IsFull ? 32 : 16);
  // The cast to uint16_t removes the extended sign bits, so a half value sets no bits above the
  // low 16.
  F::AliasValue.set(Word, IsFull ? uint32_t(Truncated) : uint16_t(Truncated));
  // For an integer immediate, b16 and b32 mean integers.
  const unsigned Type = given(Slot::DataType).Value;
  if (Type >= FirstBits && Type < EndBits)
    F::AliasInteger.set(Word, 1);
  return Truncated == Value || check(O.Span, Messages::AliasNumberOutOfRange,
                                     IsFull ? 32 : 16, Truncated);
}

bool llvm::KGPU::Asm::analyze_alias(AsmAnalyzer &A, const AsmInstruction &S,
                                    ShaderInstruction &I) {
  return AliasAnalyzer(A, S, I).analyze();
}
