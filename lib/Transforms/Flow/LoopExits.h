//===- LoopExits.h - What lanes do together on leaving a loop ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPEXITS_H
#define KCLC_TRANSFORMS_FLOW_LOOPEXITS_H

namespace llvm {
class Function;
class Instruction;
class ModulePass;

/// Keeps the code in front of a break inside its loop where it asks about other
/// lanes. Needs blocks in the order of the source.
ModulePass *createKeepLoopExitsPass();

namespace KGPU {
/// Whether \p I asks what only the ways back do that the pass has added.
bool asksForWayBack(const Instruction &I);
/// Removes these ways once the order of the blocks is final.
void removeWaysBack(Function &F);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPEXITS_H
