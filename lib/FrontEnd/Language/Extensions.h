//===- Extensions.h - OpenCL extensions and their support -------*- C++ -*-===//
//
// An extension may be supported by the chip, enabled by the program, and part
// of the language version. An OpenCLExtensionSet contains the supported or the
// enabled ones, and ExtensionInfo the versions.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_EXTENSIONS_H
#define KCLC_FRONTEND_LANGUAGE_EXTENSIONS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"

namespace clang {

enum class Extension : uint8_t {
#define EXTENSION(NAME, ...) NAME,
#include "FrontEnd/Language/Extensions.def"
#undef EXTENSION
  none
};

class OpenCLExtensionSet {
  uint64_t Bits = 0;

public:
  bool has(Extension E) const { return Bits >> unsigned(E) & 1; }
  void set(Extension E, bool On = true) {
    const uint64_t Bit = uint64_t(1) << unsigned(E);
    Bits = On ? Bits | Bit : Bits & ~Bit;
  }
  uint64_t getBits() const { return Bits; }
};

struct ExtensionInfo {
  llvm::StringLiteral Name;
  uint16_t FirstVersion;
  uint16_t LastVersion; ///< The last one with the pragma.
  uint16_t CoreVersion; ///< The first that includes it, or 0.

  bool isPragmaAccepted(unsigned Version) const {
    return Version >= FirstVersion && Version <= LastVersion;
  }
  bool isCore(unsigned Version) const {
    return CoreVersion && Version >= CoreVersion;
  }
};

/// All extensions, in the order of the enumeration.
llvm::ArrayRef<ExtensionInfo> getExtensions();
const ExtensionInfo &getInfo(Extension E);
llvm::Optional<Extension> findExtension(llvm::StringRef Name);

/// Returns the extensions that the current chip supports.
OpenCLExtensionSet getSupportedExtensions();

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_EXTENSIONS_H
