//===- Aggregates.h - Structures and arrays as their members ----*- C++ -*-===//
//
// Selection has registers for numbers, pointers and vectors of them, and takes
// structures only as what one instruction gives. A member here is what is left
// when all structures and arrays within each other have been opened.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_AGGREGATES_H
#define KCLC_IR_REWRITE_AGGREGATES_H

namespace llvm {
class Function;
class Module;

namespace KGPU {

/// Lets functions take an argument for each member of a structure or an array,
/// and return all members as one vector of words.
bool passMembers(Module &M);

/// Loads, stores, chooses and joins each member by itself.
void splitAggregates(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_AGGREGATES_H
