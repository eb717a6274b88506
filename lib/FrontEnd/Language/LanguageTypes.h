//===- LanguageTypes.h - Declare types and constants on demand --*- C++ -*-===//
//
// The language has hundreds of type names and constants. A program uses a few,
// so that each is declared when it is first looked up.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_LANGUAGETYPES_H
#define KCLC_FRONTEND_LANGUAGE_LANGUAGETYPES_H

namespace clang {

class ASTContext;
class IdentifierInfo;
class NamedDecl;
class QualType;
class Sema;

/// Returns the type of the language with the name \p Id, or a null type.
/// Each call creates another structure or enumeration.
QualType getLanguageType(ASTContext &C, const IdentifierInfo &Id,
                         bool HasWideVectors);

/// Declares \p Name in the outermost scope of \p S if it is a type or constant
/// of the language. Returns null for all other names. May only be called once
/// for each name. \p HasWideVectors adds vectors of 32 and 64 elements.
NamedDecl *declareLanguageName(Sema &S, const IdentifierInfo &Name,
                               bool HasWideVectors);

/// Calls \p Visit for the constants and vector types, as candidates for typo
/// correction.
void forEachLanguageName(llvm::function_ref<void(llvm::StringRef)> Visit);

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_LANGUAGETYPES_H
