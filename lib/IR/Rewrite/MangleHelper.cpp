//===- MangleHelper.cpp - Mangle library functions for instructions -------===//

#include "IR/Rewrite/MangleHelper.h"
#include "Support/Recovery.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Instruction.h"

using namespace llvm;

std::string MangleHelper::getTypeCode(const Type &T, bool IsSigned) {
  switch (T.getTypeID()) {
  case Type::HalfTyID:
    return "Dh";
  case Type::FloatTyID:
    return "f";
  case Type::DoubleTyID:
    return "d";
  case Type::IntegerTyID:
    switch (T.getIntegerBitWidth()) {
    case 1:
      return "b";
    case 8:
      return IsSigned ? "c" : "h";
    case 16:
      return IsSigned ? "s" : "t";
    case 32:
      return IsSigned ? "i" : "j";
    case 64:
      return IsSigned ? "l" : "m";
    }
    break;
  case Type::FixedVectorTyID: {
    auto &Vector = cast<FixedVectorType>(T);
    return "Dv" + utostr(Vector.getNumElements()) + "_" +
           getTypeCode(*Vector.getElementType(), IsSigned);
  }
  default:
    break;
  }
  KCLC_UNREACHABLE("no library function takes such a type");
}

std::string MangleHelper::mangleInstructionToFnName(StringRef Name,
                                                    bool IsSigned,
                                                    const Instruction &I) {
  std::string Symbol = "_Z" + utostr(Name.size()) + Name.str();
  // Substitution: a repeated vector type refers to the first one.
  const Type *FirstVector = nullptr;
  for (const Value *Operand : I.operands()) {
    const Type *T = Operand->getType();
    if (T == FirstVector) {
      Symbol += "S_";
      continue;
    }
    if (!FirstVector && T->isVectorTy())
      FirstVector = T;
    Symbol += getTypeCode(*T, IsSigned);
  }
  return Symbol;
}

std::string MangleHelper::mangleInstructionToFnNameWithReturnTy(
    StringRef Name, bool IsSigned, const Instruction &I) {
  std::string Symbol = mangleInstructionToFnName(Name, IsSigned, I);
  if (I.getType()->isIntegerTy())
    Symbol += getTypeCode(*I.getType(), /*IsSigned=*/true);
  return Symbol;
}
