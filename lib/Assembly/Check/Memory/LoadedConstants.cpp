//===- LoadedConstants.cpp - Check loads of constants ---------------------===//
//
// ldc loads from a constant buffer to registers; ldc.k and ldib.k load from a
// buffer or an image to the constant file.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Memory/ResourceAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

namespace {
// Checks loads from a constant buffer and sets up their encoding, with either registers or the
// constant file as the destination. The four free functions at the end pick the path: two go
// straight to analyze() or analyzeToConstants(), and the other two first look for a "k" modifier,
// which sends the instruction through analyzeOldSpelling(). Both main paths are && chains whose
// order matters: begin() reads the modifiers first, and the operand checks then depend on what it
// recorded, such as the length, an offset modifier and the mode of source 2.
class ConstantLoadAnalyzer : ResourceAnalyzer {
public:
  using ResourceAnalyzer::ResourceAnalyzer;
  bool analyze();
  bool analyzeToConstants();
  /// Handles "ldc.1.k", the deprecated spelling of "ldc.k.1".
  bool analyzeOldSpelling(const Modifier &K);

private:
  bool completeDataType();
  bool analyzeDst(const Operand &O);
};
} // namespace

bool ConstantLoadAnalyzer::analyze() {
  if (!begin(ModifierKind::Image))
    return false;
  setDataType(LDSTDataType::U32);
  // A missing component modifier goes through check(), whose result decides whether the analysis
  // goes on; the operands are not looked at if it returns false.
  return (given(Slot::Component) ||
          check(S.span(), Messages::NoComponentModifier)) &&
         expectLength() && expectOperands(3) && analyzeResult(S.Operands[0]) &&
         expectNoSourceFlags(S.Operands[1], 1) &&
         analyzeConstantOffset(S.Operands[1], /*CountAsFull=*/false) &&
         analyzeSource2(S.Operands[2],
                        "an 8-bit signed integer immediate when using modes 0 "
                        "and 4 (immediate modes)");
}

//===----------------------------------------------------------------------===//
// To the constant file
//===----------------------------------------------------------------------===//

bool ConstantLoadAnalyzer::analyzeToConstants() {
  return begin(ModifierKind::Constants) && completeDataType() &&
         expectLength() && expectOperands(3) && analyzeDst(S.Operands[0]) &&
         expectNoFlags(S.Operands[1], Messages::SourceWithModifiers, 1) &&
         analyzeConstantOffset(S.Operands[1], /*CountAsFull=*/true) &&
         analyzeSource2(S.Operands[2], "an 8-bit signed integer immediate");
}

bool ConstantLoadAnalyzer::completeDataType() {
  const Modifier *Type = getTypeModifier();
  // U32 is filled in both when the operation has a data type attribute and when no type modifier
  // was written. The assumption is reported just in the second case, and then check() decides
  // whether to go on.
  if (Op.get(Attr::DataType) || !Type) {
    setDataType(LDSTDataType::U32);
    return Op.get(Attr::DataType) || check(S.span(), Messages::AssumedWords);
  }
  return DataType == LDSTDataType::U16 || DataType == LDSTDataType::U32 ||
         check(Type->Span, Messages::OnlyWordsAndHalves);
}

/// Checks the destination, which has to be c[a1].
bool ConstantLoadAnalyzer::analyzeDst(const Operand &O) {
  if (!expectNoFlags(O, Messages::OnlyDestinationWithFlags))
    return false;
  const auto *M = O.as<MemoryAccess>();
  // The memory type is compared first, so that M is not dereferenced for an operand that is no
  // memory access. The offset is tested for presence and not for its value, so a written offset of
  // 0 is refused as well.
  if (getOperandMemory(O) != MemoryType::Constant || !M->Base ||
      M->OffsetRegister || M->Shift || M->Offset)
    return fail(O.Span, Messages::WrongDestination, "c[a1]");
  const Token<AsmRegister> &Base = *M->Base;
  RegisterOperand R;
  if (!getRegister(Base.Value, Base.Span, R))
    return false;
  // The destination is not written to the instruction word here, because a1 is the one register
  // that gets through.
  return (R.Type == RegisterType::Address && R.Index == 1) ||
         fail(Base.Span, Messages::WrongDestination, "c[a1]");
}

bool ConstantLoadAnalyzer::analyzeOldSpelling(const Modifier &K) {
  // For "ldc" this looks up "ldc.k" and analyzes the same instruction again as that operation. The
  // "k" is still among the modifiers then; ResourceAnalyzer::analyzeModifier() accepts it because
  // the operation no longer matches the one of the written mnemonic.
  return check(K.Span, Messages::KAsModifier, Op.Name) &&
         A.analyzeAs(getOperation((Op.Name + ".k").str()), S, I);
}

static const Modifier *findK(const AsmInstruction &S) {
  // Returns the first match as a pointer into S.Modifiers, so it is valid only as long as the
  // instruction is.
  for (const Modifier &M : S.Modifiers)
    if (getModifierWords()[M.Name].Text == "k")
      return &M;
  return nullptr;
}

bool llvm::KGPU::Asm::analyze_ldc(AsmAnalyzer &A, const AsmInstruction &S,
                                  ShaderInstruction &I) {
  return ConstantLoadAnalyzer(A, S, I).analyze();
}

bool llvm::KGPU::Asm::analyze_ldk(AsmAnalyzer &A, const AsmInstruction &S,
                                  ShaderInstruction &I) {
  return ConstantLoadAnalyzer(A, S, I).analyzeToConstants();
}

bool llvm::KGPU::Asm::analyze_ldc_maybe_k(AsmAnalyzer &A,
                                          const AsmInstruction &S,
                                          ShaderInstruction &I) {
  if (const Modifier *K = findK(S))
    return ConstantLoadAnalyzer(A, S, I).analyzeOldSpelling(*K);
  return analyze_ldc(A, S, I);
}

bool llvm::KGPU::Asm::analyze_ldib_maybe_k(AsmAnalyzer &A,
                                           const AsmInstruction &S,
                                           ShaderInstruction &I) {
  if (const Modifier *K = findK(S))
    return ConstantLoadAnalyzer(A, S, I).analyzeOldSpelling(*K);
  return analyze_ldstib(A, S, I);
}
