//===- Extensions.h - The OpenCL extensions and who has them --------------===//
//
// Three questions that are easily mixed up: does the target support an
// extension, has the program enabled it by pragma, and is it part of the
// language version anyway? A set answers the first two; the rest stands in the
// extension's row.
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
  uint16_t LastVersion; ///< Newer versions ignore the pragma.
  uint16_t CoreVersion; ///< 0 when no version has it built in.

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

/// What the current chip supports.
OpenCLExtensionSet getSupportedExtensions();

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_EXTENSIONS_H
