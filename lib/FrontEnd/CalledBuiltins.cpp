//===- CalledBuiltins.cpp - Speed up calls of built-in functions ----------===//

#include "FrontEnd/CalledBuiltins.h"
#include "FrontEnd/OpenCLAnalysis.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Expr.h"
#include "clang/CodeGen/CodeGenABITypes.h"
#include "clang/CodeGen/ModuleBuilder.h"
#include "llvm/IR/Module.h"

using namespace clang;

CalledBuiltins::CalledBuiltins(const OpenCLAnalysis &Analysis,
                               CodeGenerator &Generator)
    : Analysis(Analysis), Generator(Generator),
      // Results may depend on the active lanes: passes must not move a call to
      // other control flow, nor merge calls of two paths.
      Attributes(llvm::AttributeList::get(Generator.GetModule()->getContext(),
                                          llvm::AttributeList::FunctionIndex,
                                          {llvm::Attribute::Convergent,
                                           llvm::Attribute::NoMerge,
                                           llvm::Attribute::NoUnwind})) {}

void CalledBuiltins::declareInModule(const FunctionDecl &D) {
  llvm::Module &M = *Generator.GetModule();
  if (!M.getNamedValue(D.getName()))
    llvm::Function::Create(
        CodeGen::convertFreeFunctionType(Generator.CGM(), &D),
        llvm::GlobalValue::ExternalLinkage, D.getName(), M)
        ->setAttributes(Attributes);
}

FunctionDecl *CalledBuiltins::declare(const FunctionDecl &Builtin) {
  const BuiltinFunction *Function = Analysis.getBuiltin(&Builtin);
  if (!Function)
    return nullptr;
  ASTContext &C = Builtin.getASTContext();
  auto *Result =
      FunctionDecl::Create(C, C.getTranslationUnitDecl(), SourceLocation(),
                           SourceLocation(), &C.Idents.get(Function->getName()),
                           Builtin.getType(), nullptr, SC_Extern);
  Result->setParams(Builtin.parameters());
  declareInModule(*Result);
  return Result;
}

void CalledBuiltins::replace(Stmt &Part) {
  auto *Call = dyn_cast<CallExpr>(&Part);
  auto *Name =
      Call ? dyn_cast<DeclRefExpr>(Call->getCallee()->IgnoreParenImpCasts())
           : nullptr;
  const auto *Callee = Name ? dyn_cast<FunctionDecl>(Name->getDecl()) : nullptr;
  // The program may still define a function that it has declared itself.
  if (!Callee || !Callee->isImplicit())
    return;
  const auto [Known, IsNew] = Declared.try_emplace(Callee);
  if (IsNew)
    Known->second = declare(*Callee);
  if (Known->second)
    Name->setDecl(Known->second);
}
