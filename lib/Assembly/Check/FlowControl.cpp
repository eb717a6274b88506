//===- FlowControl.cpp - Check control-flow instructions ------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaFLOW;

namespace {
// Checks branches, kills and other flow instructions and encodes them into the instruction word.
// The three entry points differ only in the operands they expect: each runs begin() for prefixes
// and modifiers, then tests the operand count, then handles predicates and the target. Each step
// writes its bits through Word and returns false at the first error, which ends the statement.
// Labels that aren't defined yet go to the shared References list, to be resolved at the end of
// the text.
class FLOWAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;
  bool analyze();
  bool analyzeConditional();
  bool analyzeKill();

private:
  bool begin();
  bool analyzePrefix(const Token<PrefixName> &Prefix);
  bool analyzeHint(const Token<PrefixName> &Prefix);
  bool analyzeNopFlag(const Token<PrefixName> &Prefix);
  bool analyzeRepeat(const Token<PrefixName> &Prefix);
  bool analyzeModifiers();
  bool analyzeClusterWidth(ModifierUse Use, const Modifier &M);
  bool analyzeStateBit(const Modifier &M);

  bool analyzeOptionalTarget();
  bool analyzeTarget(const Operand &O);
  bool analyzeLabel(const Operand &O, const Identifier &Label);
  bool analyzePredicate(unsigned Number);

  // Flow prefixes seen so far, together with the marker "old hint". The base class tracks (sy),
  // (jp) and (ss) in a list of its own.
  FlagNames Seen;
};
} // namespace

bool FLOWAnalyzer::begin() {
  for (const Token<PrefixName> &Prefix : S.Prefixes)
    if (!analyzePrefix(Prefix))
      return false;
  return analyzeModifiers();
}

bool FLOWAnalyzer::analyze() {
  if (!begin())
    return false;
  const unsigned Count = S.Operands.size();
  // Asks whether the operation takes an optional target in any generation; analyzeOptionalTarget()
  // then looks at the current one.
  if (Op.get(Attr::OptionalTarget))
    return analyzeOptionalTarget();
  // Without a target attribute, the instruction must have no operands at all.
  if (!Op.get(Attr::Target))
    return !Count || fail(S.span(), Messages::FlowWithOperands, Count);
  return Count == 1 ? analyzeTarget(S.Operands[0])
                    : fail(S.span(), Messages::NotOneTarget, Count);
}

bool FLOWAnalyzer::analyzeConditional() {
  if (!begin())
    return false;
  // Conditional operations must have this attribute in the table, because it is dereferenced
  // without a test.
  const unsigned NumPredicates = *Op.get(Attr::Predicates);
  if (S.Operands.size() != NumPredicates + 1)
    return fail(S.span(),
                NumPredicates == 1 ? Messages::NotPredicateAndTarget
                                   : Messages::NotTwoPredicatesAndTarget,
                S.Operands.size());
  // The count was checked above, so the target is the operand right after the predicates: with two
  // predicates there are three operands, and the target has index 2.
  return analyzePredicate(0) && (NumPredicates == 1 || analyzePredicate(1)) &&
         analyzeTarget(S.Operands.back());
}

bool FLOWAnalyzer::analyzeKill() {
  // The count is tested first because analyzePredicate(0) indexes the operand list.
  return begin() &&
         (S.Operands.size() == 1 ||
          fail(S.span(), Messages::NotOnePredicate, S.Operands.size())) &&
         analyzePredicate(0);
}

//===----------------------------------------------------------------------===//
// Prefixes
//===----------------------------------------------------------------------===//

bool FLOWAnalyzer::analyzePrefix(const Token<PrefixName> &Prefix) {
  switch (Prefix.Value) {
  case PrefixName::Ss:
    return analyzeWaits(Prefix, /*Once=*/true);
  case PrefixName::Fb:
  case PrefixName::Tb:
  case PrefixName::Fl:
  case PrefixName::Tl:
    return analyzeHint(Prefix);
  case PrefixName::Eq:
  case PrefixName::Eolm:
  case PrefixName::Eogm:
  case PrefixName::Eostsc:
    return analyzeNopFlag(Prefix);
  default:
    // Relies on the order of the enumeration: Rpt and the counted repeats must come after all
    // other prefixes, or those would be taken for repeats.
    return Prefix.Value >= PrefixName::Rpt ? analyzeRepeat(Prefix)
                                           : analyzeCommonPrefix(Prefix);
  }
}

bool FLOWAnalyzer::analyzeRepeat(const Token<PrefixName> &Prefix) {
  if (accepts(Attr::WaveHints)) // The hints use its bits.
    return fail(Prefix.Span, Messages::NoRepeat);
  if (!expectRepeatCount(Prefix))
    return false;
  // The distance from Rpt is the count, so the third enumerator after it gives 3. A bare (rpt) has
  // distance 0 and is raised to 1.
  const uint64_t Count = std::max(1, int(Prefix.Value) - int(PrefixName::Rpt));
  Word |= Count << F::NopCount.First;
  // All counts share one name, so (rpt2) after (rpt3) is a repetition as well.
  return expectOnce(Seen, Prefix.Span, Messages::RepeatedPrefix, "(rpt*)");
}

