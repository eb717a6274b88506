#include "Compiler.h"
#include "kclc/back_end.h"
#include "gtest/gtest.h"

TEST(BackEndTable, RefusesWhatItCannotCompile) {
  KGPUCompilerDesc Table;
  ASSERT_EQ(LoadLLC(&Table), 0);
  Table.LLCLibDestroy(nullptr);
  llclib_instance *Instance = Table.LLCLibCreate("no-such-target");
  const int32_t ChipId = Chip, BadLevel = 4, GoodLevel = 2;
  EXPECT_TRUE(Table.LLCSetOption(Instance, OPT_NONE, nullptr));
  EXPECT_FALSE(Table.LLCSetOption(Instance, OPT_COUNT, &ChipId));
  EXPECT_TRUE(Table.LLCSetOption(Instance, OPT_CHIP_ID, &ChipId));

  std::string Bytes = store(Compiler().compile(Kernel));
  std::string Bitcode = Bytes.substr(16, Bytes.size() - 24);
  char *Object;
  unsigned Size;
  auto Compile = [&] {
    return Table.LLCCompileBitcode(Instance, Bitcode.data(), Bitcode.size(),
                                   &Object, &Size, nullptr);
  };
  EXPECT_EQ(Compile(), LLC_RESULT_NO_TARGET);
  Table.LLCSetOption(Instance, OPT_OPT_LEVEL, &BadLevel);
  EXPECT_EQ(Compile(), LLC_RESULT_BAD_OPT_LEVEL);
  Table.LLCSetOption(Instance, OPT_OPT_LEVEL, &GoodLevel);
  Bitcode[Bitcode.size() / 2] ^= 1;
  EXPECT_EQ(Compile(), LLC_RESULT_BAD_BITCODE);
  Table.LLCLibDestroy(Instance);
}
