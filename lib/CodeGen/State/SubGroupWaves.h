//===- SubGroupWaves.h - Wave size for a required sub-group size ----------===//
//
// Sub-groups are waves, and most chips have two wave sizes. The register
// footprint usually determines which one a shader gets. But if its driver has
// recorded a sub-group size, and the shader uses intrinsics that depend on it,
// the wave size is fixed before compilation. It then limits the registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_SUBGROUPWAVES_H
#define KCLC_CODEGEN_STATE_SUBGROUPWAVES_H

#include "Chip/Occupancy.h"

namespace llvm {
class Module;

namespace KGPU {

/// Replaces the sub-group size that the driver has recorded in \p M with the
/// nearest one that the chip can run \p M with. Later passes rely on that.
void correctSubgroupSize(Module &M);

/// The wave size that \p M requires; unknown if it doesn't depend on it.
WaveSizeMode getSubGroupWaves(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_SUBGROUPWAVES_H
