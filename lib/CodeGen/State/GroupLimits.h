//===- GroupLimits.h - Register limits by work-group size -------*- C++ -*-===//
//
// All waves of a work-group that has barriers must be resident, so large groups
// have few registers per lane. Passes over IR query the limit, to expand
// operations that use many registers in another way. Several copies of a
// geometry shader, and of some other shaders, share one set of registers, which
// limits each copy, too.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_GROUPLIMITS_H
#define KCLC_CODEGEN_STATE_GROUPLIMITS_H

namespace llvm {
class Module;

namespace KGPU {

/// The number of vec4 registers per lane that all functions of \p M can use:
/// the limit of the largest required work-group size, if \p M has barriers, and
/// at most \p Budget unless that is 0.
unsigned getMinRegisterLimit(const Module &M, unsigned Budget);

/// The limit of vec4 registers for a shader that shares them with copies of
/// itself; 0 for no limit.
unsigned getSharedRegisterLimit(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_GROUPLIMITS_H
