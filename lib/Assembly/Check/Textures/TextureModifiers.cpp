//===- TextureModifiers.cpp - Check modifiers of texture instructions -----===//

#include "Assembly/Check/Textures/TEXAnalyzer.h"
#include "Formats/HardwareOpcodes.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaTEX;

// Checks the modifiers of a texture instruction in two passes. The first takes them in the order
// of the statement: analyzeModifier() finds the slot of each, sends data types, bare numbers and
// bases to their own handlers, and tests, records and encodes the others. The second,
// completeModifiers(), runs only if the first succeeds and deals with what can't be known earlier,
// such as missing modifiers and fields shared by several slots. Both communicate through given(),
// which returns the modifier recorded for a slot.
bool TEXAnalyzer::analyzeModifiers() {
  return all_of(S.Modifiers,
                [&](const Modifier &M) { return analyzeModifier(M); }) &&
         completeModifiers();
}

static StringRef getIgnoredName(Slot ModSlot) {
  switch (ModSlot) {
  case Slot::Offset:
    return "offset enabled modifier (.o)";
  case Slot::Shadow:
    return "shadow map modifier (.s)";
  case Slot::Untyped:
    return "untyped mode modifier (.v)";
  // Stands for the 3D slot, the only other one that isIgnored() lists; a slot added there needs a
  // case here.
  default:
    return "3D modifier (.3d)";
  }
}

bool TEXAnalyzer::analyzeModifier(const Modifier &M) {
  const ModifierUse Use = findUse(ModifierKind::Texture, M);
  if (!Use)
    return fail(M.Span, Messages::UnknownModifier);
  switch (Use.Row->Slot) {
  case Slot::DataType:
    return analyzeTypeModifier(Use, M);
  case Slot::Index:
    return analyzeIndex(Use, M);
  case Slot::Base:
    return analyzeBase(Use, M);
  default:
    break;
  }
  // The modifier isn't recorded until these tests have passed, so isCompatible() sees only the
  // ones before it.
  if (!isAccepted(Use, M) || !isCompatible(Use, M) ||
      !expectOneModifier(Use, M))
    return false;
  if (isIgnored(Use)) {
    // Recorded with the value 0 and not encoded. Tests of the slot's Value, as for .lodz or .s34,
    // therefore treat it as absent, while tests for its presence still find it.
    recordModifier({Use.Row, 0}, M);
    return check(M.Span, Messages::IgnoredTextureModifier,
                 getIgnoredName(Use.Row->Slot));
  }
  encodeModifier(Use, M);
  // For these operations the modifier is encoded as usual, but reported with the modes it may
  // conflict with.
  if (Use.Row->Slot != Slot::Clp || !Op.get(Attr::CompatibleClp))
    return true;
  return check(M.Span, Messages::CompatibleClp,
               Op.get(Attr::OneDimension) ? " (may conflict with 1D mode)" : "",
               Op.get(Attr::Linear) ? " (may conflict with linear mode .l)"
                                    : "");
}

/// Whether the operation accepts the modifier without effect.
bool TEXAnalyzer::isIgnored(ModifierUse Use) const {
  return Op.get(Attr::IgnoresModifiers) &&
         is_contained(ArrayRef<Slot>{Slot::Offset, Slot::Shadow, Slot::Untyped,
                                     Slot::ThreeDimensions},
                      Use.Row->Slot);
}

bool TEXAnalyzer::isAccepted(ModifierUse Use, const Modifier &M) {
  constexpr unsigned FirstWide = 3; // w16
  const Slot ModSlot = Use.Row->Slot;
  // These two cases skip acceptModifier(): the attributes tested here are what admits the
  // modifier.
  if (isIgnored(Use) || (ModSlot == Slot::Clp && Op.get(Attr::CompatibleClp)))
    return true;
  if (ModSlot == Slot::Width && Use.Value >= FirstWide && A.Generation < Mk6)
    return fail(ArchitectureSupport{Mk6, Mk6}, M.Span, Messages::NoWideCluster);
  // Source 2 has to be given before its mode, and analyzeBase() in turn expects the mode before
  // the base.
  if (ModSlot == Slot::Source2Mode && !given(Slot::Source2))
    return fail(M.Span, Messages::ModeWithoutSource2);
  return acceptModifier(Use, M);
}

