//===- CalledBuiltins.h - Calls for the code generator ----------*- C++ -*-===//
//
// Clang's code generator looks for thirty attributes at each call and computes
// a dozen for each function that it declares. Of a built-in function nothing is
// read but its name and the arguments. So calls get functions without
// attributes here, which the module declares already.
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
  /// By what the parser has declared.
  llvm::DenseMap<const FunctionDecl *, FunctionDecl *> Declared;

public:
  CalledBuiltins(const OpenCLAnalysis &Analysis, CodeGenerator &Generator);

  /// To be called when nothing is left to check in \p Part.
  void replace(Stmt &Part);

private:
  FunctionDecl *declare(const FunctionDecl &Builtin);
  void declareInModule(const FunctionDecl &D);
};

} // namespace clang

#endif // KCLC_FRONTEND_CALLEDBUILTINS_H
