/*
 * Checks three yes-or-no queries on instructions against a small function whose value names spell
 * out the expected answers.
 */
#include "IR/Intrinsics/InstructionQueries.h"
#include "Parse.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

// The name of each instruction lists the queries that are true for it.
TEST(InstructionQueries, Table) {
  KContext C;
  // Being atomic in this sense is narrower than it sounds: atomic.inc.oob counts, but
  // atomic.inc.range and a plain atomicrmw don't.
  auto M = parse(C, R"(
    declare i1 @llvm.kgpu.subgroup.ball(i1)
    declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
    declare i32 @llvm.kgpu.atomic.inc.range.i32.p1i32.i32(i32 addrspace(1)*, i32)
    declare i32 @llvm.kgpu.atomic.inc.oob(i32*, i32, i32, i32)
    declare float @sin(float)

    define void @f(i32* %private, i32 addrspace(1)* %global, i1 %b, float %x) {
      %deletable.lanes = call i1 @llvm.kgpu.subgroup.ball(i1 %b)
      %deletable = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 0, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> zeroinitializer, i32 0)
      %none = call i32 @llvm.kgpu.atomic.inc.range.i32.p1i32.i32(i32 addrspace(1)* %global, i32 0)
      %atomic = call i32 @llvm.kgpu.atomic.inc.oob(i32* %private, i32 0, i32 0, i32 0)
      %none2 = atomicrmw add i32* %private, i32 1 monotonic
      %none1 = call float @sin(float %x)
      ret void
    }
  )");
  for (Instruction &I : instructions(*M->getFunction("f"))) {
    // The return has no name and so no expectation.
    if (!I.hasName())
      continue;
    // Names are added in a fixed order, which the value names must follow, as in
    // "deletable.lanes".
    std::string Found;
    for (auto &[Name, Holds] :
         {std::pair(".deletable", KGPUIntrinsicCanBeDeleted(I)),
          std::pair(".lanes",
                    isSubgroupInstructionThatDependsOnWhoAreActive(I)),
          std::pair(".atomic", isAtomicInstruction(I))})
      if (Holds)
        Found += Name;
    // Drops the leading dot, and the digits that keep value names unique, so "none2" is compared
    // as "none".
    EXPECT_EQ(Found.empty() ? "none" : Found.substr(1),
              I.getName().rtrim("0123456789"));
  }
}
