/*
 * Checks how constant registers are shared out among constant data, kernel arguments and promoted
 * buffers, and how many remain as the budget. Each test parses IR text and passes the module with
 * the fixture's target machine to the budget functions, which also record results in that machine.
 * The tests therefore look both at the returned layout and at what the target machine remembers.
 */
#include "CodeGen/Target/ConstantBudget.h"
#include "Chip/TargetFeatures.h"
#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
struct ConstantBudgetTest : TargetFixture {
  // Owns the module returned last. The next parse destroys it, so references to an earlier module
  // or its functions must not be used after that.
  std::unique_ptr<Module> Parsed;

  Module &parse(const Twine &Text) {
    Parsed = parseModule(Text);
    return *Parsed;
  }
  void SetUp() override { initializeTargetFeaturesOnce(0x44021400); }
};
} // namespace

// The target machine of the fixture has the 64-bit form.
TEST_F(ConstantBudgetTest, ArgumentsFollowTheTables) {
  const char *Kernel = R"(
    define void @k(i32 %a, <2 x i32> %b, <4 x float> %c) { ret void }
    !opencl.kernels = !{!0}
    !0 = !{void (i32, <2 x i32>, <4 x float>)* @k})";
  ConstantMemLayout Layout = getCLMinConstantMemBudget(*TM, parse(Kernel));
  EXPECT_EQ(Layout.ArgumentStart, 80u);
  EXPECT_EQ(Layout.ArgumentEnd, 89u); // every argument starts at an even place
  EXPECT_EQ(Layout.Budget, 1024 - 89);

  Module &M = parse(Twine(Kernel) + R"(
    @used = addrspace(2) constant [4 x i32] zeroinitializer
    @unused = addrspace(2) constant [4 x i32] zeroinitializer
    define i32 @f() {
      %v = load i32, i32 addrspace(2)* getelementptr ([4 x i32], [4 x i32] addrspace(2)* @used, i32 0, i32 1)
      ret i32 %v
    })");
  Layout = getCLMinConstantMemBudget(*TM, M);
  // The used array takes 4 words, which moves the arguments from 80 to 84. The unused one takes no
  // space.
  EXPECT_EQ(Layout.AggregateStart, 80u);
  EXPECT_EQ(Layout.ArgumentStart, 84u);
  // Without functions there is nothing to give a budget to, but a declaration is already enough
  // for the full 1024.
  EXPECT_EQ(getCLMinConstantMemBudget(*TM, parse("")).Budget, 0);
  EXPECT_EQ(getCLMinConstantMemBudget(*TM, parse("declare void @f()")).Budget,
            1024);
}

TEST_F(ConstantBudgetTest, ConstantPointersMayBringTheirData) {
  Module &M = parse(R"(
    define void @k(i32 %n, float addrspace(2)* %small, i8 addrspace(2)* %bytes) { ret void }
    !opencl.kernels = !{!0}
    !max_constant_size = !{!1}
    !0 = !{void (i32, float addrspace(2)*, i8 addrspace(2)*)* @k}
    !1 = !{void (i32, float addrspace(2)*, i8 addrspace(2)*)* @k, !2}
    !2 = !{i32 1, i32 70, i32 2, i32 16})");
  // The metadata lists argument 1 with 70 bytes and argument 2 with 16. Only the first is
  // promotable, and 70 bytes are rounded up to 18 words.
  SmallVector<ArgVal, 4> Promotable;
  ConstantMemLayout Plain =
      getCLMinConstantMemBudget(*TM, M, false, &Promotable);
  ASSERT_EQ(Promotable.size(), 1u);
  EXPECT_EQ(Promotable[0].Serial, 1);
  EXPECT_EQ(Promotable[0].NumWords, 18u);
  ArgVal Entry;
  // The call above has also entered the promotable argument in the target machine.
  EXPECT_TRUE(TM->Globals.getEntryFromConstArgMap(1, Entry));
  EXPECT_FALSE(TM->Globals.getEntryFromConstArgMap(2, Entry));
  // Blocks of 16 components each.
  EXPECT_EQ(Plain.ArgumentEnd, 87u);
  // Arguments end at 87, which is rounded up to 96, and the 18 words of data take 32, so 896
  // remain.
  EXPECT_EQ(getCLMinConstantMemBudget(*TM, M, true).Budget, 1024 - 96 - 32);
}

TEST_F(ConstantBudgetTest, ExtendedBudgetNeedsKnownLocalMemory) {
  const char *Kernel = R"(
    define void @k() { ret void }
    !opencl.kernels = !{!0}
    !0 = !{void ()* @k}
  )";
  // Only local memory that can be attributed to the kernel keeps the larger budget: @k.tmp carries
  // the kernel's name, while @tmp does not. A large variable, or a function that takes a local
  // pointer, also brings the budget back to 1024.
  struct {
    const char *More;
    unsigned Budget;
  } Cases[] = {{"", 2048},
               {"@k.tmp = addrspace(3) global [10 x i32] undef", 2048},
               {"@tmp = addrspace(3) global i32 undef", 1024},
               {"@k.tmp = addrspace(3) global [30000 x i8] undef", 1024},
               {"declare void @f(i32 addrspace(3)*)", 1024}};
  for (auto &Case : Cases) {
    Module &M = parse(Twine(Kernel) + Case.More);
    Function *K = M.getFunction("k");
    // Each parse creates a new function, so its call graph entry and its flag have to be set
    // again. They are the same in every case, which leaves local memory as the only difference.
    TM->Functions.addCallGraphInfo(*K, nullptr);
    TM->Functions.note(*K, FuncCallsLdck);
    EXPECT_EQ(getDefaultConstantMemBudget(*TM, M), Case.Budget) << Case.More;
    // The kernel must be recorded exactly when it got the larger budget.
    EXPECT_EQ(TM->ExtendedConstBudgetKernels.count(K), Case.Budget == 2048);
  }
}

TEST_F(ConstantBudgetTest, LastRegister) {
  TM->set_last_const_register(constReg(5, true));
  EXPECT_EQ(TM->Constants.getUsedEnd(), 3u);
  // A lower register must not bring the end back down, so it stays at 3.
  TM->set_last_const_register(constReg(1, false));
  EXPECT_EQ(TM->Constants.getUsedEnd(), 3u);
}
