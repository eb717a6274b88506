//===- Annotations.h - Remove annotate attributes ---------------*- C++ -*-===//
//
// Clang emits calls of intrinsics and global variables for
// __attribute__((annotate("..."))). Later stages don't use them, and there is
// no memory for the strings.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_ANNOTATIONS_H
#define KCLC_FRONTEND_KERNELS_ANNOTATIONS_H

namespace llvm {
class Module;

namespace KGPU {
/// Removes all annotations of \p M.
void removeAnnotations(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_ANNOTATIONS_H
