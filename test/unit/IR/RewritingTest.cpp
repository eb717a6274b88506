//===- RewritingTest.cpp - Helpers that change instructions ---------------===//

#include "IR/IRVerifier.h"
#include "IR/ImageAttributes.h"
#include "IR/KGPUIntrinsics.h"
#include "IR/Metadata/GraphicsMetadata.h"
#include "IR/Rewrite/ImageLoads.h"
#include "IR/Rewrite/MangleHelper.h"
#include "IR/Rewrite/UseReplacement.h"
#include "IR/Rewrite/VectorCast.h"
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
        call void @llvm.kgpu.fcombine2.f32(float %old, float %old)
        call void @g(float %old)
        ret float %old
      }
      !0 = !{}
    )");
    Function &F = *M->getFunction("f");
    SmallVector<Instruction *, 4> Users;
    for (Instruction &I : instructions(F))
      Users.push_back(&I);
    KGPU::preserveOperands(cast<CallInst>(*Users[1]));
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
  const char *Names[] = {"_Z1xiii", "_Z1xDv4_iS_", "_Z1xDv4_bDv4_iDv4_i",
                         "_Z1xDhDhb", "_Z1xblll"};
  auto Name = std::begin(Names);
  for (Instruction &I : instructions(*M->getFunction("f")))
    if (!I.isTerminator())
      EXPECT_EQ(
          MangleHelper::mangleInstructionToFnNameWithReturnTy("x", true, I),
          *Name++);
  EXPECT_EQ(MangleHelper::mangleInstructionToFnName(
                "__idiv", false, *inst_begin(*M->getFunction("f"))),
            "_Z6__idivjj");
}

TEST(VectorCast, KeepsTheBits) {
  KContext C;
  auto M = parse(C, "define void @f(<2 x i64> %v) { ret void }");
  Argument *V = M->getFunction("f")->getArg(0);
  Instruction *End = &*inst_begin(*M->getFunction("f"));
  Value *Words = KGPU::castToVectorOf(Type::getInt32Ty(C), V, End);
  EXPECT_EQ(Words->getType(), FixedVectorType::get(Type::getInt32Ty(C), 4));
  EXPECT_EQ(KGPU::castToVectorOf(Type::getInt64Ty(C), V, End), V);
}

TEST(ImageLoads, BothWays) {
  KContext C;
  auto M = parse(C, R"(
    declare <4 x i32> @llvm.kgpu.isample.v4i32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
    define <4 x i32> @f(i32 %image, <2 x i32> %at, i32 %offset) {
      %r = call <4 x i32> @llvm.kgpu.isample.v4i32.v2i32.i32.i32(i32 4195369, i32 %image, i32 0, <2 x i32> %at, i32 0, i32 %offset, i32 0)
      ret <4 x i32> %r
    }
  )");
  KGPU::upgradeIntrinsicAttributes(*M);
  auto &ISAM = cast<CallInst>(*inst_begin(*M->getFunction("f")));
  const uint32_t Word = 1 | 1 << 3 | 1 << 5 | 1 << 10 | 1 << 22;
  ASSERT_EQ(KGPU::getResourceAttributes(ISAM), Word);
  CallInst *LDIB = KGPU::convertISAMToLDIB(ISAM);
  EXPECT_EQ(KGPU::getResourceAttributes(*LDIB),
            1u | 1 << 2 | 1 << 4 | 1 << 8 | 1 << 18 | 1 << 25);
  EXPECT_EQ(KGPU::getResourceAttributes(*KGPU::convertLDIBToISAM(*LDIB)), Word);
  EXPECT_FALSE(KGPU::verifyModule(*M, &errs()));
}

TEST(GraphicsMetadata, PixelShaderFlags) {
  KContext C;
  auto M = parse(C, "@__kstr_PSMetaInfo = internal global [12 x i32] "
                    "zeroinitializer");
  KGPU::addPSMetadataFlags(*M, 4);
  KGPU::addPSMetadataFlags(*M, 1);
  EXPECT_EQ(KGPU::getPixelShaderInfo(*M), KGPU::PixelShaderInfo{5});
}
