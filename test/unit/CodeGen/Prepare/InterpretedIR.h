//===- InterpretedIR.h - Execute IR in the interpreter ----------*- C++ -*-===//
//
// Tests of passes compare the results of a function before and after the pass.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNIT_INTERPRETEDIR_H
#define KCLC_TEST_UNIT_INTERPRETEDIR_H

#include "../../../host/IntegerIntrinsics.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/ExecutionEngine/GenericValue.h"
#include "llvm/ExecutionEngine/Interpreter.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Pass.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

namespace llvm {

/// Executes the function i64 @f(i64, i64) of a module after some passes.
class InterpretedIR {
public:
  InterpretedIR(const std::string &Text, ArrayRef<Pass *> ToRun = {}) {
    std::unique_ptr<Module> M = parse(Text);
    legacy::PassManager Passes;
    for (Pass *P : ToRun)
      Passes.add(P);
    Passes.run(*M);
    for (Function &Callee : *M)
      if (unsigned Id = KGPU::getIntrinsicID(Callee))
        defineIntrinsic(Callee, Id);
    EXPECT_FALSE(verifyModule(*M, &errs())) << Text;
    F = M->getFunction("f");
    Engine.reset(EngineBuilder(std::move(M))
                     .setEngineKind(EngineKind::Interpreter)
                     .create());
  }

  uint64_t run(uint64_t X, uint64_t Y) {
    GenericValue Arguments[2];
    Arguments[0].IntVal = APInt(64, X);
    Arguments[1].IntVal = APInt(64, Y);
    return Engine->runFunction(F, Arguments).IntVal.getZExtValue();
  }

  Function &getFunction() { return *F; }

private:
  std::unique_ptr<Module> parse(const std::string &Text) {
    SMDiagnostic Error;
    std::unique_ptr<Module> M = parseAssemblyString(Text, Error, Context);
    EXPECT_TRUE(M) << Error.getMessage().str() << Text;
    return M;
  }

  /// Defines a body for an intrinsic, which the interpreter doesn't support.
  static void defineIntrinsic(Function &F, unsigned Id) {
    IRBuilder<> B(BasicBlock::Create(F.getContext(), "", &F));
    SmallVector<Value *, 4> Args;
    for (Argument &A : F.args())
      Args.push_back(&A);
    const bool IsAccess = KGPU::isCreateMap(Id) ||
                          Id == Intrinsic::kgpu_iload_component ||
                          Id == Intrinsic::kgpu_fload_component;
    Value *Result = IsAccess ? emitVectorAccess(B, F.getReturnType(), Args)
                             : emitIntegerIntrinsic(B, Id, Args);
    if (!Result)
      return F.deleteBody();
    B.CreateRet(Result);
    F.setName("body." + F.getName());
    F.setAttributes(AttributeList());
  }

  /// Emits the intrinsics that build a vector of type \p T, or load an element
  /// of type \p T.
  static Value *emitVectorAccess(IRBuilder<> &B, Type *T,
                                 ArrayRef<Value *> Args) {
    if (!T->isVectorTy())
      return B.CreateLoad(
          T,
          B.CreateGEP(T, B.CreateBitCast(Args[0], T->getPointerTo()), Args[1]));
    Value *Result = UndefValue::get(T);
    for (unsigned I = 0; I != Args.size(); ++I)
      Result = B.CreateInsertElement(Result, Args[I], I);
    return Result;
  }

  KContext Context;
  Function *F = nullptr;
  std::unique_ptr<ExecutionEngine> Engine;
};

} // namespace llvm

#endif // KCLC_TEST_UNIT_INTERPRETEDIR_H
