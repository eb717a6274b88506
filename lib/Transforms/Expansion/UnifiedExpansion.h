//===- UnifiedExpansion.h - Calls that selection does not know --*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_UNIFIEDEXPANSION_H
#define KCLC_TRANSFORMS_EXPANSION_UNIFIEDEXPANSION_H

namespace llvm {
class Function;
class ModulePass;

/// Replaces what programs ask of their sub-groups, and other calls without an
/// instruction of their own, by simpler intrinsics and plain IR. Needs whole
/// programs, with everything inlined that will be: it asks whether lanes agree
/// about operands. Leaves branches that later passes must not fold.
ModulePass *createUnifiedExpansionPass();

namespace KGPU {
/// Where the preamble may copy descriptors, makes reads of constant memory of
/// the questions for a resource's address. -no-ldgk-phy-resource-addr=0 asks
/// for it.
bool lowerCopiedDescriptors(Function &F);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_UNIFIEDEXPANSION_H
