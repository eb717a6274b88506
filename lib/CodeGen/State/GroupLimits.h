//===- GroupLimits.h - Registers that the largest work-group leaves -------===//
//
// Waves that wait for each other at a barrier must all be resident, so a large
// work-group leaves few registers to each work-item. What needs many at once
// has to take another form then, and that before selection. Geometry shaders
// and others share the registers with copies of themselves.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_GROUPLIMITS_H
#define KCLC_CODEGEN_STATE_GROUPLIMITS_H

namespace llvm {
class Module;

namespace KGPU {

/// Whether the work-items of a group wait for each other.
bool hasBarrier(const Module &M);

/// The vec4 registers that every function of \p M can rely on: what its largest
/// required group leaves, and no more than \p Budget unless that is 0.
unsigned getLeastRegisters(const Module &M, unsigned Budget);

/// How many registers a shader may use that shares them with copies of itself;
/// 0 for no limit.
unsigned getRegistersOfCopies(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_GROUPLIMITS_H
