#include "Compiler.h"
#include "kclc/back_end.h"
#include "gtest/gtest.h"
#include <atomic>
#include <dlfcn.h>
#include <pthread.h>

static std::atomic<unsigned> NumThreads;

extern "C" int pthread_create(pthread_t *Thread,
                              const pthread_attr_t *Attributes,
                              void *(*Start)(void *), void *Argument) {
  static const auto Real = reinterpret_cast<decltype(&pthread_create)>(
      dlsym(RTLD_NEXT, "pthread_create"));
  ++NumThreads;
  return Real(Thread, Attributes, Start, Argument);
}

TEST(BackEndTable, CompilesBitcodeOrSaysWhyNot) {
  KGPUCompilerDesc Table;
  ASSERT_EQ(LoadLLC(&Table), 0);
  Table.LLCLibDestroy(nullptr);
  llclib_instance *Instance = Table.LLCLibCreate("no-such-target");
  const int32_t ChipId = Chip, BadLevel = 4, GoodLevel = 2;
  EXPECT_TRUE(Table.LLCSetOption(Instance, OPT_NONE, nullptr));
  EXPECT_FALSE(Table.LLCSetOption(Instance, OPT_COUNT, &ChipId));
  for (int Option : {OPT_TARGET, OPT_CHIP_ID, OPT_SAFE_MODE_LATENCY})
    EXPECT_FALSE(Table.LLCSetOption(Instance, Option, nullptr));

  std::string Bytes = store(Compiler().compile(Kernel));
  std::string Bitcode = Bytes.substr(16, Bytes.size() - 24);
  char *Object;
  unsigned Size;
  auto Compile = [&] {
    return Table.LLCCompileBitcode(Instance, Bitcode.data(), Bitcode.size(),
                                   &Object, &Size, nullptr);
  };
  testing::internal::CaptureStderr();
  EXPECT_EQ(Compile(), LLC_RESULT_NO_TARGET);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("No GPU has"),
            std::string::npos);
  EXPECT_TRUE(Table.LLCSetOption(Instance, OPT_CHIP_ID, &ChipId));
  EXPECT_EQ(Compile(), LLC_RESULT_NO_TARGET);
  Table.LLCSetOption(Instance, OPT_OPT_LEVEL, &BadLevel);
  EXPECT_EQ(Compile(), LLC_RESULT_BAD_OPT_LEVEL);
  Table.LLCSetOption(Instance, OPT_OPT_LEVEL, &GoodLevel);
  EXPECT_EQ(Table.LLCSetOption(Instance, OPT_TARGET, "kgpu"), true);
  ASSERT_EQ(Compile(), LLC_RESULT_SUCCESS);
  EXPECT_EQ(cl_compiler_query_handle_type(load({Object, Size}).get()),
            CL_COMPILER_HANDLE_EXECUTABLE);
  cl_compiler_program_free_binary(Object);

  const int32_t Text = 0, Binary = 1;
  Table.LLCSetOption(Instance, OPT_FILE_TYPE, &Text);
  for (unsigned Round = 0; Round != 2; ++Round) {
    ASSERT_EQ(Compile(), LLC_RESULT_SUCCESS);
    EXPECT_NE(std::string(Object, Size).find("end"), std::string::npos)
        << std::string(Object, Size);
    cl_compiler_program_free_binary(Object);
  }
  Table.LLCSetOption(Instance, OPT_FILE_TYPE, &Binary);
  // Its pointers have 32 bits.
  Table.LLCSetOption(Instance, OPT_TARGET, "kgpu_64");
  EXPECT_EQ(Compile(), LLC_RESULT_NO_TARGET);
  Table.LLCSetOption(Instance, OPT_TARGET, "kgpu");

  Bitcode[Bitcode.size() / 2] ^= 1;
  EXPECT_EQ(Compile(), LLC_RESULT_BAD_BITCODE);
  // A text need not say what follows from the target.
  Bitcode = "define void @main() {\n  ret void\n}";
  // For one so small, a thread of its own would take most of the time.
  const unsigned NumBefore = NumThreads;
  EXPECT_EQ(Compile(), LLC_RESULT_SUCCESS);
  EXPECT_EQ(NumThreads, NumBefore);
  cl_compiler_program_free_binary(Object);
  Table.LLCLibDestroy(Instance);
}
