//===- Annotations.h - What programs note for other tools -------*- C++ -*-===//
//
// A program may give variables, fields and functions an "annotate" attribute.
// Clang passes the texts on in variables that no memory holds.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_ANNOTATIONS_H
#define KCLC_FRONTEND_KERNELS_ANNOTATIONS_H

namespace llvm {
class Module;

namespace KGPU {
/// Removes them: nothing behind the front end reads them.
void removeAnnotations(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_ANNOTATIONS_H
