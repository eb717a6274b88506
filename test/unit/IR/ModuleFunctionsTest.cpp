#include "IR/ModuleFunctions.h"
#include "Parse.h"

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
    define void @c() { ret void }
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
}

TEST(ModuleFunctions, OnlyCallsOfBodiesCount) {
  KContext C;
  auto HasCalls = [&C](std::string Callee) {
    return KGPU::hasCallsOrKEK(
        *parse(C, "define void @f() { call void @g() ret void } " + Callee));
  };
  EXPECT_TRUE(HasCalls("define void @g() { ret void }"));
  EXPECT_FALSE(HasCalls("declare void @g()"));
}
