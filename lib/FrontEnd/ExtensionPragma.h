//===- ExtensionPragma.h - Handle #pragma OPENCL EXTENSION ------*- C++ -*-===//
//
// Records which extensions are enabled at each source location.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_EXTENSIONPRAGMA_H
#define KCLC_FRONTEND_EXTENSIONPRAGMA_H

#include "FrontEnd/Language/Extensions.h"
#include "clang/Basic/SourceLocation.h"
#include "clang/Lex/Pragma.h"
#include "llvm/ADT/SmallVector.h"

namespace clang {

class Sema;
class SourceManager;

class ExtensionPragma : public PragmaHandler {
  Sema &S;
  const OpenCLExtensionSet Supported;
  OpenCLExtensionSet Enabled;
  /// The location of each pragma with the extensions that were enabled before
  /// it, for queries about earlier locations.
  SmallVector<std::pair<SourceLocation, OpenCLExtensionSet>, 4> Changes;

public:
  /// Replaces Clang's handler until the parser is destroyed.
  ExtensionPragma(Sema &S, const OpenCLExtensionSet &Supported);

  void HandlePragma(Preprocessor &PP, PragmaIntroducer,
                    Token &FirstToken) override;

  /// Whether \p E is enabled at the current location of the parser. Extensions
  /// that are part of the language version always are.
  bool isEnabled(Extension E) const;
  bool isEnabledAt(Extension E, SourceLocation Loc) const;

private:
  bool isBuiltIn(Extension E) const;
  void set(Extension E, bool On);
  void disableAll();
  void setOne(StringRef Name, bool On, SourceLocation Loc);
};

} // namespace clang

#endif // KCLC_FRONTEND_EXTENSIONPRAGMA_H
