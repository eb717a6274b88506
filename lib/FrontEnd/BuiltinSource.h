//===- BuiltinSource.h - Declares the names of OpenCL C on demand ---------===//
//
// Clang asks here for every name that it cannot find. So a compile pays for the
// built-in functions that the program calls, not for the 12,000 that exist.
//
// A declaration of the program's own hides the built-in functions of its name.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_BUILTINSOURCE_H
#define KCLC_FRONTEND_BUILTINSOURCE_H

#include "FrontEnd/BuiltinTable.h"
#include "clang/AST/Type.h"
#include "clang/Sema/ExternalSemaSource.h"
#include "llvm/ADT/DenseMap.h"

namespace clang {

class KGPUTargetInfo;

class BuiltinSource : public ExternalSemaSource {
  const KGPUTargetInfo &Target;
  Sema *S = nullptr;
  llvm::DenseMap<const IdentifierInfo *, SmallVector<FunctionDecl *, 0>>
      Functions;
  llvm::DenseMap<const FunctionDecl *, const BuiltinFunction *> Rows;
  llvm::DenseMap<const BuiltinTypeCode *, QualType> Types;

public:
  explicit BuiltinSource(const KGPUTargetInfo &Target) : Target(Target) {}

  void InitializeSema(Sema &Analysis) override { S = &Analysis; }
  void ForgetSema() override { S = nullptr; }
  bool LookupUnqualified(LookupResult &Result, Scope *) override;

  /// The built-in function that \p Function declares, or null.
  const BuiltinFunction *getBuiltin(const FunctionDecl *Function) const {
    return Rows.lookup(Function);
  }

private:
  QualType getType(const BuiltinTypeCode &Type);
  QualType createType(const BuiltinTypeCode &Type);
  FunctionDecl *declare(IdentifierInfo &Name, const BuiltinFunction &Function,
                        bool Overloadable);
};

} // namespace clang

#endif // KCLC_FRONTEND_BUILTINSOURCE_H
