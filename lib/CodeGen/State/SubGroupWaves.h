//===- SubGroupWaves.h - Waves that are a shader's sub-groups ---*- C++ -*-===//
//
// A sub-group is a wave, and most chips have two sizes of them. Which one a
// shader gets depends on the registers that its code takes in the end, unless
// its driver has recorded that it is written for one size, and it notices. Then
// that size comes first: queries become numbers, and registers, private memory
// and the choice of waves have to suit it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_SUBGROUPWAVES_H
#define KCLC_CODEGEN_STATE_SUBGROUPWAVES_H

#include "Chip/Occupancy.h"

namespace llvm {
class Module;

namespace KGPU {

/// Corrects the size that a driver has recorded if the chip can't run \p M with
/// it. From then on all passes may believe the module.
void correctSubgroupSize(Module &M);

/// The waves that \p M has to run in; unknown where any will do.
WaveSizeMode getSubGroupWaves(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_SUBGROUPWAVES_H
