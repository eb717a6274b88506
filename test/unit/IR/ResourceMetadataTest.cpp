#include "IR/Metadata/ResourceMetadata.h"
#include "Parse.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using KGPU::ResourceUsage;

TEST(ResourceMetadata, Instructions) {
  KContext C;
  auto M = parse(C, "define void @f(i32* %p) { store i32 0, i32* %p "
                    "store i32 1, i32* %p ret void }");
  Instruction &First = *inst_begin(*M->getFunction("f"));
  Instruction &Second = *First.getNextNode();
  SmallVector<ResourceUsage, 2> Read;
  EXPECT_FALSE(ResourceUsage::copyMetadata(First, Second));
  ResourceUsage Usages[] = {{{0, -1, 2, 3, 4, 5, 6, 7}}, {{8}}};
  ResourceUsage::setMetadata(First, Usages);
  EXPECT_TRUE(ResourceUsage::copyMetadata(First, Second));
  EXPECT_TRUE(ResourceUsage::getFromMetadata(Second, Read));
  ASSERT_EQ(Read.size(), 2u);
  EXPECT_EQ(Read[0].Words, Usages[0].Words);
  EXPECT_EQ(Read[1].Words, Usages[1].Words);
}

TEST(ResourceMetadata, Kernels) {
  KContext C;
  auto M = parse(C, R"(
    define void @k() { ret void }
    define void @other() { ret void }
    !wave_pair_mode = !{!0}
    !0 = !{void ()* @k, !1}
    !1 = !{!"wave_pair_mode", i32 2}
  )");
  Function &Kernel = *M->getFunction("k"), &Other = *M->getFunction("other");
  KGPU::setOpenCLResourceMetadata(Other, {}, {});
  EXPECT_FALSE(M->getNamedMetadata("opencl_resource_usage"));
  KGPU::setOpenCLResourceMetadata(Other, {1}, {});
  KGPU::setOpenCLResourceMetadata(Kernel, {3, -1}, {{0, 0x14}});
  KGPU::setOpenCLResourceMetadata(Kernel, {9}, {});
  SmallVector<int, 2> Slots;
  KGPU::getOpenCLResourceMetadata(Kernel, Slots);
  EXPECT_EQ(Slots, (SmallVector<int, 2>{3, -1}));
  SmallVector<KGPU::OpenCLSamplerLiteral, 2> Samplers;
  KGPU::getOpenCLResourceMetadata(Kernel, Samplers);
  ASSERT_EQ(Samplers.size(), 1u);
  EXPECT_EQ(Samplers[0].SamplerDescriptor, 0x14u);
  EXPECT_EQ(KGPU::getOpenCLWavePairModeFromMetadata(Kernel), 2u);
  EXPECT_EQ(KGPU::getOpenCLWavePairModeFromMetadata(Other), 0u);
}
