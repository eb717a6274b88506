//===- CallMotion.h - Hoist calls of math functions out of loops *- C++ -*-===//

#ifndef KCLC_BUILTINS_CALLMOTION_H
#define KCLC_BUILTINS_CALLMOTION_H

namespace llvm {
class Module;
class ModulePass;

/// Hoists calls of math functions out of loops, merges them, and expands powers
/// whose exponent has become known. Has to run before the library is linked.
/// Needs variables in registers, and common subexpressions to be eliminated.
ModulePass *createCallMotionPass();

namespace KGPU {

/// Whether \p M calls library functions that only compute.
bool callsMathFunctions(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_CALLMOTION_H
