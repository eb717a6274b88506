// Compiles all kernels in test/kernels in each language version that supports
// them, for 32-bit and 64-bit programs, and verifies the IR.

#include "Compile.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/JSON.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "gtest/gtest.h"

using namespace llvm;

/// Derives the first language version of each kernel from the options in an
/// index.
static void readVersions(StringRef File, StringMap<unsigned> &Result) {
  auto Text = MemoryBuffer::getFile(File);
  const json::Value Index = cantFail(json::parse((*Text)->getBuffer()));
  for (const json::Value &Kernel : *Index.getAsObject()->getArray("kernels")) {
    const StringRef Options =
        Kernel.getAsObject()->getString("options").getValueOr("");
    Result[*Kernel.getAsObject()->getString("file")] =
        Options.contains("-cl-std=CL3.0")   ? 300
        : Options.contains("-cl-std=CL2.0") ? 200
                                            : 100;
  }
}

TEST(Kernels, CompileInEveryVersion) {
  StringMap<unsigned> Versions;
  for (const char *Folder :
       {"Calls", "Flow", "Images", "Lanes", "Memory", "Numbers"})
    readVersions((KERNELS "/" + Twine(Folder) + "/index.json").str(), Versions);
  unsigned Count = 0;
  std::error_code Error;
  for (sys::fs::recursive_directory_iterator I(KERNELS, Error), End;
       I != End && !Error; I.increment(Error)) {
    if (sys::path::extension(I->path()) != ".cl")
      continue;
    auto Source = MemoryBuffer::getFile(I->path());
    ASSERT_TRUE(bool(Source));
    const std::string First =
        (*Source)->getBuffer().split("\n//---").first.str();
    for (unsigned Version : {100, 110, 120, 200, 300}) {
      if (Version < Versions.lookup(sys::path::filename(I->path())))
        continue;
      for (auto Widths :
           {KGPUPointerWidths::Device32App32, KGPUPointerWidths::Device64App64})
        EXPECT_EQ(compile(First, makeOptions(Version, Widths)), "")
            << I->path() << " as " << Version;
    }
    ++Count;
  }
  EXPECT_GE(Count, 12u);
}
