//===- ExtensionPragma.cpp - #pragma OPENCL EXTENSION ---------------------===//

#include "FrontEnd/ExtensionPragma.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Parse/ParseDiagnostic.h"

using namespace clang;

ExtensionPragma::ExtensionPragma(Sema &S, const OpenCLExtensionSet &Supported)
    : PragmaHandler("EXTENSION"), S(S), Supported(Supported) {
  // Handlers are removed by their names: the first call takes out Clang's.
  S.getPreprocessor().RemovePragmaHandler("OPENCL", this);
  S.getPreprocessor().AddPragmaHandler("OPENCL", this);
  // The only one that no program has to ask for.
  const Extension Mipmaps = Extension::cl_khr_mipmap_image;
  if (getInfo(Mipmaps).isPragmaAccepted(S.getLangOpts().OpenCLVersion) &&
      Supported.has(Mipmaps))
    set(Mipmaps, true);
}

void ExtensionPragma::set(Extension E, bool On) {
  Enabled.set(E, On);
  // Clang's own rules, such as that for half, see it too.
  OpenCLOptions &Options = S.getOpenCLOptions();
  if (Options.isKnown(getInfo(E).Name))
    Options.enable(getInfo(E).Name, On);
}

void ExtensionPragma::disableAll() {
  for (unsigned I = 0; I != getExtensions().size(); ++I)
    if (getExtensions()[I].isPragmaAccepted(S.getLangOpts().OpenCLVersion) &&
        Supported.has(Extension(I)))
      set(Extension(I), false);
}

void ExtensionPragma::setOne(StringRef Name, bool On, SourceLocation Place) {
  const llvm::Optional<Extension> Found = findExtension(Name);
  if (!Found) {
    warning(S, Place, "unknown OpenCL extension %0") << Name;
    return;
  }
  // Programs enable what they need in one of their parts only. Whoever uses it
  // then gets an error.
  const ExtensionInfo &Info = getInfo(*Found);
  if (Info.isPragmaAccepted(S.getLangOpts().OpenCLVersion) &&
      Supported.has(*Found))
    set(*Found, On);
  else if (!isBuiltIn(*Found))
    warning(S, Place, "unsupported OpenCL extension %0") << Name;
}

void ExtensionPragma::HandlePragma(Preprocessor &PP, PragmaIntroducer,
                                   Token &FirstToken) {
  // Each supported extension is a macro too, so nothing is expanded.
  Token T;
  PP.LexUnexpandedToken(T);
  if (T.isNot(tok::identifier)) {
    S.Diag(T.getLocation(), diag::warn_pragma_expected_identifier) << "OPENCL";
    return;
  }
  const StringRef Name = T.getIdentifierInfo()->getName();
  const SourceLocation Place = T.getLocation();

  PP.LexUnexpandedToken(T);
  if (T.isNot(tok::colon)) {
    error(S, T.getLocation(), "missing ':' after %0") << Name;
    return;
  }

  PP.LexUnexpandedToken(T);
  const IdentifierInfo *State = T.getIdentifierInfo();
  if (!State || (!State->isStr("enable") && !State->isStr("disable"))) {
    error(S, T.getLocation(), "expected 'enable' or 'disable'");
    return;
  }

  Changes.push_back({Place, Enabled});
  const bool On = State->isStr("enable");
  if (Name == "all" && !On)
    disableAll();
  else
    setOne(Name, On, Place);
}

bool ExtensionPragma::isBuiltIn(Extension E) const {
  return getInfo(E).isCore(S.getLangOpts().OpenCLVersion) && Supported.has(E);
}

bool ExtensionPragma::isEnabled(Extension E) const {
  return isBuiltIn(E) || Enabled.has(E);
}

bool ExtensionPragma::isEnabledAt(Extension E, SourceLocation Place) const {
  if (isBuiltIn(E))
    return true;
  const SourceManager &Sources = S.getSourceManager();
  Place = Sources.getExpansionLoc(Place);
  for (const auto &[ChangedAt, Before] : Changes)
    if (Sources.isBeforeInTranslationUnit(Place, ChangedAt))
      return Before.has(E);
  return Enabled.has(E);
}
