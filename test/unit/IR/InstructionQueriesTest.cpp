#include "IR/InstructionQueries.h"
#include "Parse.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

// Each instruction is named after the queries that hold for it.
TEST(InstructionQueries, Table) {
  KContext C;
  auto M = parse(C, R"(
    @buffer = external addrspace(8388608) global i32
    @constants = external addrspace(8388609) global i32
    !kgpu.named_addrspace.bases = !{!0, !1}
    !kgpu.symbols.buffer = !{!2, !0}
    !kglnext_cb_locations = !{!2, !1}
    !0 = !{i32 addrspace(8388608)* @buffer}
    !1 = !{i32 addrspace(8388609)* @constants}
    !2 = !{}
    declare i1 @llvm.kgpu.subgroup.ball(i1)
    declare float @llvm.kgpu.dsx.f32(float)
    declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
    declare i32 @llvm.kgpu.atomic.inc.range.i32.p1i32.i32(i32 addrspace(1)*, i32)
    declare i32 @llvm.kgpu.atomic.inc.oob(i32*, i32, i32, i32)
    declare void @llvm.kgpu.store.uav.i32.v4i32(i32, i32, i32, i32, <4 x i32>)
    declare float @sin(float)

    define void @f(i32* %private, i32 addrspace(1)* %global, i1 %b, float %x, i32 %i) {
      %deletable.lanes = call i1 @llvm.kgpu.subgroup.ball(i1 %b)
      %deletable.gradient = call float @llvm.kgpu.dsx.f32(float %x)
      %deletable.gradient1 = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 0, i32 0, i32 0, <2 x i32> zeroinitializer, i32 1, <2 x float> zeroinitializer, i32 0)
      %deletable = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 0, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> zeroinitializer, i32 0)
      %deletable1 = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 0, i32 0, i32 0, <2 x i32> zeroinitializer, i32 %i, <2 x float> zeroinitializer, i32 0)
      %none = call i32 @llvm.kgpu.atomic.inc.range.i32.p1i32.i32(i32 addrspace(1)* %global, i32 0)
      %atomic.writes = call i32 @llvm.kgpu.atomic.inc.oob(i32* %private, i32 0, i32 0, i32 0)
      %writes = atomicrmw add i32* %private, i32 1 monotonic
      %none1 = call float @sin(float %x)
      %constant = load i32, i32 addrspace(8388609)* getelementptr (i32, i32 addrspace(8388609)* @constants, i32 1)
      %none2 = load i32, i32 addrspace(8388608)* getelementptr (i32, i32 addrspace(8388608)* @buffer, i32 1)
      call void @llvm.kgpu.store.uav.i32.v4i32(i32 0, i32 0, i32 0, i32 0, <4 x i32> zeroinitializer)
      store i32 0, i32 addrspace(1)* %global
      store i32 0, i32 addrspace(8388608)* @buffer
      ret void
    }
    define void @g(i32* %private) {
      store i32 0, i32* %private
      store i32 0, i32 addrspace(8388609)* @constants
      ret void
    }
  )");
  for (Instruction &I : instructions(*M->getFunction("f"))) {
    if (I.isTerminator())
      continue;
    std::string Found;
    for (auto &[Name, Holds] :
         {std::pair(".deletable", KGPUIntrinsicCanBeDeleted(I)),
          std::pair(".lanes",
                    isSubgroupInstructionThatDependsOnWhoAreActive(I)),
          std::pair(".gradient", isImplicitGradientInstruction(I)),
          std::pair(".atomic", isAtomicInstruction(I)),
          std::pair(".writes", hasGlobalWrite(I)),
          std::pair(".constant", isLoadFromConstBuf(I))})
      if (Holds)
        Found += Name;
    std::string Expected =
        I.hasName() ? I.getName().rtrim("0123456789").str() : "writes";
    EXPECT_EQ(Found.empty() ? "none" : Found.substr(1), Expected);
  }
  for (Instruction &I : instructions(*M->getFunction("g")))
    EXPECT_FALSE(hasGlobalWrite(I));
}

TEST(InstructionQueries, ImmediateOffsets) {
  KContext C;
  auto M = parse(C, R"(
    declare <4 x i32> @llvm.kgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
    define void @f(i32 %offset, <4 x i32> %v) {
      %yes = extractelement <4 x i32> %v, i32 %offset
      %yes1 = inttoptr i32 %offset to i32*
      %yes2 = call <4 x i32> @llvm.kgpu.ldc.v4i32(i32 0, i32 0, i32 0, i32 %offset, i32 0, i32 0), !promote.ldc !0
      %no = call <4 x i32> @llvm.kgpu.ldc.v4i32(i32 0, i32 0, i32 0, i32 %offset, i32 0, i32 0)
      %no1 = insertelement <4 x i32> %v, i32 %offset, i32 0
      %no2 = add i32 %offset, 1
      ret void
    }
    !0 = !{}
  )");
  Function &F = *M->getFunction("f");
  for (Instruction &I : instructions(F))
    if (!I.isTerminator())
      EXPECT_EQ(canUseImmediateOffset(I, *F.getArg(0)),
                I.getName().startswith("yes"))
          << I.getName().str();
}
