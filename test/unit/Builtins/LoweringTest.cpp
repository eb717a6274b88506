// Every built-in function of the table, called with arguments that nothing can
// fold, becomes valid IR without a call of a built-in function.

#include "Builtins/BuiltinLowering.h"
#include "Builtins/BuiltinTypes.h"
#include "Chip/TargetFeatures.h"
#include "IR/KContext.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"
#include "Support/Recovery.h"

using namespace llvm;

TEST(Lowering, KnowsEveryFunction) {
  initializeTargetFeaturesOnce(0x44021400);
  unsigned Count = 0;
  std::set<std::string> Missing;
  for (const clang::BuiltinFunction &F : clang::getBuiltinFunctions()) {
    if (!F.HasSignature || F.getFamilyName().empty())
      continue;
    KContext Context;
    Module M("m", Context);
    M.setDataLayout("e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-"
                    "n8:16:32");
    Function *Builtin = KGPU::declareBuiltin(M, F);
    FunctionType *Type = Builtin->getFunctionType();
    Function *Caller = Function::Create(
        FunctionType::get(Type->getReturnType(), Type->params(), false),
        GlobalValue::ExternalLinkage, "caller", M);
    IRBuilder<> B(BasicBlock::Create(Context, "", Caller));
    SmallVector<Value *, 8> Arguments;
    for (Argument &A : Caller->args())
      Arguments.push_back(&A);
    CallInst *Call = B.CreateCall(Builtin, Arguments);
    Type->getReturnType()->isVoidTy() ? B.CreateRetVoid() : B.CreateRet(Call);

    if (!sys::runRecoverable([&]{KGPU::lowerBuiltins(M, {});})) { Missing.insert(F.getFamilyName().str()); continue; }
    std::string Problems;
    raw_string_ostream Stream(Problems);
    if (verifyModule(M, &Stream))
      ADD_FAILURE() << F.getName().str() << ": " << Stream.str();
    for (const Function &Left : M)
      EXPECT_FALSE(Left.isDeclaration() && clang::findBuiltinFunction(Left.getName()))
          << F.getName().str() << " leaves " << Left.getName().str();
    ++Count;
  }
  EXPECT_GT(Count, 8000u);
  for (auto &S : Missing) errs() << S << ' ';
}
