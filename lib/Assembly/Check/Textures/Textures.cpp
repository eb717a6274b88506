//===- Textures.cpp - Check texture instructions --------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Textures/TEXAnalyzer.h"
#include "Formats/HardwareOpcodes.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaTEX;

/// The operands of an operation: d for the destination, 0 to 2 for the sources;
/// s, t and w for the slots of a sampler, a texture and a weight.
struct TEXAnalyzer::Layout {
  StringLiteral Operands;
  const char *Text; ///< For messages.
};

static constexpr unsigned NumLayouts = 15;

bool TEXAnalyzer::analyze() {
  static constexpr Layout Layouts[NumLayouts] = {
      {"", ""},
      {"d", "dst"},
      {"dt", "dst, t#"},
      {"d2", "dst, src2"},
      {"d0", "dst, src0"},
      {"d0t", "dst, src0, t#"},
      {"d0st", "dst, src0, s#, t#"},
      {"d0wst", "dst, src0, wt#, s#, t#"},
      {"d02", "dst, src0, src2"},
      {"d01", "dst, src0, src1"},
      {"d01t", "dst, src0, src1, t#"},
      {"d01st", "dst, src0, src1, s#, t#"},
      {"d01wst", "dst, src0, src1, wt#, s#, t#"},
      {"d012", "dst, src0, src1, src2"},
      {"d12", "dst, src1, src2"}};
  if (Op.get(Attr::FixedType))
    Type = F32;
  if (!analyzeCommonPrefixes() || !analyzeModifiers())
    return false;
  const Layout &L = Layouts[chooseLayout()];
  // These two layouts accept a missing source 1.
  const bool CanOmitSource1 = L.Operands == "d012" || L.Operands == "d01st";
  if (CanOmitSource1 && S.Operands.size() == L.Operands.size() - 1)
    return analyzeWithoutSource1(L);
  return checkCount(L) && analyzeOperands(L);
}

unsigned TEXAnalyzer::chooseLayout() const {
  enum {
    DT = 2,
    D2,
    D0,
    D0T,
    D0ST,
    D0WST,
    D02,
    D01,
    D01T,
    D01ST,
    D01WST,
    D012,
    D12
  };
  constexpr unsigned Broadcast = 0;
  unsigned Number = Op.get(Attr::Layout).getValueOr(0);
  if (const GivenModifier &Image = given(Slot::ImageOperation)) {
    const bool HasSource1 = *Op.get(Attr::ImageOperations);
    if (Image.Value == IMG_HOF)
      Number = D0WST;
    else if (Image.Value == IMG_PCMN)
      Number = HasSource1 ? D01ST : D0ST;
    else if (Image.Value == IMG_CONV)
      Number = D012;
    else if (Image.Value == IMG_MM)
      Number = D12;
    else
      Number = HasSource1 ? D01WST : D0WST;
  } else if (given(Slot::Shuffle) && given(Slot::Shuffle).Value == Broadcast) {
    Number = D01;
  } else if (given(Slot::Offset).Value || given(Slot::Clp) ||
             given(Slot::SourceOptimization)) {
    Number = D01ST;
  }
  // Source 2 replaces the slots.
  if (!given(Slot::Source2))
    return Number;
  if (Number == DT)
    return D2;
  if (Number >= D0T && Number <= D0WST)
    return D02;
  return Number >= D01T && Number <= D012 ? D012 : Number;
}

bool TEXAnalyzer::checkCount(const Layout &L) {
  const unsigned Count = S.Operands.size(), Expected = L.Operands.size();
  if (Count == Expected)
    return true;
  return Expected ? fail(S.span(), Messages::WrongTextureOperands, Expected,
                         L.Text, Count)
                  : fail(S.span(), Messages::NoTextureOperands, Count);
}

bool TEXAnalyzer::analyzeOperands(const Layout &L) {
  for (unsigned N = 0; N != L.Operands.size(); ++N)
    if (!analyzeOperand(L.Operands[N], S.Operands[N]))
      return false;
  return true;
}

/// Checks the operands without source 1. If they have errors, too, reports the
/// number of operands instead.
bool TEXAnalyzer::analyzeWithoutSource1(const Layout &L) {
  const size_t NumErrors = A.Errors.size();
  bool IsRight = true;
  unsigned N = 0;
  for (char Kind : L.Operands)
    if (IsRight && Kind != '1')
      IsRight = analyzeOperand(Kind, S.Operands[N++]);
  if (IsRight)
    return check(S.span(), Messages::OmittedSource1);
  A.Errors.resize(NumErrors);
  return checkCount(L);
}

bool TEXAnalyzer::analyzeOperand(char Kind, const Operand &O) {
  switch (Kind) {
  case 'd':
    return analyzeDst(O);
  case '0':
    return analyzeSource0(O);
  case '1':
    return analyzeSource1(O);
  case '2':
    return analyzeSource2(O);
  default:
    return analyzeDescriptor(Kind, O);
  }
}

bool llvm::KGPU::Asm::analyze_tex(AsmAnalyzer &A, const AsmInstruction &S,
                                  ShaderInstruction &I) {
  return TEXAnalyzer(A, S, I).analyze();
}
