//===- InstructionAnalyzer.cpp - Base class of instruction checks ---------===//

#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

//===----------------------------------------------------------------------===//
// Diagnostics
//===----------------------------------------------------------------------===//

bool InstructionAnalyzer::report(ArchitectureSupport Support, TextSpan Span,
                                 const Message &M,
                                 ArrayRef<std::string> Arguments,
                                 bool CanWarn) {
  // Both the caller and the options have to agree to a warning. The result is true only then,
  // which is how check() lets an analysis go on while fail() stops it.
  const bool IsWarning =
      CanWarn && A.Options.TreatAsWarning.test(unsigned(M.Code));
  DiagnosticValue D = makeDiagnostic(
      Span, IsWarning ? DiagnosticType::Warning : DiagnosticType::Error, M,
      Op.Name, Arguments);
  // An empty range, with First above Last, means that there is nothing to say about generations.
  if (Support.First <= Support.Last) {
    // Last + 1 is at most the current generation here, so it still has a name. If support ends
    // with Mk4, the note for a later generation says that it was removed in Mk5 (Lx5).
    if (A.Generation > Support.Last)
      D.Notes.push_back("This used to be supported, but was removed in " +
                        getArchitectureName(Support.Last + 1) + ".");
    if (A.Generation < Support.First)
      D.Notes.push_back("Support for this was added in " +
                        getArchitectureName(Support.First) +
                        ". Consider updating your `dcl_archtype` declaration.");
  }
  (IsWarning ? A.Warnings : A.Errors).push_back(std::move(D));
  return IsWarning;
}

bool InstructionAnalyzer::expectOnce(FlagNames &Seen, TextSpan Span,
                                     const Message &M, StringRef Name) {
  // Names are compared by their text. A repeated one isn't added again, and the result then
  // depends on whether the options allow a warning.
  if (is_contained(Seen, Name))
    return check(Span, M, Name);
  Seen.push_back(Name);
  return true;
}

bool InstructionAnalyzer::expectNoSourceFlags(const Operand &O,
                                              unsigned Number) {
  return expectNoFlags(O, Messages::SourceWithFlags, Number);
}

//===----------------------------------------------------------------------===//
// Prefixes
//===----------------------------------------------------------------------===//

bool InstructionAnalyzer::analyzeCommonPrefix(const Token<PrefixName> &Prefix) {
  const bool IsSync = Prefix.Value == PrefixName::Sy;
  // Derived classes pass on the prefixes they don't handle themselves, so this is where an
  // unsuitable one is finally refused.
  if (!IsSync && Prefix.Value != PrefixName::Jp)
    return fail(Prefix.Span, Messages::UnsupportedPrefix);
  (IsSync ? CInstrIsa::Sync : CInstrIsa::JoinPoint).set(Word, 1);
  return expectOnce(SeenPrefixes, Prefix.Span, Messages::RepeatedPrefix,
                    IsSync ? "(sy)" : "(jp)");
}

bool InstructionAnalyzer::analyzeCommonPrefixes() {
  // Stops at the first prefix that fails, so one statement doesn't collect several prefix errors.
  return all_of(S.Prefixes, [&](const Token<PrefixName> &Prefix) {
    return analyzeCommonPrefix(Prefix);
  });
}

bool InstructionAnalyzer::analyzeWaits(const Token<PrefixName> &Prefix,
                                       bool Once) {
  // Anything but (ul) is encoded as (ss), so callers must pass only these two.
  const bool IsUnlock = Prefix.Value == PrefixName::Ul;
  (IsUnlock ? CInstrIsa::Unlock : CInstrIsa::SyncShort).set(Word, 1);
  return !Once ||
         expectOnce(SeenPrefixes, Prefix.Span, Messages::RepeatedPrefix,
                    IsUnlock ? "(ul)" : "(ss)");
}

bool InstructionAnalyzer::expectRepeatCount(const Token<PrefixName> &Prefix) {
  // A repeat with a count passes without a report, and so does any other prefix.
  return Prefix.Value != PrefixName::Rpt ||
         check(Prefix.Span, Messages::RepeatWithoutCount);
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

InstructionAnalyzer::ModifierUse
InstructionAnalyzer::findUse(ModifierKind Kind, const Modifier &M) {
  const auto &Use = getModifierWords()[M.Name].Uses[unsigned(Kind)];
  // The same word can have a meaning for one kind of instruction and none for another. The empty
  // result tests as false, and callers must check it before they use Row.
  if (!Use.Row)
    return {};
  return {&getModifierRow(Use.Row), Use.Value};
}

bool InstructionAnalyzer::acceptModifier(ModifierUse Use, const Modifier &M) {
  const Attr Needed = Use.Row->Attribute;
  // A modifier without a needed attribute is accepted by each operation that has a use for it.
  return Needed == Attr::None || accepts(Needed) ||
         fail(Op.getSupport(Needed), M.Span, Messages::UnsupportedModifier,
              Use.Row->Refusal);
}

bool InstructionAnalyzer::expectOneModifier(ModifierUse Use,
                                            const Modifier &M) {
  // Looks at the slot, not the word, so two different modifiers that fill the same slot also count
  // as a repetition.
  return !given(Use.Row->Slot) ||
         check(M.Span, Messages::RepeatedModifier, Use.Row->Repetition);
}

void InstructionAnalyzer::encodeModifier(ModifierUse Use, const Modifier &M) {
  recordModifier(Use, M);
  unsigned Value = Use.Value;
  // Splits the value over the fields, with the lowest bits in the last one. With widths 1 and 2,
  // the value 5 puts 1 into the last field and the remaining 1 into the first. Fields of width
  // zero are unused entries.
  for (BitField Field : reverse(Use.Row->Fields))
    if (Field.Width) {
      Field.set(Word, Value & Field.max());
      Value >>= Field.Width;
    }
}
