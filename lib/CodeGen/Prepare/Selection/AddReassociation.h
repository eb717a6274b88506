//===- AddReassociation.h - Sums that wait for their last number only -----===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_ADDREASSOCIATION_H
#define KCLC_CODEGEN_PREPARE_SELECTION_ADDREASSOCIATION_H

namespace llvm {
class BasicBlock;

namespace KGPU {

/// Adds up integers of \p Block in the order in which they are known.
bool reassociateAdds(BasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_ADDREASSOCIATION_H