/// Handles hints about the likely direction of a branch: (tl) to its target,
/// (fl) past it. (fb) and (tb) are their deprecated names.
bool FLOWAnalyzer::analyzeHint(const Token<PrefixName> &Prefix) {
  // Separate bits of one field, so (tl) and (fl) on the same instruction combine to 3.
  enum { ToTarget = 1, Falls = 2 };
  const bool IsOld =
      Prefix.Value == PrefixName::Fb || Prefix.Value == PrefixName::Tb;
  const bool Goes =
      Prefix.Value == PrefixName::Fb || Prefix.Value == PrefixName::Tl;
  // The new spelling, also for the old prefixes: (fb) maps to (tl), and (tb) to (fl).
  const StringRef Name = Goes ? "(tl)" : "(fl)";
  if (IsOld) {
    // An old hint clashes with any earlier hint, old or new. The options can reduce that to a
    // warning, and then the check goes on.
    for (StringRef Earlier : {"old hint", "(tl)", "(fl)"})
      if (is_contained(Seen, Earlier) &&
          !check(Prefix.Span, Messages::RepeatedPrefix, "Dynamic wave hint"))
        return false;
  } else {
    if (!expectOnce(Seen, Prefix.Span, Messages::RepeatedPrefix, Name))
      return false;
    // A new hint after an old one is a plain error that the options can't soften.
    if (is_contained(Seen, "old hint"))
      return fail(Prefix.Span, Messages::OldAndNewHint, Name);
  }
  if (!accepts(Attr::WaveHints))
    return fail(Op.getSupport(Attr::WaveHints), Prefix.Span,
                Messages::NoWaveHints);
  Word |= uint64_t(Goes ? ToTarget : Falls) << F::WavePairSplit.First;
  if (!IsOld)
    return true;
  // Lets later hints notice this one, whichever of the two old spellings it had.
  Seen.push_back("old hint");
  return check(Prefix.Span, Messages::OldHint, Goes ? "(fb)" : "(tb)", Name);
}

