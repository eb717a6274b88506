//===- KGPUOperand.h - Parsed operands of assembly --------------*- C++ -*-===//

#ifndef KCLC_TESTING_TEXT_KGPUOPERAND_H
#define KCLC_TESTING_TEXT_KGPUOPERAND_H

#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/MC/MCExpr.h"
#include "llvm/MC/MCParser/MCParsedAsmOperand.h"
#include "llvm/MC/MCRegister.h"
#include "llvm/Support/SMLoc.h"

namespace llvm {

/// The modifiers in parentheses before an operand.
struct OperandMods {
  bool Repeat = false, Last = false, Sat = false, Shr = false;
  unsigned DstMode = 0, SrcMod = 0;

  /// Returns false if there is no modifier \p Name.
  bool add(StringRef Name);
  bool any() const { return Repeat || Last || Sat || Shr || DstMode || SrcMod; }
};

class KGPUOperand : public MCParsedAsmOperand {
public:
  enum KindTy {
    k_Token, ///< the mnemonic, a suffix of it, or a word
    k_Immediate,
    k_Real,       ///< a float, whose width depends on the instruction
    k_Expression, ///< a value that isn't constant yet
    k_Register
  };

  KGPUOperand(StringRef Text, SMLoc Loc)
      : Kind(k_Token), StartLoc(Loc), EndLoc(Loc), Text(Text) {}
  KGPUOperand(MCRegister Reg, SMLoc Start, SMLoc End, const OperandMods &Mods)
      : Kind(k_Register), StartLoc(Start), EndLoc(End), Mods(Mods), Reg(Reg) {}
  KGPUOperand(const MCExpr &Value, SMLoc Start, SMLoc End,
              const OperandMods &Mods)
      : Kind(k_Expression), StartLoc(Start), EndLoc(End), Mods(Mods),
        Expression(&Value) {
    if (Value.evaluateAsAbsolute(Imm))
      Kind = k_Immediate;
  }
  KGPUOperand(const APFloat &Value, SMLoc Start, SMLoc End,
              const OperandMods &Mods)
      : Kind(k_Real), StartLoc(Start), EndLoc(End), Mods(Mods), Real(Value) {}

  bool isToken() const override { return Kind == k_Token; }
  bool isImm() const override { return Kind == k_Immediate; }
  bool isReal() const { return Kind == k_Real; }
  bool isReg() const override { return Kind == k_Register; }
  bool isMem() const override { return false; }
  unsigned getReg() const override { return Reg; }
  int64_t getImm() const { return Imm; }
  const APFloat &getReal() const { return Real; }
  StringRef getToken() const { return Text; }
  SMLoc getStartLoc() const override { return StartLoc; }
  SMLoc getEndLoc() const override { return EndLoc; }
  void print(raw_ostream &OS) const override;

private:
  KindTy Kind;
  SMLoc StartLoc, EndLoc;

public:
  const OperandMods Mods;

private:
  StringRef Text;
  MCRegister Reg;
  int64_t Imm = 0;
  APFloat Real{0.0};
  const MCExpr *Expression = nullptr;
};

namespace KGPU {
/// Returns the register that the instruction printer prints as \p Name, in
/// upper or lower case, or NoRegister.
MCRegister parseRegisterName(StringRef Name);
/// Returns the value of a data type in KGPU_DATA_TYPE.
Optional<unsigned> parseDatatype(StringRef Name);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_TESTING_TEXT_KGPUOPERAND_H
