//===- UnifiedExpansion.h - Lower calls that selection doesn't support ----===//

#ifndef KCLC_TRANSFORMS_EXPANSION_UNIFIEDEXPANSION_H
#define KCLC_TRANSFORMS_EXPANSION_UNIFIEDEXPANSION_H

namespace llvm {
class Function;
class ModulePass;

/// Lowers sub-group operations and other calls without an instruction to
/// simpler intrinsics and plain IR. Should run after inlining, since it queries
/// whether operands are uniform. Later passes must not fold the branches that
/// it inserts: some determine which lanes are active.
ModulePass *createUnifiedExpansionPass();

namespace KGPU {
/// Lowers queries of a resource's address to loads of read-only memory, which
/// the preamble can execute. Off by default: needs the option
/// -no-ldgk-phy-resource-addr=0.
bool lowerCopiedDescriptors(Function &F);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_UNIFIEDEXPANSION_H
