//===- LoopExits.h - Loops in which lanes meet ------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPEXITS_H
#define KCLC_TRANSFORMS_FLOW_LOOPEXITS_H

namespace llvm {
class FunctionPass;
class ModulePass;

/// Keeps code in loops where lanes notice each other (see WaysBack.h). Needs
/// blocks in the order of the source.
ModulePass *createKeepLoopExitsPass();

/// Takes the ways back out where all lanes leave a loop together. Needs
/// variables in registers.
FunctionPass *createJointExitsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPEXITS_H
