//===- Synchronisation.cpp - Check barriers, fences and cache control -----===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaSYNC;

namespace {
// Checks the statements for barriers, fences, cache control and sleeping, and sets their fields in
// the instruction word. analyze() goes through the prefixes, then the modifiers, then the
// operands, and stops at the first step that returns false. The modifiers share the record of
// filled slots, so completeModifiers() can run only after the last of them: it demands the
// required ones and fills in the defaults of a fence. What an operation accepts depends on its
// attributes, and only one with a mask takes an operand.
class SYNCAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;
  bool analyze();

private:
  bool analyzeModifier(const Modifier &M);
  bool analyzeNumber(ModifierUse Use, const Modifier &M);
  bool completeModifiers();
  bool analyzeMask(const Operand &O);

  // Set by the first bare number of an operation with a credit, so that the next one is taken as
  // the block ID.
  bool HasCredit = false;
};
} // namespace

bool SYNCAnalyzer::analyze() {
  for (const Token<PrefixName> &Prefix : S.Prefixes)
    if (!(Prefix.Value == PrefixName::Ss ? analyzeWaits(Prefix, /*Once=*/true)
                                         : analyzeCommonPrefix(Prefix)))
      return false;
  for (const Modifier &M : S.Modifiers)
    if (!analyzeModifier(M))
      return false;
  if (!completeModifiers())
    return false;
  const unsigned Count = S.Operands.size();
  // Without a mask, an empty operand list is the only valid one; the count is tested before the
  // first operand is read.
  if (!Op.get(Attr::Mask))
    return !Count || fail(S.Operands[0].Span, Messages::NoOperands);
  return Count == 1 ? analyzeMask(S.Operands[0])
                    : fail(S.span(), Messages::NotOneOperand, Count);
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool SYNCAnalyzer::analyzeModifier(const Modifier &M) {
  ModifierUse Use;
  // The words of the sleep table take precedence for an operation with a sleep period; a word not
  // found there is looked up in the general table.
  if (Op.get(Attr::SleepPeriod))
    Use = findUse(ModifierKind::Sleep, M);
  if (!Use)
    Use = findUse(ModifierKind::Synchronisation, M);
  if (!Use)
    return fail(M.Span, Messages::UnknownModifier);
  const Slot ModSlot = Use.Row->Slot;
  if (ModSlot == Slot::BlockID)
    return analyzeNumber(Use, M);
  // "l" has several meanings: there is no message for a single one.
  if (ModSlot == Slot::MemoryLayer && !Use.Value && !Op.get(Attr::Fence))
    return fail(M.Span, Messages::UnknownModifier);
  // Value 0 of this slot needs an attribute of its own, so it gets a specific message before the
  // general tests.
  if (ModSlot == Slot::WaveGroupType && !Use.Value && !Op.get(Attr::Registers))
    return fail(M.Span, Messages::UnsupportedModifier, "support VGPR modifier");
  if (!expectOneModifier(Use, M) || !acceptModifier(Use, M))
    return false;
  encodeModifier(Use, M);
  return true;
}

/// Handles a bare number: a block ID, or the credit if the operation has both
/// and this is the first number.
bool SYNCAnalyzer::analyzeNumber(ModifierUse Use, const Modifier &M) {
  constexpr uint64_t Max = F::BlockID.max();
  // The credit isn't recorded in a slot. Of the numbers 5 and 2, 5 becomes the credit and 2 can
  // still fill the slot of the block ID.
  if (Op.get(Attr::Credit) && !HasCredit) {
    HasCredit = true;
    F::Rate3.set(Word, M.Number & Max);
    return M.Number <= Max || fail(M.Span, Messages::CreditOutOfRange);
  }
  if (!expectOneModifier(Use, M))
    return false;
  if (!accepts(Attr::BlockID) &&
      !check(Op.getSupport(Attr::BlockID), M.Span, Messages::NoBlockID))
    return false;
  if (M.Number > Max)
    return fail(M.Span, Messages::BlockIDOutOfRange);
  // The value of a bare number is in the modifier, not in the table, so it is copied to where
  // encodeModifier() expects it.
  Use.Value = M.Number;
  encodeModifier(Use, M);
  return true;
}

bool SYNCAnalyzer::completeModifiers() {
  enum { Read = 1, Write = 2 };
  if (Op.get(Attr::SleepPeriod) && !given(Slot::SleepPeriod))
    return fail(S.span(), Messages::NoSleepPeriod);
  if (Op.get(Attr::CacheLevel) && !given(Slot::CacheLevel))
    return fail(S.span(), Messages::NoCacheLevel);
  if (!Op.get(Attr::Fence))
    return true;
  // A fence without these modifiers gets layer flag 1 and both accesses, Read | Write = 3.
  if (!given(Slot::MemoryLayer))
    F::MemTypeFlag.set(Word, 1);
  if (!given(Slot::Accesses))
    F::SyncAttr.set(Word, Read | Write);
  return true;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool SYNCAnalyzer::analyzeMask(const Operand &O) {
  const uint64_t Max = F::Mask.max();
  if (!expectNoFlags(O, Messages::OnlySourceWithFlags))
    return false;
  const auto *L = O.as<Literal>();
  if (!L || !L->isInteger() || !isUInt<32>(L->Value))
    return fail(O.Span, Messages::MaskNoNumber);
  // A value that fits 32 bits but not the field loses its upper bits, and the message shows what
  // is left. Wider values have failed above.
  F::Mask.set(Word, L->Value & Max);
  return L->Value <= Max ||
         check(O.Span, Messages::QueueMaskOutOfRange, L->Value & Max);
}

bool llvm::KGPU::Asm::analyze_sync(AsmAnalyzer &A, const AsmInstruction &S,
                                   ShaderInstruction &I) {
  return SYNCAnalyzer(A, S, I).analyze();
}