/// Whether the modifier can be combined with the preceding ones.
bool TEXAnalyzer::isCompatible(ModifierUse Use, const Modifier &M) {
  // Tests for presence, not for a value, so an ignored modifier counts as well.
  auto HasAny = [&](std::initializer_list<Slot> Slots) {
    return any_of(Slots, [&](Slot ModSlot) { return bool(given(ModSlot)); });
  };
  const bool HasGather = HasAny({Slot::Gather});
  switch (Use.Row->Slot) {
  case Slot::Gather: {
    // Linear and gather modes share a slot; the attribute of the row tells them apart.
    const bool IsLinear = Use.Row->Attribute == Attr::Linear;
    if (HasAny({Slot::Shadow, Slot::ThreeDimensions}))
      return fail(M.Span, IsLinear ? Messages::LinearBesideShadow
                                   : Messages::GatherBesideShadow);
    // Only a gather mode gets this message; a linear one after a gather mode is left to
    // expectOneModifier().
    return !HasGather || IsLinear || fail(M.Span, Messages::SecondGatherMode);
  }
  case Slot::Offset:
    // The slots named here refuse .o in their own cases too, since either modifier may come first.
    return !HasAny({Slot::BufferOffset, Slot::SourceOptimization, Slot::Ilod,
                    Slot::Iloda}) ||
           fail(M.Span, Messages::OffsetBesideOthers);
  case Slot::Shadow:
    return !HasGather || fail(M.Span, Messages::ShadowBesideGather);
  case Slot::ThreeDimensions:
    return !HasGather || fail(M.Span, Messages::VolumeBesideGather);
  case Slot::SourceOptimization:
    return !HasAny(
               {Slot::BufferOffset, Slot::Offset, Slot::Ilod, Slot::Iloda}) ||
           fail(M.Span, Messages::OptimizationBesideOthers);
  case Slot::Ilod:
    return !HasAny({Slot::BufferOffset, Slot::Offset, Slot::SourceOptimization,
                    Slot::Iloda}) ||
           fail(M.Span, Messages::IlodBesideOthers, "ilod", "iloda");
  case Slot::Iloda:
    return !HasAny({Slot::BufferOffset, Slot::Offset, Slot::SourceOptimization,
                    Slot::Ilod}) ||
           fail(M.Span, Messages::IlodBesideOthers, "iloda", "ilod");
  case Slot::ResidenceCheck:
  case Slot::Feedback:
    // Each of the two looks for the other one; a repetition of the same one is left to
    // expectOneModifier().
    return !HasAny({Use.Row->Slot == Slot::Feedback ? Slot::ResidenceCheck
                                                    : Slot::Feedback}) ||
           fail(M.Span, Messages::CheckBesideFeedback);
  case Slot::BufferOffset:
    if (HasAny({Slot::Offset, Slot::SourceOptimization}))
      return fail(M.Span, Messages::BufferOffsetBesideOffset);
    // If check() lets a larger number pass, encodeDependentModifiers() cuts it down to the width
    // of the field.
    return M.Number <= F::BufferOffset.max() ||
           check(M.Span, Messages::BufferOffsetOutOfRange);
  default:
    return true;
  }
}

