//===- Signatures.h - Functions that take and return others -----*- C++ -*-===//
//
// A function's type can't change: another one takes over its name and its body.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_SIGNATURES_H
#define KCLC_IR_REWRITE_SIGNATURES_H

namespace llvm {
class Function;
class FunctionType;
class Module;

namespace KGPU {

/// A function of type \p T in the place of \p Old, with its name and its body.
/// The caller says what the old arguments are there, changes what returns and
/// calls it, and erases \p Old.
Function &changeType(Function &Old, FunctionType &T);

/// Lets functions take an argument for each member of a structure or an array,
/// and return all members as one vector of words: selection has registers for
/// numbers, pointers and vectors of them.
bool passMembers(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_SIGNATURES_H
