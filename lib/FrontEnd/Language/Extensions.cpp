//===- Extensions.cpp - OpenCL extensions and their support ---------------===//

#include "FrontEnd/Language/Extensions.h"
#include "Chip/TargetFeatures.h"
#include "llvm/ADT/STLExtras.h"

using namespace clang;

static constexpr uint16_t NewestVersion = UINT16_MAX;

static constexpr ExtensionInfo Extensions[] = {
#define EXTENSION(NAME, FIRST, LAST, CORE, SUPPORTED)                          \
  {llvm::StringLiteral(#NAME), FIRST, LAST, CORE},
#include "FrontEnd/Language/Extensions.def"
#undef EXTENSION
};

llvm::ArrayRef<ExtensionInfo> clang::getExtensions() { return Extensions; }

const ExtensionInfo &clang::getInfo(Extension E) {
  return Extensions[unsigned(E)];
}

llvm::Optional<Extension> clang::findExtension(llvm::StringRef Name) {
  const auto *Found = llvm::find_if(
      Extensions, [&](const ExtensionInfo &E) { return E.Name == Name; });
  if (Found == std::end(Extensions))
    return llvm::None;
  return Extension(Found - Extensions);
}

OpenCLExtensionSet clang::getSupportedExtensions() {
  const auto has = getTargetFeatureFlag;
  OpenCLExtensionSet Result;
#define EXTENSION(NAME, FIRST, LAST, CORE, SUPPORTED)                          \
  Result.set(Extension::NAME, SUPPORTED);
#include "FrontEnd/Language/Extensions.def"
#undef EXTENSION
  return Result;
}
