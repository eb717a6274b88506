//===- Places.h - Places in the source, for later steps ---------*- C++ -*-===//
//
// Steps behind the front end find mistakes, too, when the source is gone. They
// name a place as its messages do.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_PLACES_H
#define KCLC_FRONTEND_DIAGNOSTICS_PLACES_H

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

/// The file, line and column; empty for what has none. In a macro it is where
/// the source uses that.
std::string describePlace(SourceLocation Place, const SourceManager &Sources);

/// Leaves the places of \p Assembly in \p M, which was made of it.
void describeAssembly(llvm::ArrayRef<const GCCAsmStmt *> Assembly,
                      const ASTContext &Context, llvm::Module &M);

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_PLACES_H
