#include "IR/KernelQueries.h"
#include "IR/AttributeWord.h"
#include "Parse.h"

using namespace llvm;
using namespace llvm::KGPU;

TEST(AttributeWord, Text) {
  AttributeWord Hint = AttributeWord(AttrKernel).setSchedulerHint(17);
  EXPECT_EQ(Hint.getAsString(), "kernel SchedulerHint 1");
  AttributeWord Mixed = AttributeWord(AttrLimits1KGroup)
                            .add(AttrBVHImage)
                            .add(AttrTensor)
                            .setAcc16Mode(AttributeWord::Acc16Off);
  EXPECT_EQ(Mixed.getAsString(),
            "Acc16Bit 3 _bvh_image_ _1k_wg_size_limit_ _tensor_");
  for (AttributeWord Word : {Hint, Mixed, AttributeWord()})
    EXPECT_EQ(AttributeWord::fromString(Word.getAsString()), Word);
  EXPECT_EQ(AttributeWord::fromString("  kernel  unknown Acc16Bit"),
            AttributeWord(AttrKernel));
}

TEST(AttributeWord, ChangesAreSeen) {
  KContext C;
  Module M("m", C);
  Type *I32 = Type::getInt32Ty(C);
  Function *F = Function::Create(FunctionType::get(I32, {I32, I32}, false),
                                 Function::ExternalLinkage, "f", M);
  Argument &Second = *F->getArg(1);
  setAttributeWord(Second, AttributeWord(AttrConst).add(AttrVolatile));
  setAttributeWord(*F, AttrKernel);
  EXPECT_TRUE(hasConstQualifierAttr(Second));
  EXPECT_FALSE(hasConstQualifierAttr(*F->getArg(0)));
  setAttributeWord(Second, getAttributeWord(Second).remove(AttrConst));
  EXPECT_FALSE(hasConstQualifierAttr(Second));
  EXPECT_TRUE(hasVolatileQualifierAttr(Second));
  EXPECT_TRUE(isOpenclKernelFunction(*F));
  setAttributeWord(*F, {});
  EXPECT_FALSE(isOpenclKernelFunction(*F));
  EXPECT_TRUE(F->getAttributes().getFnAttrs() == AttributeSet());
}

TEST(KernelQueries, Kernels) {
  KContext C;
  auto M = parse(C, R"(
    define void @marked() "kgpu.attr"="nothing kernel" { ret void }
    define void @state() "kgpu.attr"="_state_function_" { ret void }
    define void @listed() { ret void }
    define void @mentioned() "kgpu.attr"="rs_user" { ret void }
    !opencl.kernels = !{!0, !1, !2}
    !0 = !{}
    !1 = !{null, void ()* @mentioned}
    !2 = !{void ()* @listed, void ()* @mentioned}
  )");
  for (const Function &F : *M)
    EXPECT_EQ(isOpenclKernelFunction(F), F.getName() != "mentioned")
        << F.getName().str();
}

TEST(KernelQueries, ParameterKinds) {
  KContext C;
  auto M = parse(C, R"(
    %opencl.image2d_ro_t = type opaque
    %opencl.pipe_ro_t = type opaque
    %opencl.sampler_t = type opaque
    %opencl.image = type { i32 }
    declare void @f(%opencl.image2d_ro_t addrspace(1)*,
        %opencl.image2d_ro_t* "kgpu.attr"="write_only",
        %opencl.image2d_ro_t* "kgpu.attr"="read_write _bvh_image_",
        %opencl.pipe_ro_t* "kgpu.attr"="_pipe_",
        %opencl.pipe_ro_t* "kgpu.attr"="write_only _pipe_",
        %opencl.sampler_t*, %opencl.image*, i32 "kgpu.attr"="write_only")
  )");
  std::string Kinds;
  for (const Argument &A : M->getFunction("f")->args()) {
    Kinds += hasImgRdOnlyAttr(A)    ? "image "
             : hasImgWrOnlyAttr(A)  ? "image-write "
             : hasImgRdWrAttr(A)    ? "image-read-write "
             : hasPipeRdOnlyAttr(A) ? "pipe "
             : hasPipeWrOnlyAttr(A) ? "pipe-write "
                                    : "- ";
    EXPECT_EQ(isBVHImageTy(A), A.getArgNo() == 2);
  }
  EXPECT_EQ(Kinds, "image image-write image-read-write pipe pipe-write - - - ");
}
