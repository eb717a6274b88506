//===- InitialValues.h - Where arrays find their first elements -*- C++ -*-===//
//
// Clang copies constant parts of an initialiser from a variable of its own. It
// puts that in the array's address space: for private memory, nobody fills it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_INITIALVALUES_H
#define KCLC_FRONTEND_KERNELS_INITIALVALUES_H

namespace llvm {
class Module;

namespace KGPU {
/// Moves such variables to constant memory.
void moveInitialValues(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_INITIALVALUES_H
