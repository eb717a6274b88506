//===- Signatures.h - Functions that take and return members ----*- C++ -*-===//
//
// Selection has registers for numbers, pointers and vectors of them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_SIGNATURES_H
#define KCLC_IR_REWRITE_SIGNATURES_H

namespace llvm {
class Module;

namespace KGPU {

/// Lets functions take an argument for each member of a structure or an array,
/// and return all members as one vector of words.
bool passMembers(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_SIGNATURES_H
