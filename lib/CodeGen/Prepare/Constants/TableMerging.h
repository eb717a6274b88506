//===- TableMerging.h - Tables that one load reads --------------*- C++ -*-===//
//
// Optimisers make one load of two, where each side of a branch reads a table of
// its own, and choose among the addresses. Tables in registers or buffers have
// none that could be told apart when the shader runs: they become parts of one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_TABLEMERGING_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_TABLEMERGING_H

namespace llvm {
class Module;

namespace KGPU {

/// Joins the tables of a shader whose addresses meet. No constant expression
/// may use them.
void mergeTables(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_TABLEMERGING_H
