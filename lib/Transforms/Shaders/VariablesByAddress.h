//===- VariablesByAddress.h - Pass private variables by address -*- C++ -*-===//
//
// The private variables of a shader become local variables of its entry
// function (see LocalGlobals.cpp). For that, all functions that use them would
// have to be inlined, and each level of functions that call the next one
// several times multiplies the code. If the heights, normals and shadows of a
// landscape all call a noise function that reads a variable, that can be almost
// a thousand copies. Such functions get the address of the variables as an
// argument instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H
#define KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class GlobalVariable;
class Module;

namespace KGPU {

/// If inlining all functions that use \p Variables would multiply the code,
/// merges the variables to a structure, and passes its address to the functions
/// as an additional argument. Only instructions may use \p Variables. Returns
/// whether it has changed the module.
bool passVariables(Module &M, ArrayRef<GlobalVariable *> Variables);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H
