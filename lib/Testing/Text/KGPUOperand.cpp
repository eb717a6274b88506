//===- KGPUOperand.cpp - Parsed operands of assembly ----------------------===//

#include "Testing/Text/KGPUOperand.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/ADT/StringMap.h"

using namespace llvm;

bool OperandMods::add(StringRef Name) {
  static constexpr StringLiteral Modes[] = {"", "even", "pos", "neg"};
  const auto *Mode = find(Modes, Name);
  if (Name == "r")
    Repeat = true;
  else if (Name == "last")
    Last = true;
  else if (Name == "sat")
    Sat = true;
  else if (Name == "shr")
    Shr = true;
  else if (Name == "not")
    SrcMod = 1;
  else if (Name == "abs")
    SrcMod = 2;
  else if (Name == "absneg")
    SrcMod = 3;
  else if (Mode != std::end(Modes) && !Name.empty())
    DstMode = Mode - Modes;
  else
    return false;
  // "neg" rounds a destination down, and negates a source.
  if (Name == "neg")
    SrcMod = 1;
  return true;
}

void KGPUOperand::print(raw_ostream &OS) const {
  switch (Kind) {
  case k_Token:
    OS << Text;
    break;
  case k_Immediate:
    OS << Imm;
    break;
  case k_Real:
    OS << Real.convertToDouble();
    break;
  case k_Expression:
    Expression->print(OS, nullptr);
    break;
  case k_Register:
    OS << KGPU::getRegisterName(Reg);
    break;
  }
}

/// Parses names such as C5.X or HC5.X. Ignores all text after them.
static MCRegister parseConstant(StringRef Name) {
  const bool IsHalf = Name.consume_front("HC");
  const unsigned NumVectors = IsHalf ? 1024 : 512;
  if (!IsHalf && !Name.consume_front("C"))
    return MCRegister();
  const StringRef Digits = Name.take_while(isDigit);
  unsigned Vector = 0;
  if ((!Digits.empty() && Digits.getAsInteger(10, Vector)) ||
      Vector >= NumVectors)
    return MCRegister();
  Name = Name.drop_front(Digits.size());
  const size_t Component =
      Name.size() > 1 ? StringRef("XYZW").find(Name[1]) : StringRef::npos;
  if (!Name.startswith(".") || Component == StringRef::npos)
    return MCRegister();
  return KGPU::constReg(4 * Vector + Component, IsHalf);
}

MCRegister KGPU::parseRegisterName(StringRef Name) {
  static const StringMap<MCRegister> Names = [] {
    StringMap<MCRegister> Map;
    for (unsigned Reg = 1; Reg != XC0_0; ++Reg)
      Map[getRegisterName(Reg)] = Reg;
    return Map;
  }();
  const std::string Upper = Name.upper();
  const MCRegister Reg = Names.lookup(Upper);
  return Reg ? Reg : parseConstant(Upper);
}

Optional<unsigned> KGPU::parseDatatype(StringRef Name) {
  static constexpr StringLiteral Names[] = {"f16", "f32", "u16",   "u32",
                                            "s16", "s32", "s8_16", "s8_32"};
  const std::string Lower = Name.lower();
  const auto *Found = find(Names, Lower == "u8" ? "s8_16" : StringRef(Lower));
  if (Found == std::end(Names))
    return None;
  return Found - Names;
}
