// Every kernel of test/kernels compiles to valid IR in each language version
// that has what it uses, for 32-bit and for 64-bit programs.

#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "FrontEnd/FrontEnd.h"
#include "IR/KContext.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;

static constexpr E_KGPU_ASICCHIPID Chip = 0x44021400;

static unsigned getFirstVersion(StringRef File) {
  return File.contains("atomics_scoped") ? 200 : 100;
}

static std::string compile(MemoryBufferRef Source, unsigned Version,
                           KGPUPointerWidths Widths) {
  clang::FrontEndOptions Options;
  Options.Triple = GetNormalizedTripleStr(Chip, uint32_t(Widths));
  Options.LanguageVersion = Version;
  KContext Context;
  std::string Log;
  raw_string_ostream LogStream(Log);
  clang::FrontEnd FrontEnd(Options, Context, LogStream);
  auto Module = FrontEnd.compile(Source);
  if (Module)
    verifyModule(*Module, &LogStream);
  else
    LogStream << "no module";
  return LogStream.str();
}

TEST(Kernels, CompileInEveryVersion) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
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
        EXPECT_EQ(compile(**Source, Version, Widths), "")
            << I->path() << " as " << Version;
    }
    ++Count;
  }
  EXPECT_GE(Count, 12u);
}
