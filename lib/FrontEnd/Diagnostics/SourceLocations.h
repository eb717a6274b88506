//===- SourceLocations.h - Source locations for later stages ----*- C++ -*-===//
//
// Later stages report errors, too, when the source is no longer available. They
// use source locations in the form of Clang's diagnostics.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_SOURCELOCATIONS_H
#define KCLC_FRONTEND_DIAGNOSTICS_SOURCELOCATIONS_H

#include "llvm/ADT/ArrayRef.h"
#include <string>

namespace llvm {
class Module;
}

namespace clang {
class ASTContext;
class GCCAsmStmt;
class SourceLocation;
class SourceManager;

/// Returns \p Loc as file:line:column; empty if it is invalid. In a macro, it
/// is the location where the source uses the macro.
std::string getLocationText(SourceLocation Loc, const SourceManager &Sources);

/// Adds the source locations of \p Assembly to the calls in \p M, its module.
void addAssemblyLocations(llvm::ArrayRef<const GCCAsmStmt *> Assembly,
                          const ASTContext &Context, llvm::Module &M);

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_SOURCELOCATIONS_H