// Bases 0 to 7 are low, 8 to 15 high, and values from 16 on stand for a base in a register, which
// is refused. A high base needs an attribute of the operation and one of the modes 1, 3 and 7.
bool TEXAnalyzer::analyzeBase(ModifierUse Use, const Modifier &M) {
  constexpr unsigned NumBases = 16, FirstHigh = 8;
  const GivenModifier &Mode = given(Slot::Source2Mode);
  if (Use.Value >= NumBases)
    return fail(M.Span, Messages::BaseInRegister);
  if (Use.Value >= FirstHigh) {
    if (!accepts(Attr::HighBase))
      return fail(Op.getSupport(Attr::HighBase), M.Span, Messages::NoHighBase);
    // Tested here as well as below because the next test reads the value of the mode, which would
    // mean nothing if none was given.
    if (!Mode)
      return fail(M.Span, Messages::TextureBaseWithoutMode);
    if (!is_contained(ArrayRef<unsigned>{1, 3, 7}, Mode.Value))
      return fail(M.Span, Messages::HighBaseInMode);
  }
  if (!given(Slot::Source2))
    return fail(M.Span, Messages::BaseWithoutSource2);
  if (!Mode)
    return fail(M.Span, Messages::TextureBaseWithoutMode);
  if (!expectOneModifier(Use, M))
    return false;
  // These two modes take no base at all, not even a low one.
  if (Mode.Value == 0 || Mode.Value == 4)
    return fail(M.Span, Messages::BaseInMode);
  // The higher bits of the base hold the image operation.
  if (Op.get(Attr::Mode0Only) && Use.Value > F::BaseLow.max())
    return fail(M.Span, Messages::NoMiddleBase);
  encodeModifier(Use, M);
  return true;
}

/// Handles a bare number: the ID of a pair, or the feedback register.
bool TEXAnalyzer::analyzeIndex(ModifierUse Use, const Modifier &M) {
  const bool IsPair = Op.get(Attr::PairID).hasValue();
  const ArchitectureSupport Support = Op.getSupport(Attr::PairID);
  // get() ignores generations, so IsPair also holds on generations after the last one with pair
  // IDs; this test refuses the number there.
  if (IsPair && A.Generation > Support.Last)
    return fail(M.Span, Messages::PairIDTooLate,
                getArchitectureName(Support.Last));
  // A pair ID is 0 or 1, a feedback register anything that its field can hold.
  const unsigned Max = IsPair ? 1 : F::FeedbackIndex.max();
  if (!expectInRange(M.Number, 0, Max, M.Span, "Index"))
    return false;
  if (given(Slot::Index) &&
      !check(M.Span, Messages::RepeatedModifier, IsPair ? "Pair ID" : "Index"))
    return false;
  // The pair ID is encoded at once, whereas the index of a feedback register is only recorded
  // here.
  if (IsPair)
    F::ProjEn.set(Word, M.Number == 1);
  recordModifier(Use, M);
  return true;
}

/// Handles a data type as a modifier. It belongs to the destination, but some
/// operations accept it here with a warning.
bool TEXAnalyzer::analyzeTypeModifier(ModifierUse Use, const Modifier &M) {
  // There can be two messages: one for any type given as a modifier, and one more if the operation
  // lacks the attribute for it. Only if both let it pass does the type count.
  return check(M.Span, Messages::TypeAsModifier) &&
         (Op.get(Attr::TypeModifier) ||
          check(M.Span, Messages::UnsupportedTypeModifier)) &&
         analyzeType(Use.Value, M.Span);
}

//===----------------------------------------------------------------------===//
// Combinations of modifiers
//===----------------------------------------------------------------------===//

bool TEXAnalyzer::completeModifiers() {
  const GivenModifier &Source2 = given(Slot::Source2);
  const GivenModifier &Mode = given(Slot::Source2Mode);
  // The reverse of the test in analyzeIndex(): where the operation still takes a pair ID, leaving
  // it out is an error.
  if (accepts(Attr::PairID) && !given(Slot::Index))
    return fail(S.span(), Messages::NoPairID,
                getArchitectureName(Op.getSupport(Attr::PairID).Last));
  if (Op.get(Attr::ImageOperations) && !checkImageOperation())
    return false;
  // isAccepted() refuses a mode without source 2, so after this test the two are either both given
  // or both absent.
  if (Source2 && !Mode)
    return fail(Source2.M->Span, Messages::NoSource2Mode);
  const GivenModifier &Image = given(Slot::ImageOperation);
  if (Op.get(Attr::Mode0Only) && Image && Image.Value == IMG_MM && Mode &&
      Mode.Value && !check(Mode.M->Span, Messages::MmInMode))
    return false;
  if (!checkS34())
    return false;
  const GivenModifier &BufferOffset = given(Slot::BufferOffset);
  if (BufferOffset && accepts(Attr::SourceOptimization) &&
      !given(Slot::Untyped) && !given(Slot::OneDimension))
    return fail(BufferOffset.M->Span, Messages::BufferOffsetOfImage);
  const GivenModifier &Lodz = given(Slot::Lodz);
  // Uses the Value because an ignored .o is recorded with 0 and doesn't count as an offset.
  if (Lodz && !given(Slot::Offset).Value && !given(Slot::SourceOptimization))
    return fail(Lodz.M->Span, Messages::LodzWithoutOffset);
  const GivenModifier &Iloda = given(Slot::Iloda);
  if (Iloda && !given(Slot::Array))
    return fail(Iloda.M->Span, Messages::IlodaWithoutArray);
  encodeDependentModifiers();
  return true;
}

