//===- VariablesByAddress.h - Variables that functions get ------*- C++ -*-===//
//
// An entry function that keeps a shader's private variables has to take over
// all functions that use them: a copy for each call of each copy. Where noise
// reads a variable, and heights, normals and shadows are made of noise, that is
// most of a thousand copies. Such functions get the variables' address instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H
#define KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class GlobalVariable;
class Module;

namespace KGPU {

/// Makes one variable of \p Variables, which only instructions may use, and
/// lets functions take its address, if too many copies would come of it
/// otherwise. Only entry functions name the new one.
bool passVariables(Module &M, ArrayRef<GlobalVariable *> Variables);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_VARIABLESBYADDRESS_H
