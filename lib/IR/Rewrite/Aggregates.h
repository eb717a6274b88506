//===- Aggregates.h - Instructions on each member by itself -----*- C++ -*-===//
//
// Selection takes structures only as what one instruction gives.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_AGGREGATES_H
#define KCLC_IR_REWRITE_AGGREGATES_H

namespace llvm {
class Function;

namespace KGPU {

/// Loads, stores, chooses, freezes and joins each member of structures and
/// arrays by itself.
void splitAggregates(Function &F);

/// Takes members from where they were inserted.
bool removeInsertions(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_AGGREGATES_H
