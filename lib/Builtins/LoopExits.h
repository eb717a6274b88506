//===- LoopExits.h - Add loop gates where lanes communicate -----*- C++ -*-===//

#ifndef KCLC_BUILTINS_LOOPEXITS_H
#define KCLC_BUILTINS_LOOPEXITS_H

namespace llvm {
class ModulePass;

/// Adds loop gates (see LoopGates.h) to loops whose lanes communicate. Needs
/// blocks in source order.
ModulePass *createKeepLoopExitsPass();

} // namespace llvm

#endif // KCLC_BUILTINS_LOOPEXITS_H