bool TEXAnalyzer::checkImageOperation() {
  const GivenModifier &Image = given(Slot::ImageOperation);
  if (!Image)
    return fail(S.span(), Messages::NoImageOperation,
                A.Generation >= Mk5 ? ", .mn, .conv" : "",
                A.Generation >= Mk6
                    ? ", .macroSAD, .macroSSD, .pack4SAD, .pack4SSD"
                    : "");
  // Operations below IMG_CONV need Mk4, those from IMG_CONV up to IMG_MACRO_SAD Mk5, and the rest
  // Mk6. This relies on the constants being ordered by generation.
  unsigned First = Mk4;
  if (Image.Value >= IMG_CONV)
    First = Image.Value < IMG_MACRO_SAD ? Mk5 : Mk6;
  if (First > A.Generation &&
      !check(ArchitectureSupport{First, Mk6}, Image.M->Span,
             Messages::NoSuchImageOperation))
    return false;
  if (given(Slot::Source2))
    return true;
  if (Op.get(Attr::NeedsSource2))
    return fail(S.span(), Messages::NoSource2);
  // These two operations need source 2 even if the instruction as such can do without it.
  return (Image.Value != IMG_CONV && Image.Value != IMG_MM) ||
         fail(Image.M->Span, Messages::NoSource2ForImage);
}

bool TEXAnalyzer::checkS34() {
  const GivenModifier &S34 = given(Slot::S34);
  if (S34 && A.Generation >= Mk6 && given(Slot::Source2) && isBindless())
    return fail(S34.M->Span, Messages::S34BesideDescriptor);
  if (!S34 || !Op.get(Attr::CubeShadowOnly))
    return true;
  // Collects all that is missing for a single message: with only .s beside it, the text is
  // "(missing .3d)(missing .a)".
  std::string Missing;
  if (!given(Slot::ThreeDimensions).Value)
    Missing += "(missing .3d)";
  if (!given(Slot::Shadow).Value)
    Missing += "(missing .s)";
  if (!given(Slot::Array))
    Missing += "(missing .a)";
  return Missing.empty() ||
         fail(S34.M->Span, Messages::OnlyCubeShadows, Missing);
}

/// Encodes modifiers whose bits depend on other modifiers.
void TEXAnalyzer::encodeDependentModifiers() {
  if (given(Slot::S34))
    F::Src34En.set(Word, 1); // High bases use the same bit.
  if (const GivenModifier &Offset = given(Slot::BufferOffset)) {
    F::BufferOffset.set(Word, Offset.M->Number & F::BufferOffset.max());
    // The same bit serves the pair ID and the image operation, so its meaning depends on the
    // instruction.
    F::ProjEn.set(Word, 1);
  }
  if (const GivenModifier &Image = given(Slot::ImageOperation)) {
    const unsigned Value = Image.Value;
    // The four bits of the image operation are scattered over the word. For 13, binary 1101,
    // ProjEn and Flag18 get 1; the lower two bits, 01, go either to OffsetEn as 0 and Flag50 as 1,
    // or to Mode as 1.
    F::ProjEn.set(Word, Value >> 3 & 1);
    F::Flag18.set(Word, Value >> 2 & 1);
    // The value of the attribute, not its presence, selects the place of the lower two bits; the
    // attribute must exist to be dereferenced.
    if (*Op.get(Attr::ImageOperations)) {
      F::OffsetEn.set(Word, Value >> 1 & 1);
      F::Flag50.set(Word, Value & 1);
    } else {
      F::Mode.set(Word, Value & 3);
    }
  }
}
