//===- LoopExits.h - Loops in which lanes meet ------------------*- C++ -*-===//

#ifndef KCLC_BUILTINS_LOOPEXITS_H
#define KCLC_BUILTINS_LOOPEXITS_H

namespace llvm {
class ModulePass;

/// Keeps code in loops where lanes notice each other (see WaysBack.h). Needs
/// blocks in the order of the source.
ModulePass *createKeepLoopExitsPass();

} // namespace llvm

#endif // KCLC_BUILTINS_LOOPEXITS_H
