//===- RedeclaredBuiltins.cpp - Resolve redeclared built-in functions -----===//

#include "FrontEnd/RedeclaredBuiltins.h"
#include "FrontEnd/OpenCLAnalysis.h"
#include "clang/AST/Decl.h"
#include "clang/CodeGen/ModuleBuilder.h"
#include "llvm/IR/Module.h"

using namespace clang;

void clang::resolveRedeclaredBuiltins(OpenCLAnalysis &Analysis,
                                      CodeGenerator &Generator) {
  llvm::Module *M = Generator.GetModule();
  if (!M)
    return;
  for (llvm::Function &F : llvm::make_early_inc_range(*M)) {
    const auto *Declared = dyn_cast_or_null<FunctionDecl>(
        F.isDeclaration() ? Generator.GetDeclForMangledName(F.getName())
                          : nullptr);
    const BuiltinFunction *Builtin =
        Declared ? Analysis.findSameBuiltin(*Declared) : nullptr;
    if (!Builtin || F.getName() == Builtin->getName())
      continue;
    if (isInternalRoutine(F.getName())) {
      F.addFnAttr(BuiltinNameAttribute, Builtin->getName());
      continue;
    }
    if (llvm::Function *Known = M->getFunction(Builtin->getName())) {
      F.replaceAllUsesWith(llvm::ConstantExpr::getBitCast(Known, F.getType()));
      F.eraseFromParent();
    } else {
      F.setName(Builtin->getName());
    }
  }
}
