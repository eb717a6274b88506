//===- StageDeclarations.cpp - What only some kinds of shaders have -------===//

#include "Assembly/Declare/DeclarationAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
enum ShaderMode { GS = 2, HS = 3, DS = 4 };

struct StageDeclaration {
  StringLiteral Name;
  ShaderMode Mode;
  /// With two modes, the operand is checked first, and ignored in others.
  Optional<ShaderMode> OtherMode = None;
  /// Numbers have none.
  KeywordKind Operand = KeywordKind::None;
  const Message *WrongOperand = nullptr;
};

class StageAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;
  bool analyze();

private:
  bool checkMode(const StageDeclaration &D);
  bool checkOperand(const StageDeclaration &D);
};
} // namespace

// What is not here has one number and belongs to tessellation.
static constexpr StageDeclaration StageDeclarations[] = {
    {"DCL_INPUT_CONTROL_POINT_COUNT", HS, DS},
    {"DCL_TESSELLATOR_DOMAIN", HS, DS, KeywordKind::TessellatorDomain,
     &Messages::WrongDomain},
    {"DCL_EXTRA_LOCALMEMORY_SIZE", HS, GS},
    {"DCL_TESSELLATOR_OUTPUT_PRIMITIVE", HS, None,
     KeywordKind::TessellatorOutputPrimitive, &Messages::WrongOutputPrimitive},
    {"DCL_TESSELLATOR_PARTITIONING", HS, None,
     KeywordKind::TessellatorPartitioning, &Messages::WrongPartitioning},
    {"DCL_NUM_INPUT_VERTICES", GS},
    {"DCL_INPUT_PRIMITIVE", GS, None, KeywordKind::InputPrimitive,
     &Messages::WrongInputPrimitive},
    {"DCL_OUTPUT_TOPOLOGY", GS, None, KeywordKind::OutputTopology,
     &Messages::WrongTopology},
    {"DCL_MAX_OUT_VERTEX", GS},
    {"DCL_INSTANCE_COUNT", GS},
    {"DCL_VIEWPORTARRAYINDEX_EN", GS},
    {"DCL_RENDERTARGETARRAYINDEX_EN", GS},
};

static StringRef getName(ShaderMode Mode) {
  return Mode == GS ? "GS" : Mode == HS ? "HS" : "DS";
}

bool StageAnalyzer::checkMode(const StageDeclaration &D) {
  if (A.ShaderMode == unsigned(D.Mode) ||
      (D.OtherMode && A.ShaderMode == unsigned(*D.OtherMode)))
    return true;
  return D.OtherMode ? check(S.span(), Messages::IgnoredForMode,
                             getName(D.Mode), getName(*D.OtherMode))
                     : check(S.span(), Messages::OtherMode, getName(D.Mode));
}

bool StageAnalyzer::checkOperand(const StageDeclaration &D) {
  const Operand &O = S.Operands[0];
  if (D.WrongOperand)
    return getKeyword(O, D.Operand) || fail(O.Span, *D.WrongOperand);
  if (Op.Name != "DCL_HS_MAX_TESSFACTOR")
    return isNumber(O) || fail(O.Span, Messages::WrongDeclaration,
                               "a 32-bit unsigned integer");
  const auto *L = O.as<Literal>();
  return (L && L->Type == Literal::Float && !L->Half) ||
         fail(O.Span, Messages::WrongTessFactor);
}

bool StageAnalyzer::analyze() {
  const auto *Row = find_if(StageDeclarations, [&](const StageDeclaration &D) {
    return D.Name == Op.Name;
  });
  const StageDeclaration Other{Op.Name, HS};
  const StageDeclaration &D = Row == std::end(StageDeclarations) ? Other : *Row;
  if (!expectOneOperand())
    return false;
  return D.OtherMode ? checkOperand(D) && checkMode(D)
                     : checkMode(D) && checkOperand(D);
}

bool llvm::KGPU::Asm::analyze_dcl_stage(AsmAnalyzer &A, const AsmInstruction &S,
                                        ShaderInstruction &I) {
  return StageAnalyzer(A, S, I).analyze();
}
