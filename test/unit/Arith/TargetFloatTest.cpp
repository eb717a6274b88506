//===- TargetFloatTest.cpp - Constant arithmetic by the GPU's rules -------===//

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

TEST(TargetFloat, ConvertsIntegersLikeTheGPU) {
  KContext GPU;
  GPU.setTargetData("k720v1", /*UseHostMath=*/false);
  auto ToInteger = [&](float X, bool IsSigned) {
    return convertToInteger(APFloat(X), 32, IsSigned, RoundingMode::TowardZero,
                            GPU)
        ->getExtValue();
  };
  EXPECT_EQ(ToInteger(3e9f, true), 0x7FFFFFFF);
  EXPECT_EQ(ToInteger(-1.5f, true), -1);
  EXPECT_EQ(ToInteger(-1.5f, false), 0);
}
