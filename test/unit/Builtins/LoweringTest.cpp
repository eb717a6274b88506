// Lowers a call of every built-in function, with arguments that can't be
// folded. The result must be valid IR without undefined functions.

#include "Builtins/BuiltinLowering.h"
#include "Builtins/BuiltinTypes.h"
#include "Builtins/Library/BuiltinLibrary.h"
#include "Chip/DataLayout.h"
#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/IRVerifier.h"
#include "IR/KContext.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;

TEST(Lowering, KnowsEveryFunction) {
  initializeTargetFeaturesOnce(0x44021400);
  unsigned Count = 0;
  for (const clang::BuiltinFunction &F : clang::getBuiltinFunctions()) {
    const StringRef Family = F.getFamilyName();
    if (Family.contains("ndrange")) // Returns a structure in memory.
      continue;
    KContext Context;
    Module M("m", Context);
    M.setDataLayout(getKGPUDataLayout(false, false));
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

    if (!sys::runRecoverable([&] {
          KGPU::lowerBuiltins(M, {});
          KGPU::linkBuiltinLibrary(M);
        })) {
      ADD_FAILURE() << F.getName().str();
      continue;
    }
    std::string Problems;
    raw_string_ostream Stream(Problems);
    if (KGPU::verifyModule(M, &Stream))
      ADD_FAILURE() << F.getName().str() << ": " << Stream.str();
    for (const Function &Left : M)
      EXPECT_TRUE(!Left.isDeclaration() || Left.isIntrinsic())
          << F.getName().str() << " leaves " << Left.getName().str();
    ++Count;
  }
  EXPECT_GT(Count, 8000u);
}
