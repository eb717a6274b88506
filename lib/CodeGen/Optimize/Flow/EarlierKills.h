//===- EarlierKills.h - Pixels that end as soon as they can -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_FLOW_EARLIERKILLS_H
#define KCLC_CODEGEN_OPTIMIZE_FLOW_EARLIERKILLS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Moves the ends of pixels, with what decides about them, to the earlier block
/// that has all they need.
bool moveKillsUp(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_FLOW_EARLIERKILLS_H
