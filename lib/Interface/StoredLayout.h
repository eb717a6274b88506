//===- StoredLayout.h - Load modules with an earlier data layout ----------===//
//
// Applications store compiled modules, and link them with later versions of the
// library. 64-bit modules once aligned private pointers to 4 bytes. That
// matters only if such pointers are in structures or arrays.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_STOREDLAYOUT_H
#define KCLC_INTERFACE_STOREDLAYOUT_H

namespace llvm {
class Module;
class StringRef;
} // namespace llvm

/// Sets the data layout of \p M. Returns false if \p M has another layout, in
/// which one of its types has another size or offset.
bool adoptDataLayout(llvm::Module &M, llvm::StringRef Layout);

#endif // KCLC_INTERFACE_STOREDLAYOUT_H
