//===- ConstantOperandsTest.cpp - Expand shared constant expressions once -===//

#include "CodeGen/Prepare/Constants/ConstantOperands.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "gtest/gtest.h"

using namespace llvm;

/// A hash of an address is a constant expression, in which each step uses the
/// previous one twice.
TEST(ConstantOperands, ExpandsSharedOperandsOnce) {
  constexpr unsigned Steps = 64;
  LLVMContext Context;
  Module M("", Context);
  IRBuilder<> B(Context);
  auto *Table = new GlobalVariable(M, B.getInt32Ty(), /*isConstant=*/true,
                                   GlobalValue::InternalLinkage, B.getInt32(1));
  Constant *Hash = ConstantExpr::getPtrToInt(Table, B.getInt32Ty());
  for (unsigned N = 0; N < Steps; ++N)
    Hash =
        ConstantExpr::getXor(Hash, ConstantExpr::getMul(Hash, B.getInt32(5)));
  Function *F = Function::Create(FunctionType::get(B.getInt32Ty(), false),
                                 GlobalValue::ExternalLinkage, "f", M);
  B.SetInsertPoint(BasicBlock::Create(Context, "", F));
  B.CreateRet(Hash);

  EXPECT_TRUE(KGPU::legalizeConstantOperands(*F));
  EXPECT_EQ(F->getInstructionCount(), 2 * Steps + 2);
  EXPECT_FALSE(verifyFunction(*F, &errs()));
}
