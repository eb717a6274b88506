//===- ExtensionPragma.cpp - Handle #pragma OPENCL EXTENSION --------------===//

#include "FrontEnd/ExtensionPragma.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Parse/ParseDiagnostic.h"

using namespace clang;

ExtensionPragma::ExtensionPragma(Sema &S, const OpenCLExtensionSet &Supported)
    : PragmaHandler("EXTENSION"), S(S), Supported(Supported) {
  // Handlers are removed by name: this removes Clang's.
  S.getPreprocessor().RemovePragmaHandler("OPENCL", this);
  S.getPreprocessor().AddPragmaHandler("OPENCL", this);
  // The only extension that is enabled by default.
  const Extension Mipmaps = Extension::cl_khr_mipmap_image;
  if (getInfo(Mipmaps).isPragmaAccepted(S.getLangOpts().OpenCLVersion) &&
      Supported.has(Mipmaps))
    set(Mipmaps, true);
}

void ExtensionPragma::set(Extension E, bool On) {
  Enabled.set(E, On);
  // Clang checks some extensions itself, such as cl_khr_fp16.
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

void ExtensionPragma::setOne(StringRef Name, bool On, SourceLocation Loc) {
  const llvm::Optional<Extension> Found = findExtension(Name);
  if (!Found) {
    warning(S, Loc, "unknown OpenCL extension %0") << Name;
    return;
  }
  // Only a warning, since programs may enable extensions for code that isn't
  // compiled. The use of an unsupported extension is an error.
  const ExtensionInfo &Info = getInfo(*Found);
  if (Info.isPragmaAccepted(S.getLangOpts().OpenCLVersion) &&
      Supported.has(*Found))
    set(*Found, On);
  else if (!isBuiltIn(*Found))
    warning(S, Loc, "unsupported OpenCL extension %0") << Name;
}

void ExtensionPragma::HandlePragma(Preprocessor &PP, PragmaIntroducer,
                                   Token &FirstToken) {
  // Unexpanded, since each supported extension is a macro, too.
  Token T;
  PP.LexUnexpandedToken(T);
  if (T.isNot(tok::identifier)) {
    S.Diag(T.getLocation(), diag::warn_pragma_expected_identifier) << "OPENCL";
    return;
  }
  const StringRef Name = T.getIdentifierInfo()->getName();
  const SourceLocation Loc = T.getLocation();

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

  Changes.push_back({Loc, Enabled});
  const bool On = State->isStr("enable");
  if (Name == "all" && !On)
    disableAll();
  else
    setOne(Name, On, Loc);
}

bool ExtensionPragma::isBuiltIn(Extension E) const {
  return getInfo(E).isCore(S.getLangOpts().OpenCLVersion) && Supported.has(E);
}

bool ExtensionPragma::isEnabled(Extension E) const {
  return isBuiltIn(E) || Enabled.has(E);
}

bool ExtensionPragma::isEnabledAt(Extension E, SourceLocation Loc) const {
  if (isBuiltIn(E))
    return true;
  const SourceManager &Sources = S.getSourceManager();
  Loc = Sources.getExpansionLoc(Loc);
  for (const auto &[ChangedAt, Before] : Changes)
    if (Sources.isBeforeInTranslationUnit(Loc, ChangedAt))
      return Before.has(E);
  return Enabled.has(E);
}
