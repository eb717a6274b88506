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
#include "llvm/IR/Operator.h"

namespace llvm {
namespace KGPU {

inline bool mayDropNaNs(const Module &M) {
  return !ProgramKind(M).isKernel() &&
         !M.getNamedMetadata("spirv_preserve_nan") &&
         !M.getNamedMetadata("spirv_float_control_2");
}

/// Whether operations with \p Flags may treat NaNs as any number. Options for
/// relaxed mathematics don't set nnan, so that programs can still test for
/// NaNs.
inline bool ignoresNaN(FastMathFlags Flags) {
  return Flags.noNaNs() || (Flags.approxFunc() && Flags.allowReassoc());
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_NANSEMANTICS_H
