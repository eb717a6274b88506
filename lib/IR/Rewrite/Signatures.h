//===- Signatures.h - Change the types of functions -------------*- C++ -*-===//
//
// LLVM can't change the type of a function. These create a new function, and
// move the name and the body to it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_SIGNATURES_H
#define KCLC_IR_REWRITE_SIGNATURES_H

namespace llvm {
class Function;
class FunctionType;
class Module;

namespace KGPU {

/// Replaces \p Old with a function of type \p T with its name and body. The
/// caller has to replace the old arguments, adapt returns and calls, and erase
/// \p Old.
Function &changeType(Function &Old, FunctionType &T);

/// Splits aggregates in the types of functions: members become separate
/// arguments, and a result becomes a vector of 32-bit words. Instruction
/// selection only supports scalars, pointers and vectors.
bool scalarizeSignatures(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_SIGNATURES_H
