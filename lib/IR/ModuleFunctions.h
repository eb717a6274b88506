//===- ModuleFunctions.h - Order, number and users of functions -*- C++ -*-===//

#ifndef KCLC_IR_MODULEFUNCTIONS_H
#define KCLC_IR_MODULEFUNCTIONS_H

#include "llvm/ADT/SetVector.h"

namespace llvm {
class Function;
class Module;
class Value;

namespace KGPU {

/// Moves the kernels after all other functions, in source order. Code is
/// generated in this order, so that callees are compiled before their callers.
/// Also replaces the address of a kernel as an integer, which device-side
/// enqueue uses, with the index of the kernel in the program.
void sortKernelFunction(Module &M);

/// Returns the number of functions with a body.
unsigned countDefinitions(const Module &M);

/// Adds the functions that use \p V, directly or through constants.
void addUsingFunctions(const Value &V, SetVector<Function *> &Functions);

/// Returns the entry functions that use \p V, directly or in functions that
/// they call.
SmallVector<Function *, 4> getEntriesUsing(const Value &V);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_MODULEFUNCTIONS_H
