#include "Analysis/CostModel.h"
#include "IR/KContext.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"
#include <gtest/gtest.h>

using namespace llvm;

class CostModel : public testing::Test {
protected:
  KContext C;
  Module M{"m", C};
  Function *F = Function::Create(FunctionType::get(Type::getVoidTy(C), false),
                                 Function::ExternalLinkage, "f", M);
  TargetTransformInfo TTI = KGPU::getTargetTransformInfo(*F);
  Type *Float = Type::getFloatTy(C);
  VectorType *getVector(unsigned N) { return FixedVectorType::get(Float, N); }
};

TEST_F(CostModel, Memory) {
  const struct {
    unsigned NumElements, AddressSpace, Cost;
  } Cases[] = {{4, 1, 10}, {4, 3, 2}, {4, 2, 0}, {5, 1, 20}, {5, 3, 4}};
  for (auto &Case : Cases)
    EXPECT_EQ(TTI.getMemoryOpCost(Instruction::Load,
                                  getVector(Case.NumElements), Align(4),
                                  Case.AddressSpace),
              Case.Cost);
}

TEST_F(CostModel, Vectors) {
  EXPECT_EQ(TTI.getVectorInstrCost(Instruction::InsertElement, getVector(4), 1),
            0);
  EXPECT_EQ(TTI.getVectorInstrCost(Instruction::InsertElement, getVector(4), 2),
            1);
  EXPECT_EQ(TTI.getShuffleCost(TargetTransformInfo::SK_InsertSubvector,
                               getVector(4), None, 2, getVector(2)),
            4);
  EXPECT_EQ(TTI.getShuffleCost(TargetTransformInfo::SK_InsertSubvector,
                               getVector(4), None, 4, getVector(2)),
            0);
  EXPECT_EQ(TTI.getArithmeticInstrCost(Instruction::FAdd, getVector(4)), 5);
  // The default costs, which count instructions.
  EXPECT_EQ(TTI.getArithmeticInstrCost(Instruction::FAdd, getVector(4),
                                       TargetTransformInfo::TCK_CodeSize),
            1);
}

TEST_F(CostModel, Addresses) {
  for (int64_t Offset : {-4097, -4096, 0, 4095, 4096})
    EXPECT_EQ(TTI.isLegalAddressingMode(Float, nullptr, Offset, true, 1),
              Offset >= -4096 && Offset < 4096);
  EXPECT_FALSE(TTI.isLegalAddressingMode(Float, nullptr, 0, true, 2));
}
