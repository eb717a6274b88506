// Every kernel of test/kernels compiles to valid IR in each language version
// that has what it uses, for 32-bit and for 64-bit programs.

#include "Compile.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "gtest/gtest.h"

using namespace llvm;

static unsigned getFirstVersion(StringRef File) {
  return File.contains("atomics_scoped") || File.contains("work_groups") ? 200
                                                                         : 100;
}

TEST(Kernels, CompileInEveryVersion) {
  unsigned Count = 0;
  std::error_code Error;
  for (sys::fs::directory_iterator I(KERNELS, Error), End; I != End && !Error;
       I.increment(Error)) {
    if (sys::path::extension(I->path()) != ".cl")
      continue;
    auto Source = MemoryBuffer::getFile(I->path());
    ASSERT_TRUE(bool(Source));
    for (unsigned Version : {100, 110, 120, 200, 300}) {
      if (Version < getFirstVersion(I->path()))
        continue;
      for (auto Widths :
           {KGPUPointerWidths::Device32App32, KGPUPointerWidths::Device64App64})
        EXPECT_EQ(compile((*Source)->getBuffer(), makeOptions(Version, Widths)),
                  "")
            << I->path() << " as " << Version;
    }
    ++Count;
  }
  EXPECT_GE(Count, 12u);
}
