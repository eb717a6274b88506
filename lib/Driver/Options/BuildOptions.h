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
#include "FrontEnd/FrontEnd.h"

namespace clang {

enum class SinglePoolMode : uint8_t { On = 1, Off = 2, Always = 3 };

struct BuildOptions : FrontEndOptions {
  E_KGPU_ASICCHIPID Target = 0;
  std::string SourceFileName;
  std::string CLSourcePath;

  // Mathematics.
  bool RelaxedFMA = false;
  bool HostCompileTimeMath = false;
  bool KeepHalfDenormals = false;

  // Kernels and their resources.
  /// -1: resources are bound.
  int32_t BindlessMode = getTargetFeatureFlag(KF_BINDLESS_DEFAULT) ? 6 : -1;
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
  bool CreateLibrary = false;
  bool Preamble = true;
  bool NoScheduler = false;
  uint32_t SchedulingRule = 0; ///< 0 to 10
  uint32_t RegisterFootprint = 0;
  SinglePoolMode SinglePool = SinglePoolMode::Always;
  bool NoLoopStrengthReduction = false;
  bool SafeModeLatency = false;
  bool MixedPrecisionMad32 = getTargetFeatureFlag(KF_MIXED_MAD_DEFAULT);

  // For developers.
  bool KstrDebug = false;
  bool InterpObj = false;
  bool VerifyBitcodeOnly = false;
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
