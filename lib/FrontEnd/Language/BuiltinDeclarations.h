//===- BuiltinDeclarations.h - Declares built-in functions on demand ------===//
//
// A compile pays for the built-in functions that the program calls, not for the
// 12,000 that exist.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_BUILTINDECLARATIONS_H
#define KCLC_FRONTEND_LANGUAGE_BUILTINDECLARATIONS_H

#include "FrontEnd/Language/BuiltinTable.h"
#include "clang/AST/Type.h"
#include "llvm/ADT/DenseMap.h"

namespace clang {

class FunctionDecl;
class IdentifierInfo;
class ParmVarDecl;
class Sema;

class BuiltinDeclarations {
  Sema &S;
  ASTContext &Context;
  const bool Is64Bit, HasGeneric;
  llvm::DenseMap<const FunctionDecl *, const BuiltinFunction *> Rows;
  llvm::DenseMap<const BuiltinTypeCode *, QualType> Types;
  /// What functions of the same type share.
  struct Prototype {
    QualType Type;
    ArrayRef<ParmVarDecl *> Params;
  };
  /// By the number of the signature, and whether more arguments may follow.
  llvm::DenseMap<std::pair<unsigned, unsigned>, Prototype> Prototypes;
  llvm::DenseMap<const IdentifierInfo *, ArrayRef<FunctionDecl *>> Families;

public:
  BuiltinDeclarations(Sema &S, bool Is64Bit);

  /// All functions of \p Family, which the program calls \p Name, that this
  /// language version can call.
  ArrayRef<FunctionDecl *> declare(IdentifierInfo &Name,
                                   const BuiltinFamily &Family);

  /// Makes \p Own another declaration of the function that \p Builtin declares.
  void declareAgain(FunctionDecl &Own, const FunctionDecl &Builtin);

  /// Takes any arguments, for calls that are wrong anyway.
  FunctionDecl *declareUnknown(IdentifierInfo &Name);

  /// The built-in function that \p Function declares, or null.
  const BuiltinFunction *getBuiltin(const FunctionDecl *Function) const {
    return Rows.lookup(Function);
  }
  /// The built-in function with the name and the type of \p Function, or null.
  const BuiltinFunction *findSame(const FunctionDecl &Function);

private:
  QualType getType(const BuiltinTypeCode &Type);
  QualType getElement(BuiltinElement Element);
  QualType createType(const BuiltinTypeCode &Type);
  Prototype getPrototype(const BuiltinFunction &Function);
  Prototype createPrototype(const BuiltinFunction &Function);
  FunctionDecl *declareOne(IdentifierInfo &Name,
                           const BuiltinFunction &Function);
};

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_BUILTINDECLARATIONS_H
