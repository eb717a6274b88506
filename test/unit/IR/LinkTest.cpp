#include "IR/AtomicScope.h"
#include "IR/AttributeWord.h"
#include "IR/Intrinsics/IRVerifier.h"
#include "IR/KernelQueries.h"
#include "Parse.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Linker/Linker.h"

using namespace llvm;

// A kernel from another context, as bitcode.
static SmallString<0> compile(const std::string &Name,
                              const std::string &Parameter,
                              const std::string &Fences) {
  KContext C;
  auto M = parse(
      C, "declare void @llvm.kstr.barrier(i32) nounwind convergent nomerge\n"
         "define void @" +
             Name + "(i32* \"kgpu.attr\"=\"" + Parameter +
             "\" %p) \"kgpu.attr\"=\"kernel SchedulerHint 5\" {\n" + Fences +
             "call void @llvm.kstr.barrier(i32 1)\nret void }");
  SmallString<0> Bitcode;
  raw_svector_ostream Stream(Bitcode);
  WriteBitcodeToFile(*M, Stream);
  return Bitcode;
}

static unsigned scopeAndTypes(const Instruction &Fence) {
  return 1000 * KGPU::getSynchScope(Fence) + KGPU::getMemoryTypes(Fence);
}

TEST(Link, ScopesTypesAndAttributesArrive) {
  // The same scope names have different IDs in the two contexts.
  SmallString<0> First = compile(
      "first", "kernel_arg_type_const",
      "fence syncscope(\"memory_scope_workgroup memory_type_image\") release\n"
      "fence syncscope(\"memory_type_workgroup\") release\n");
  SmallString<0> Second =
      compile("second", "_pipe_ write_only",
              "fence syncscope(\"memory_type_workgroup\") acquire\n"
              "fence syncscope(\"memory_scope_workgroup memory_type_image\") "
              "acquire\n");

  KContext C;
  Module Linked("linked", C);
  for (const SmallString<0> &Bitcode : {First, Second})
    ASSERT_FALSE(Linker::linkModules(
        Linked, cantFail(parseBitcodeFile(MemoryBufferRef(Bitcode, ""), C))));
  EXPECT_FALSE(KGPU::verifyModule(Linked, &errs()));

  Function &F = *Linked.getFunction("first"),
           &S = *Linked.getFunction("second");
  EXPECT_EQ(scopeAndTypes(*inst_begin(F)), 3032u);
  EXPECT_EQ(scopeAndTypes(*std::next(inst_begin(F))), 1004u);
  EXPECT_EQ(scopeAndTypes(*inst_begin(S)), 1004u);
  EXPECT_EQ(scopeAndTypes(*std::next(inst_begin(S))), 3032u);
  for (Function *Kernel : {&F, &S}) {
    EXPECT_TRUE(KGPU::isOpenclKernelFunction(*Kernel));
    EXPECT_TRUE(StringRef(KGPU::getAttributeWord(*Kernel).getAsString())
                    .contains("SchedulerHint 5"));
  }
  EXPECT_TRUE(KGPU::hasConstQualifierAttr(*F.getArg(0)));
  EXPECT_TRUE(KGPU::hasPipeWrOnlyAttr(*S.getArg(0)));
}
