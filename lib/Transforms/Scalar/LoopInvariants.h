//===- LoopInvariants.h - Loop-invariant code moves in front of loops -----===//

#ifndef KCLC_TRANSFORMS_SCALAR_LOOPINVARIANTS_H
#define KCLC_TRANSFORMS_SCALAR_LOOPINVARIANTS_H

namespace llvm {
class FunctionPass;

/// Computes in front of loops what lowering left in them. Needs loops that have
/// a block in front.
FunctionPass *createLoopInvariantsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_LOOPINVARIANTS_H
