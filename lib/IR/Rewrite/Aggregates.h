//===- Aggregates.h - Scalarise structures and arrays -----------*- C++ -*-===//
//
// Instruction selection only supports a few operations on aggregates.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_AGGREGATES_H
#define KCLC_IR_REWRITE_AGGREGATES_H

namespace llvm {
class Function;

namespace KGPU {

/// Splits loads, stores, selects, freezes and PHI nodes of structures and
/// arrays into one for each member.
void splitAggregates(Function &F);

/// Replaces extractvalue with the inserted value, and removes dead insertvalue.
/// Returns whether anything changed.
bool foldExtractValues(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_AGGREGATES_H
