//===- InitialValues.h - Where arrays find their first elements -*- C++ -*-===//
//
// Clang copies constant parts of an initialiser from a variable of its own. It
// may put that in private memory, which nobody fills, or give it addresses,
// which nobody knows when constant memory is filled.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_INITIALVALUES_H
#define KCLC_FRONTEND_KERNELS_INITIALVALUES_H

namespace llvm {
class Module;

namespace KGPU {
/// Moves such variables to constant memory; what holds addresses is stored
/// part by part instead. Compound literals that keep their address go to global
/// memory.
void moveInitialValues(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_INITIALVALUES_H
