//===- VariablesByAddress.h - Pass private variables by address -*- C++ -*-===//
//
// LocalGlobals.cpp replaces the private global variables of a shader with
// allocas of its entry function. For that, all functions that use the variables
// have to be inlined, which can multiply the code: if the functions for the
// heights, normals and shadows of a landscape each have several calls of a
// noise function that reads a variable, there can be many copies of the noise
// function.
//
// If inlining would add too much code, this merges the variables into a struct,
// and passes its address to the functions as an additional argument. Then they
// needn't be inlined.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H
#define KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class GlobalVariable;
class Module;

namespace KGPU {

/// If inlining all functions that use \p Variables would add too much code,
/// merges the variables to a structure, and passes its address to the functions
/// as an additional argument. Only instructions may use \p Variables. Returns
/// whether it has changed the module.
bool passVariables(Module &M, ArrayRef<GlobalVariable *> Variables);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H
