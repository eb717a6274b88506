//===- RewritingTest.cpp - Shared rewrites of instructions ----------------===//

#include "IR/Rewrite/MangleHelper.h"
#include "IR/Rewrite/UseReplacement.h"
#include "Parse.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

TEST(UseReplacement, CombineOperands) {
  for (bool IsPrepared : {false, true}) {
    KContext C;
    auto M = parse(C, R"(
      declare void @llvm.kgpu.fcombine2.f32(float, float)
      declare void @g(float)
      define float @f(float %old, float %new) {
        call void @llvm.kgpu.fcombine2.f32(float %old, float %old), !other !0
        call void @llvm.kgpu.fcombine2.f32(float %old, float %old), !preserve !0
        call void @g(float %old)
        ret float %old
      }
      !0 = !{}
    )");
    Function &F = *M->getFunction("f");
    SmallVector<Instruction *, 4> Users;
    for (Instruction &I : instructions(F))
      Users.push_back(&I);
    if (IsPrepared)
      KGPU::markSelectionPrepared(*M);
    KGPU::replaceAllUsesWith(*F.getArg(0), *F.getArg(1));
    for (unsigned Operand : {0, 1}) {
      EXPECT_EQ(isa<UndefValue>(Users[0]->getOperand(Operand)), !IsPrepared);
      EXPECT_EQ(Users[1]->getOperand(Operand), F.getArg(1));
    }
    EXPECT_EQ(Users[2]->getOperand(0), F.getArg(1));
    EXPECT_EQ(Users[3]->getOperand(0), F.getArg(1));
    EXPECT_TRUE(F.getArg(0)->use_empty());
  }
}

TEST(MangleHelper, Names) {
  KContext C;
  auto M = parse(C, R"(
    define void @f(i32 %i, i64 %l, half %h, <4 x i32> %v, <4 x float> %w, i1 %b) {
      %a = sdiv i32 %i, %i
      %b1 = udiv <4 x i32> %v, %v
      %c = select <4 x i1> zeroinitializer, <4 x i32> %v, <4 x i32> %v
      %d = fcmp olt half %h, %h
      %e = select i1 %b, i64 %l, i64 %l
      ret void
    }
  )");
  const char *Names[] = {"_Z1xii", "_Z1xDv4_iS_", "_Z1xDv4_bDv4_iDv4_i",
                         "_Z1xDhDh", "_Z1xbll"};
  auto Name = std::begin(Names);
  for (Instruction &I : instructions(*M->getFunction("f")))
    if (!I.isTerminator())
      EXPECT_EQ(MangleHelper::mangleInstructionToFnName("x", true, I), *Name++);
  EXPECT_EQ(MangleHelper::mangleInstructionToFnName(
                "__idiv", false, *inst_begin(*M->getFunction("f"))),
            "_Z6__idivjj");
}
