#include "IR/ModuleFunctions.h"
#include "Parse.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

static std::string getOrder(const Module &M) {
  std::string Order;
  for (const Function &F : M)
    Order += F.getName();
  return Order;
}

TEST(ModuleFunctions, KernelsComeLastAndInTheirOrder) {
  KContext C;
  auto M = parse(C, R"(
    define void @a() { ret void }
    define void @b() { ret void }
    define i32 @c() { ret i32 ptrtoint (void ()* @d to i32) }
    define void @d() { ret void }
    !opencl.kernels = !{!0, !1, !2}
    !0 = !{void ()* @a, !3}
    !1 = !{void ()* @b, !4}
    !2 = !{void ()* @d, !5}
    !3 = !{!"kernel_index", i32 2}
    !4 = !{!"kernel_index", i32 0}
    !5 = !{!"kernel_index", i32 1}
  )");
  KGPU::sortKernelFunction(*M);
  EXPECT_EQ(getOrder(*M), "cbda");
  // The address of the second kernel.
  EXPECT_TRUE(match(
      cast<ReturnInst>(M->getFunction("c")->front().front()).getReturnValue(),
      PatternMatch::m_SpecificInt(1)));
}
