//===- NaNSemantics.h - NaN requirements of a module ------------*- C++ -*-===//
//
// Shaders can declare in their module that operations have to return NaN as
// exact arithmetic would. For all other shaders, instructions that return a
// number instead are legal.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_NANSEMANTICS_H
#define KCLC_CHIP_NANSEMANTICS_H

#include "Chip/ProgramKind.h"
#include "llvm/IR/Module.h"

namespace llvm {
namespace KGPU {

inline bool mayDropNaNs(const Module &M) {
  return !ProgramKind(M).isKernel() &&
         !M.getNamedMetadata("spirv_preserve_nan") &&
         !M.getNamedMetadata("spirv_float_control_2");
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_NANSEMANTICS_H
