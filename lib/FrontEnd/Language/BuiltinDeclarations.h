//===- BuiltinDeclarations.h - Declare built-in functions on demand -------===//
//
// There are thousands of built-in functions. A compile only creates Clang's
// declarations for those with names that the program uses.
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
  llvm::DenseMap<const FunctionDecl *, const BuiltinFunction *> Builtins;
  llvm::DenseMap<const BuiltinTypeCode *, QualType> Types;
  /// Shared by all functions with the same signature.
  struct Prototype {
    QualType Type;
    ArrayRef<ParmVarDecl *> Params;
  };
  /// By the index of the signature, and whether the function is variadic.
  llvm::DenseMap<std::pair<unsigned, unsigned>, Prototype> Prototypes;
  llvm::DenseMap<const IdentifierInfo *, ArrayRef<FunctionDecl *>> Families;

public:
  BuiltinDeclarations(Sema &S, bool Is64Bit);

  /// Returns the declarations of the functions in \p Family, with the name
  /// \p Name. Omits those with generic pointers if the language version has
  /// none.
  ArrayRef<FunctionDecl *> declare(IdentifierInfo &Name,
                                   const BuiltinFamily &Family);

  /// Makes \p Redeclaration another declaration of the function \p Builtin.
  void redeclare(FunctionDecl &Redeclaration, const FunctionDecl &Builtin);

  /// Declares a function with any arguments, for calls that are errors.
  FunctionDecl *declareUnavailable(IdentifierInfo &Name);

  /// Returns the built-in function that \p Function declares, or null.
  const BuiltinFunction *getBuiltin(const FunctionDecl *Function) const {
    return Builtins.lookup(Function);
  }
  /// Returns the built-in function with the same name and type as \p Function,
  /// or null.
  const BuiltinFunction *findSame(const FunctionDecl &Function);

private:
  QualType getType(const BuiltinTypeCode &Type);
  QualType getNdrange();
  QualType getElement(BuiltinElement Element);
  QualType createType(const BuiltinTypeCode &Type);
  Prototype getPrototype(const BuiltinFunction &Function);
  Prototype createPrototype(const BuiltinFunction &Function);
  FunctionDecl *declareOne(IdentifierInfo &Name,
                           const BuiltinFunction &Function);
};

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_BUILTINDECLARATIONS_H
