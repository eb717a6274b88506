//===- StageDeclarations.cpp - Check declarations for single shader stages ===//

#include "Assembly/Declare/DeclarationAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
// Checks declarations meant for certain shader modes and declares the value of their operand.
// analyze() finds the row for the operation in StageDeclarations, or assumes a number for hull
// shaders, and compares its modes with the number stored for DCL_SM. As long as that number is
// missing, no mode matches. The enumerators are compared with it directly, so they must equal the
// encodings of the shader mode keywords. readOperand() leaves its result in Value, from where it
// is declared.
enum ShaderMode { GS = 2, HS = 3, DS = 4 };

// The defaults describe a number for a single mode, so such a row needs just a name and a mode.
struct StageDeclaration {
  StringLiteral Name;
  ShaderMode Mode;
  /// A second mode. If set, the operand is checked in all modes, and ignored in
  /// others.
  Optional<ShaderMode> OtherMode = None;
  /// None if the operand is a number.
  KeywordKind Operand = KeywordKind::None;
  // Being set is what makes readOperand() look for a keyword, so a row with a keyword kind needs a
  // message too.
  const Message *WrongOperand = nullptr;
};

class StageAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;
  bool analyze();

private:
  bool isFor(const StageDeclaration &D) const;
  bool reportMode(const StageDeclaration &D);
  bool readOperand(const StageDeclaration &D);

  uint32_t Value = 0;
};
} // namespace

// All other declarations have a number as operand, and are for hull shaders.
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

bool StageAnalyzer::isFor(const StageDeclaration &D) const {
  // An empty Optional equals no value, so a missing DCL_SM gives false.
  const Optional<uint32_t> Mode = Records.get("DCL_SM");
  return Mode == uint32_t(D.Mode) ||
         (D.OtherMode && Mode == uint32_t(*D.OtherMode));
}

bool StageAnalyzer::reportMode(const StageDeclaration &D) {
  // The caller goes on or stops by the result of check(), so reporting a mode isn't necessarily an
  // error.
  return D.OtherMode ? check(S.span(), Messages::IgnoredForMode,
                             getName(D.Mode), getName(*D.OtherMode))
                     : check(S.span(), Messages::OtherMode, getName(D.Mode));
}

bool StageAnalyzer::readOperand(const StageDeclaration &D) {
  const Operand &O = S.Operands[0];
  if (D.WrongOperand) {
    const KeywordAttrs *Name = getKeyword(O, D.Operand);
    if (!Name)
      return fail(O.Span, *D.WrongOperand);
    Value = Name->Value;
    return true;
  }
  const auto *L = O.as<Literal>();
  if (Op.Name == "DCL_HS_MAX_TESSFACTOR") {
    // This one operation takes a floating-point literal, and neither an integer nor a half literal
    // will do.
    if (!L || L->Type != Literal::Float || L->Half)
      return fail(O.Span, Messages::WrongTessFactor);
  } else if (!isNumber(O)) {
    return fail(O.Span, Messages::WrongDeclaration,
                "a 32-bit unsigned integer");
  }
  // L isn't null on either path: the first tests it, and the second relies on isNumber() holding
  // for literals only.
  Value = L->Value;
  return true;
}

bool StageAnalyzer::analyze() {
  const auto *Row = find_if(StageDeclarations, [&](const StageDeclaration &D) {
    return D.Name == Op.Name;
  });
  // A named object rather than a temporary, because D may refer to it until the method returns.
  const StageDeclaration Other{Op.Name, HS};
  const StageDeclaration &D = Row == std::end(StageDeclarations) ? Other : *Row;
  if (!expectOneOperand())
    return false;
  // With two modes the operand is checked first. A wrong domain in a geometry shader is thus an
  // error, while a right one is reported as ignored and not declared.
  if (D.OtherMode)
    return readOperand(D) && (isFor(D) ? declare(Value) : reportMode(D));
  // With one mode the mode is reported before the operand is looked at. If check() lets that pass,
  // the value is still read and declared.
  return (isFor(D) || reportMode(D)) && readOperand(D) && declare(Value);
}

bool llvm::KGPU::Asm::analyze_dcl_stage(AsmAnalyzer &A, const AsmInstruction &S,
                                        ShaderInstruction &I) {
  return StageAnalyzer(A, S, I).analyze();
}