bool FLOWAnalyzer::analyzeNopFlag(const Token<PrefixName> &Prefix) {
  struct KnownFlag {
    PrefixName Prefix;
    StringRef Name;
    // The attribute that the operation must have in the current generation for the flag to be
    // allowed.
    Attr Needed;
    BitField Field;
  };
  static constexpr KnownFlag Flags[] = {
      {PrefixName::Eq, "(eq)", Attr::Eq, F::NopFlag48},
      {PrefixName::Eolm, "(eolm)", Attr::Eolm, F::NopFlags[0]},
      {PrefixName::Eogm, "(eogm)", Attr::Eogm, F::NopFlags[1]},
      {PrefixName::Eostsc, "(eostsc)", Attr::Eostsc, F::NopFlags[2]}};
  // The result is dereferenced without a test for the end, so each prefix that analyzePrefix()
  // sends here needs a row in the table.
  const KnownFlag &Flag = *find_if(
      Flags, [&](const KnownFlag &K) { return K.Prefix == Prefix.Value; });
  if (!expectOnce(Seen, Prefix.Span, Messages::RepeatedPrefix, Flag.Name))
    return false;
  if (!accepts(Flag.Needed))
    return fail(Op.getSupport(Flag.Needed), Prefix.Span,
                Messages::UnsupportedFlowFlag, Flag.Name);
  Flag.Field.set(Word, 1);
  return true;
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool FLOWAnalyzer::analyzeModifiers() {
  for (const Modifier &M : S.Modifiers) {
    const ModifierUse Use = findUse(ModifierKind::Flow, M);
    if (!Use)
      return fail(M.Span, Messages::UnknownModifier);
    // The repetition test must run before encodeModifier(), which records the modifier; otherwise
    // each modifier would find itself. A slot other than ClusterWidth is treated as a state bit,
    // so a new kind of flow modifier needs its own branch.
    if (!acceptModifier(Use, M) || !expectOneModifier(Use, M) ||
        !(Use.Row->Slot == Slot::ClusterWidth ? analyzeClusterWidth(Use, M)
                                              : analyzeStateBit(M)))
      return false;
    encodeModifier(Use, M);
  }
  return true;
}

bool FLOWAnalyzer::analyzeClusterWidth(ModifierUse Use, const Modifier &M) {
  // Indexed by the modifier's value, so the order has to match the values in the modifier table.
  static constexpr Attr Widths[] = {Attr::W2, Attr::W4, Attr::W8, Attr::W16,
                                    Attr::W32};
  const Attr Width = Widths[Use.Value];
  // Also protects the subtraction below: a w2 that the operation doesn't accept ends here and
  // can't wrap around below zero.
  if (!accepts(Width))
    return fail(Op.getSupport(Width), M.Span, Messages::NoClusterWidth);
  // Without w2, the encoding starts at w4.
  F::Src0Comp.set(Word, Use.Value - (Op.get(Attr::W2) ? 0 : 1));
  return true;
}

bool FLOWAnalyzer::analyzeStateBit(const Modifier &M) {
  const uint64_t Max = F::ConstIdx.max();
  // Only the low bits that fit are stored. If the options make a larger number a warning, the
  // instruction keeps this reduced number.
  F::ConstIdx.set(Word, M.Number & Max);
  return M.Number <= Max || check(M.Span, Messages::NoSuchStateBit, M.Number);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool FLOWAnalyzer::analyzeOptionalTarget() {
  const unsigned Count = S.Operands.size();
  const bool IsAccepted = accepts(Attr::OptionalTarget);
  // Leaving out the target is fine in every generation, so support matters only once there is an
  // operand.
  if (!Count)
    return true;
  // The message depends on the generation: where no target is supported, the text is told that it
  // may have no operands.
  if (Count > 1)
    return fail(S.span(),
                IsAccepted ? Messages::NotOneOptionalTarget
                           : Messages::FlowWithOperands,
                Count);
  return IsAccepted ? analyzeTarget(S.Operands[0])
                    : fail(Op.getSupport(Attr::OptionalTarget),
                           S.Operands[0].Span, Messages::UnsupportedTarget);
}

bool FLOWAnalyzer::analyzeTarget(const Operand &O) {
  if (!expectNoFlags(O, Messages::TargetWithFlags))
    return false;
  if (const auto *Offset = O.as<PlainInteger>()) {
    const int64_t Value = Offset->Value;
    // Keeps the low 32 bits in two's complement, so -1 becomes 0xFFFFFFFF. A value beyond 32 bits
    // is reported next, with the shortened number in the message.
    F::Target.set(Word, uint32_t(Value));
    return isInt<32>(Value) ||
           check(O.Span, Messages::TargetOutOfRange, int32_t(Value));
  }
  const auto *L = O.as<Literal>();
  // A decimal literal is read as an offset that lacks its mark. It is encoded before the report so
  // that the word is complete if this is just a warning.
  if (L && L->Type == Literal::Decimal && !L->Half) {
    F::Target.set(Word, uint32_t(L->Value));
    return check(O.Span, Messages::TargetWithoutMark, int64_t(L->Value));
  }
  if (const auto *Label = O.as<Identifier>())
    return analyzeLabel(O, *Label);
  return fail(O.Span, Messages::NoTarget,
              Op.get(Attr::ToPC) ? " or PCReg" : "");
}

bool FLOWAnalyzer::analyzeLabel(const Operand &O, const Identifier &Label) {
  // This name, in any case, means a jump to an address in a register. It is tested before labels,
  // so a label of that name can't be a target here.
  if (Label.Name.equals_insensitive("pcreg")) {
    F::ToRegister.set(Word, 1);
    return Op.get(Attr::ToPC) || fail(O.Span, Messages::NoTargetInRegister);
  }
  I.Target = Label.Name;
  // A label defined above needs no later check. A forward reference is kept with its position, so
  // that an error can point at this use.
  if (!A.Object.Labels.count(Label.Name))
    A.References.push_back({Label.Name, O.Span});
  return true;
}

bool FLOWAnalyzer::analyzePredicate(unsigned Number) {
  const Operand &O = S.Operands[Number];
  // Hides the member of the same name on purpose of scope: each predicate has its own list, so
  // inverting both sources is no repetition.
  FlagNames Seen;
  for (const OperandModifierToken &Flag : O.Modifiers) {
    if (Flag.Name != OperandModifier::Invert)
      return fail(Flag.Span, Messages::UnknownPredicateFlag);
    if (!expectOnce(Seen, Flag.Span, Messages::RepeatedSourceFlag, "Inversion"))
      return false;
  }
  const auto *Named = O.as<AsmRegister>();
  RegisterOperand R;
  if (!Named)
    return fail(O.Span, Messages::NoPredicate);
  // Rejects a register that isn't valid before its type and index are used.
  if (!getRegister(*Named, O.Span, R))
    return false;
  if (R.Type != RegisterType::Predicate)
    return fail(O.Span, Messages::NoPredicate);
  (Number ? F::Src1Comp : F::Src0Comp).set(Word, R.Index);
  (Number ? F::Src1Neg : F::Src0Neg).set(Word, !Seen.empty());
  return true;
}

bool llvm::KGPU::Asm::analyze_flow(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  return FLOWAnalyzer(A, S, I).analyze();
}

bool llvm::KGPU::Asm::analyze_conditional(AsmAnalyzer &A,
                                          const AsmInstruction &S,
                                          ShaderInstruction &I) {
  return FLOWAnalyzer(A, S, I).analyzeConditional();
}

bool llvm::KGPU::Asm::analyze_kill(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  return FLOWAnalyzer(A, S, I).analyzeKill();
}
