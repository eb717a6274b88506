//===- InitialValues.h - Legalise initial values of local variables -------===//
//
// Clang may initialise local arrays and structures with a copy from a constant
// variable. This variable may be in private memory, which has no initial
// contents, or contain addresses, which aren't known when constant memory is
// written:
//
//   int a[3] = {1, 2, 3};              becomes a copy from constant memory
//   global int *p[2] = {&x, &x + 1};   becomes a store for each element
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_INITIALVALUES_H
#define KCLC_FRONTEND_KERNELS_INITIALVALUES_H

namespace llvm {
class Module;

namespace KGPU {
/// Moves these variables to constant memory, or replaces copies from them with
/// stores if they contain addresses. Compound literals at file level are
/// variables, too, and move to global memory.
void moveInitialValues(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_INITIALVALUES_H
