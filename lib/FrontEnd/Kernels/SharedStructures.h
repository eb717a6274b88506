//===- SharedStructures.h - Pointers in structures that hosts share -------===//
//
// In a 64-bit application a pointer takes 8 bytes, a private one here 4.
// Programs include structures with plain pointers that the application fills
// for itself: the members behind them have to lie where it puts them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_SHAREDSTRUCTURES_H
#define KCLC_FRONTEND_KERNELS_SHAREDSTRUCTURES_H

#include "clang/AST/ASTConsumer.h"

namespace clang {

/// Leaves room behind private pointers in each structure that ends.
class SharedStructures : public ASTConsumer {
public:
  void HandleTagDeclDefinition(TagDecl *D) override;
};

} // namespace clang

#endif // KCLC_FRONTEND_KERNELS_SHAREDSTRUCTURES_H
