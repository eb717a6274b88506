//===- BuildOptions.h - What one request asks for ---------------*- C++ -*-===//
//
// The settings that the option string of a compile or link request writes and
// every later step reads. A new record holds the defaults, some of which depend
// on the current chip.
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

  // Atomics that are not to be one instruction each.
  bool RemoteAtomics = true; ///< On generic pointers.
  bool Atomics64 = true;
  bool GenericAtomics = true; ///< In memory that all devices share.

  // Kernels and their resources.
  bool ArbitraryShuffle = getTargetFeatureFlag(KF_LOW_LEVEL_SHUFFLE);
  bool KernelCentricLayout = true;

  // Optimisation of the IR; the level is the front end's.
  bool NoInline = false;
  uint32_t InlineThreshold = 300;
  uint32_t IfConversionShuffleVectorCost = 0;
  /// -1 leaves a value to the unroller.
  int32_t UnrollThreshold = -1;
  int32_t UnrollCount = -1;
  int32_t UnrollPragmaThreshold = -1;
  int32_t UnrollAllowPartial = -1;
  bool RunPreLinkOptimization = false;

  // Code generation.
  /// The request's chip and all that only the code generator reads. Its level
  /// is the front end's.
  llvm::BackEndOptions BackEnd = llvm::BackEndOptions::forKernels();
  bool CreateLibrary = false;

  std::string PostLinkBitcodeFile; ///< receives the module after linking

  /// The defaults for the next request of the same instance. The language
  /// version and the dump file stay as the last option set them.
  BuildOptions next() const {
    BuildOptions Next;
    Next.LanguageVersion = LanguageVersion;
    Next.PostLinkBitcodeFile = PostLinkBitcodeFile;
    return Next;
  }
};

} // namespace clang

#endif // KCLC_DRIVER_OPTIONS_BUILDOPTIONS_H
