//===- TargetFloatTest.cpp - APFloat arithmetic as on the GPU -------------===//

#include "Arith/TargetFloat.h"
#include "IR/KContext.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace llvm::KGPU;

TEST(TargetFloat, FollowsTheGPUWhereTheContextDoes) {
  KContext IEEE, GPU;
  GPU.setTargetData("k720v1", /*UseHostMath=*/false);
  const APFloat Denormal(0x1p-140f), Smaller(0x1p-145f);
  EXPECT_EQ(compare(Denormal, Smaller, IEEE), APFloat::cmpGreaterThan);
  EXPECT_EQ(compare(Denormal, Smaller, GPU), APFloat::cmpEqual);
  EXPECT_FALSE(apply(FloatOperation::Add, Denormal, Smaller, IEEE).isPosZero());
  EXPECT_TRUE(apply(FloatOperation::Add, Denormal, Smaller, GPU).isPosZero());
}
