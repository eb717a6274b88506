//===- LanguageTypes.h - OpenCL's type names and constants on demand ------===//
//
// The language reserves some 250 type names and defines 100 constants. A
// program names a handful, so each is declared when it is first looked up.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_LANGUAGETYPES_H
#define KCLC_FRONTEND_LANGUAGE_LANGUAGETYPES_H

namespace clang {

class IdentifierInfo;
class NamedDecl;
class Sema;

/// Declares \p Name in the outermost scope of \p S if it is a type or constant
/// of the language; null otherwise. To be asked once for each name.
/// \p HasWideVectors adds vectors of 32 and 64 elements.
NamedDecl *declareLanguageName(Sema &S, const IdentifierInfo &Name,
                               bool HasWideVectors);

/// The names that a program is likely to mean.
void forEachLanguageName(llvm::function_ref<void(llvm::StringRef)> See);

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_LANGUAGETYPES_H
