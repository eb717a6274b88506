//===- BuiltinTable.cpp - Table of the built-in functions -----------------===//

#include "FrontEnd/Language/BuiltinTable.h"
#include "Chip/TargetFeatures.h"
#include "llvm/ADT/STLExtras.h"

using namespace clang;
using llvm::StringRef;

#include "BuiltinTables.inc"

StringRef BuiltinFunction::getName() const { return Texts + NameOffset; }

StringRef BuiltinFunction::getFamilyName() const {
  return Families[Family].getName();
}

const BuiltinTypeCode &BuiltinFunction::getType(unsigned I) const {
  return Types[Signatures[Signature + I]];
}

bool BuiltinFunction::hasGenericPointer() const {
  for (unsigned I = 0; I != NumParams; ++I)
    if (getParamType(I).Pointer == BuiltinPointer::Generic)
      return true;
  return false;
}

StringRef BuiltinFamily::getName() const { return Texts + NameOffset; }

llvm::ArrayRef<BuiltinFunction>
BuiltinFamily::getFunctions(bool Is64Bit) const {
  return {Functions + (Is64Bit ? First64 : First32), Count};
}

const BuiltinCondition &BuiltinFamily::getCondition() const {
  return Conditions[ConditionNumber];
}

llvm::ArrayRef<BuiltinFunction> clang::getBuiltinFunctions() {
  return Functions;
}

llvm::ArrayRef<BuiltinFamily> clang::getBuiltinFamilies() { return Families; }

const BuiltinFamily *clang::findBuiltinFamily(StringRef Name) {
  const auto *Found = llvm::partition_point(
      Families, [&](const BuiltinFamily &F) { return F.getName() < Name; });
  return Found != std::end(Families) && Found->getName() == Name ? Found
                                                                 : nullptr;
}

const BuiltinFunction *clang::findBuiltinFunction(StringRef Name) {
  const auto *Found = llvm::partition_point(FunctionsByName, [&](uint16_t I) {
    return Functions[I].getName() < Name;
  });
  if (Found == std::end(FunctionsByName) || Functions[*Found].getName() != Name)
    return nullptr;
  return &Functions[*Found];
}
