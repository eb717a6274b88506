//===- SubGroupQueries.h - Sizes and numbers of sub-groups ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_LOWERING_SUBGROUPQUERIES_H
#define KCLC_TRANSFORMS_LOWERING_SUBGROUPQUERIES_H

namespace llvm {
class FunctionPass;

/// Computes what a program asks about its sub-groups from the size of a wave,
/// the work-item's place and the size of the work-group.
FunctionPass *createSubGroupQueriesPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_LOWERING_SUBGROUPQUERIES_H
