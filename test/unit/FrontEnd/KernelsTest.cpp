// Every kernel of test/kernels compiles to valid IR in each language version
// that has what it uses, for 32-bit and for 64-bit programs.

#include "Compile.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/JSON.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "gtest/gtest.h"

using namespace llvm;

/// The kernels whose options in the index ask for OpenCL C 2.0 or later.
static StringSet<> findNewKernels() {
  StringSet<> Result;
  auto Text = MemoryBuffer::getFile(KERNELS "/index.json");
  const json::Value Index = cantFail(json::parse((*Text)->getBuffer()));
  for (const json::Value &Kernel : *Index.getAsObject()->getArray("kernels")) {
    const StringRef Options =
        Kernel.getAsObject()->getString("options").getValueOr("");
    if (Options.contains("-cl-std=CL2.0") || Options.contains("-cl-std=CL3.0"))
      Result.insert(*Kernel.getAsObject()->getString("file"));
  }
  return Result;
}

TEST(Kernels, CompileInEveryVersion) {
  const StringSet<> NewKernels = findNewKernels();
  unsigned Count = 0;
  std::error_code Error;
  for (sys::fs::directory_iterator I(KERNELS, Error), End; I != End && !Error;
       I.increment(Error)) {
    if (sys::path::extension(I->path()) != ".cl")
      continue;
    auto Source = MemoryBuffer::getFile(I->path());
    ASSERT_TRUE(bool(Source));
    for (unsigned Version : {100, 110, 120, 200, 300}) {
      if (Version < 200 && NewKernels.count(sys::path::filename(I->path())))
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
