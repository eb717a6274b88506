//===- CalledBuiltins.h - Speed up calls of built-in functions --*- C++ -*-===//
//
// Clang's code generator checks many attributes for each call, and computes
// others for each function that it declares. Built-in functions don't need
// that. So their calls are redirected to functions without Clang's attributes,
// which are already declared in the module.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_CALLEDBUILTINS_H
#define KCLC_FRONTEND_CALLEDBUILTINS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/Attributes.h"

namespace clang {

class CodeGenerator;
class FunctionDecl;
class OpenCLAnalysis;
class Stmt;

class CalledBuiltins {
  const OpenCLAnalysis &Analysis;
  CodeGenerator &Generator;
  const llvm::AttributeList Attributes;
  /// The new functions, by the parser's declarations.
  llvm::DenseMap<const FunctionDecl *, FunctionDecl *> Declared;

public:
  CalledBuiltins(const OpenCLAnalysis &Analysis, CodeGenerator &Generator);

  /// Redirects \p Part if it calls a built-in function. Has to follow all
  /// checks of \p Part, which need the parser's declaration.
  void replace(Stmt &Part);

private:
  FunctionDecl *declare(const FunctionDecl &Builtin);
  void declareInModule(const FunctionDecl &D);
};

} // namespace clang

#endif // KCLC_FRONTEND_CALLEDBUILTINS_H
