//===- ModuleFunctions.h - The functions of a module as a whole -----------===//

#ifndef KCLC_IR_MODULEFUNCTIONS_H
#define KCLC_IR_MODULEFUNCTIONS_H

#include "llvm/ADT/SetVector.h"

namespace llvm {
class Function;
class Module;
class Value;

namespace KGPU {

/// Moves the kernels behind all other functions, in the order of the source.
/// Code is generated in this order, so a kernel comes after what it calls.
/// Kernels that start others know them by their address as an integer until
/// now; it becomes the kernel's number in the program.
void sortKernelFunction(Module &M);

/// Adds the functions whose code has \p V in it, also as a part of constants.
void addUsingFunctions(const Value &V, SetVector<Function *> &Functions);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_MODULEFUNCTIONS_H
