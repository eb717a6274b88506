//===- PressurePasses.h - Code motion within limits of register pressure --===//
//
// Each is described at the head of its own file.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PRESSURE_PRESSUREPASSES_H
#define KCLC_CODEGEN_PRESSURE_PRESSUREPASSES_H

namespace llvm {
class FunctionPass;

/// Replaces short divergent branches with selects. Needs SSA form.
FunctionPass *createKGPUCrossCFGHoist();

/// Sinks definitions below regions of high register pressure. Needs SSA form.
FunctionPass *createLiveRangeEvacuationPass();

/// Hoists texture fetches to dominating blocks, unless that lowers occupancy.
/// Needs SSA form.
FunctionPass *createKGPUGlobalTexHoist();

} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_PRESSUREPASSES_H
