//===- OnlyTarget.cpp - Link without Clang's targets ----------------------===//
//
// Clang creates all of its targets by name in one function. The front end here
// creates the GPU's target itself, but the linker would include all of them for
// that function, with most of the library's relocations. Defining the functions
// of its file here leaves it out.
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
