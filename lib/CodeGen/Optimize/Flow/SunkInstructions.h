//===- SunkInstructions.h - Values for one side of a branch (sinking) -----===//

#ifndef KCLC_CODEGEN_OPTIMIZE_FLOW_SUNKINSTRUCTIONS_H
#define KCLC_CODEGEN_OPTIMIZE_FLOW_SUNKINSTRUCTIONS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Computes what only one side of a branch needs on that side, where an option
/// asks for it. Needs SSA form.
bool sinkInstructions(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_FLOW_SUNKINSTRUCTIONS_H
