//===- ExtensionPragma.h - #pragma OPENCL EXTENSION -----------------------===//
//
// Keeps the extensions that the program has enabled, at each place.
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
  /// Every pragma with what was enabled before it, for questions about a place
  /// that the parser has passed.
  SmallVector<std::pair<SourceLocation, OpenCLExtensionSet>, 4> Changes;

public:
  /// Takes the place of Clang's own handler, until the parser is destroyed.
  ExtensionPragma(Sema &S, const OpenCLExtensionSet &Supported);

  void HandlePragma(Preprocessor &PP, PragmaIntroducer,
                    Token &FirstToken) override;

  /// At the place that the parser has reached. What belongs to the language
  /// version needs no pragma.
  bool isEnabled(Extension E) const;
  bool isEnabledAt(Extension E, SourceLocation Place) const;

private:
  bool isBuiltIn(Extension E) const;
  void set(Extension E, bool On);
  void disableAll();
  void setOne(StringRef Name, bool On, SourceLocation Place);
};

} // namespace clang

#endif // KCLC_FRONTEND_EXTENSIONPRAGMA_H
