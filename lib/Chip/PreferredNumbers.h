//===- PreferredNumbers.h - Whether NaNs count in a module ------*- C++ -*-===//
//
// Shaders say by their module that a NaN has to come out where exact arithmetic
// has one. In all others, instructions that take a number instead will do.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_PREFERREDNUMBERS_H
#define KCLC_CHIP_PREFERREDNUMBERS_H

#include "Chip/ProgramKind.h"
#include "llvm/IR/Module.h"

namespace llvm {
namespace KGPU {

inline bool prefersNumbers(const Module &M) {
  return !ProgramKind(M).isKernel() &&
         !M.getNamedMetadata("spirv_preserve_nan") &&
         !M.getNamedMetadata("spirv_float_control_2");
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_PREFERREDNUMBERS_H
