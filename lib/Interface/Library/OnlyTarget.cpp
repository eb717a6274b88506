//===- OnlyTarget.cpp - The library without Clang's own targets -----------===//
//
// Clang builds any of its forty targets by name. The front end makes the GPU's
// itself and never asks, but the linker would take them all in for that one
// function: two thirds of the library's relocations, which every process that
// loads it pays for. Defining the functions of that file here leaves it out.
//
//===----------------------------------------------------------------------===//

#include "Support/Recovery.h"
#include "clang/Basic/OpenCLOptions.h"
#include "clang/Basic/TargetInfo.h"

using namespace clang;

TargetInfo *
TargetInfo::CreateTargetInfo(DiagnosticsEngine &Diags,
                             const std::shared_ptr<TargetOptions> &Options) {
  KCLC_UNREACHABLE("the front end brings its target with it");
}

bool TargetInfo::validateOpenCLTarget(const LangOptions &Opts,
                                      DiagnosticsEngine &Diags) const {
  return OpenCLOptions::diagnoseUnsupportedFeatureDependencies(*this, Diags) &&
         OpenCLOptions::diagnoseFeatureExtensionDifferences(*this, Diags);
}
