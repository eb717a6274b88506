//===- AddReassociation.h - Reassociate integer adds by latency -----------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_ADDREASSOCIATION_H
#define KCLC_CODEGEN_PREPARE_SELECTION_ADDREASSOCIATION_H

namespace llvm {
class BasicBlock;

namespace KGPU {

/// Reassociates 32-bit integer additions in \p Block so that the operands which
/// are available last are added last.
bool reassociateAdds(BasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_ADDREASSOCIATION_H
