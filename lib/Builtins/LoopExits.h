//===- LoopExits.h - Loops in which lanes meet ------------------*- C++ -*-===//

#ifndef KCLC_BUILTINS_LOOPEXITS_H
#define KCLC_BUILTINS_LOOPEXITS_H

namespace llvm {
class ModulePass;

/// Gives gates (see LoopGates.h) to the loops in which lanes notice each other.
/// Needs blocks in the order of the source.
ModulePass *createKeepLoopExitsPass();

} // namespace llvm

#endif // KCLC_BUILTINS_LOOPEXITS_H
