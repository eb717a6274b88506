//===- ModuleFunctions.h - The functions of a module as a whole -----------===//

#ifndef KCLC_IR_MODULEFUNCTIONS_H
#define KCLC_IR_MODULEFUNCTIONS_H

namespace llvm {
class Module;

namespace KGPU {

/// Moves the kernels behind all other functions, in the order of the source.
/// Code is generated in this order, so a kernel comes after what it calls.
/// Kernels that start others know them by their address as an integer until
/// now; it becomes the kernel's number in the program.
void sortKernelFunction(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_MODULEFUNCTIONS_H
