//===- BuildOptions.h - Options of a compile or link request ----*- C++ -*-===//
//
// UserOptions.cpp sets most of these fields from the request's option string,
// and the later steps read them. A new object contains the defaults, some of
// which depend on the current chip.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_OPTIONS_BUILDOPTIONS_H
#define KCLC_DRIVER_OPTIONS_BUILDOPTIONS_H

#include "Chip/TargetFeatures.h"
#include "Driver/Options/BackEndOptions.h"
#include "FrontEnd/FrontEnd.h"

namespace clang {

struct BuildOptions : FrontEndOptions {
  std::string SourceFileName;
  std::string CLSourcePath;

  // Mathematics.
  bool RelaxedFMA = false;
  bool HostCompileTimeMath = false;
  bool KeepHalfDenormals = false;

  // Whether these atomic operations are single instructions.
  bool RemoteAtomics = true; ///< On generic pointers.
  bool Atomics64 = true;
  bool GenericAtomics = true; ///< In memory that all devices share.

  // Kernels and their resources.
  bool ArbitraryShuffle = getTargetFeatureFlag(KF_LOW_LEVEL_SHUFFLE);
  bool KernelCentricLayout = true;
  /// Whether the named option that reads buffers as textures has an effect.
  bool PromotePointers = true;

  // Optimisation of the IR. FrontEndOptions contains the level.
  bool NoInline = false;
  uint32_t InlineThreshold = 300;
  uint32_t IfConversionShuffleVectorCost = 0;
  // -1 selects the default of the unroller.
  int32_t UnrollThreshold = -1;
  int32_t UnrollCount = -1;
  int32_t UnrollPragmaThreshold = -1;
  int32_t UnrollAllowPartial = -1;
  bool RunPreLinkOptimization = false;

  // Code generation.
  /// The chip, and the options that only the code generator reads. Its
  /// optimisation level is set later, from OptLevel.
  llvm::BackEndOptions BackEnd = llvm::BackEndOptions::forKernels();
  bool CreateLibrary = false;

  std::string PostLinkBitcodeFile; ///< To write the linked module to.

  /// Returns the defaults for the next request of the same instance: it
  /// inherits the language version and PostLinkBitcodeFile.
  BuildOptions next() const {
    BuildOptions Next;
    Next.LanguageVersion = LanguageVersion;
    Next.PostLinkBitcodeFile = PostLinkBitcodeFile;
    return Next;
  }
};

} // namespace clang

#endif // KCLC_DRIVER_OPTIONS_BUILDOPTIONS_H
