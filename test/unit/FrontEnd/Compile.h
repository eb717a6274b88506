#ifndef KCLC_TEST_FRONTEND_COMPILE_H
#define KCLC_TEST_FRONTEND_COMPILE_H

#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "FrontEnd/FrontEnd.h"
#include "IR/KContext.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/raw_ostream.h"

/// Returns options for \p Chip, and makes it the current one. The default is of
/// the newest generation.
inline clang::FrontEndOptions
makeOptions(unsigned Version,
            KGPUPointerWidths Widths = KGPUPointerWidths::Device32App32,
            E_KGPU_ASICCHIPID Chip = 0x44021400) {
  initializeTargetFeaturesOnce(Chip);
  clang::FrontEndOptions Options;
  Options.Triple = GetNormalizedTripleStr(Chip, uint32_t(Widths));
  Options.LanguageVersion = Version;
  return Options;
}

/// Returns the build log, followed by the errors of the IR verifier.
inline std::string compile(llvm::StringRef Source,
                           const clang::FrontEndOptions &Options) {
  llvm::KContext Context;
  std::string Log;
  llvm::raw_string_ostream LogStream(Log);
  clang::FrontEnd FrontEnd(Options, Context, LogStream);
  if (auto Module = FrontEnd.compile({Source, "k.cl"}))
    llvm::verifyModule(*Module, &LogStream);
  return LogStream.str();
}

#endif
