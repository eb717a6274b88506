//===- StoredLayout.h - Modules with earlier sizes of types -----*- C++ -*-===//
//
// Applications keep compiled modules and link them with a later library. In
// those of 64 bits the place of a private pointer once took 4 bytes. Most
// programs keep no such pointers in structures or arrays, so that nothing in
// them depends on it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_STOREDLAYOUT_H
#define KCLC_INTERFACE_STOREDLAYOUT_H

namespace llvm {
class Module;
class StringRef;
} // namespace llvm

/// Gives \p M this data layout if it has that or an earlier form in which all
/// its types are as large.
bool adoptDataLayout(llvm::Module &M, llvm::StringRef Layout);

#endif // KCLC_INTERFACE_STOREDLAYOUT_H
