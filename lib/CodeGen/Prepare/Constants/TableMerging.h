//===- TableMerging.h - Merge tables that one load may read -----*- C++ -*-===//
//
// Optimisers merge the loads in both arms of a branch into one load of a
// selected address. If these loads read different tables, and the tables move
// to constant registers or a buffer, no address could distinguish them at run
// time. So such tables become members of one structure:
//
//   %p = select i1 %c, @a, @b    =>    %p = select i1 %c, (gep @ab, 0, 0),
//                                                         (gep @ab, 0, 1)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_TABLEMERGING_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_TABLEMERGING_H

namespace llvm {
class Module;

namespace KGPU {

/// Merges the tables of a shader whose addresses reach the same select or PHI.
/// Tables that constant expressions use are skipped.
void mergeTables(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_TABLEMERGING_H
