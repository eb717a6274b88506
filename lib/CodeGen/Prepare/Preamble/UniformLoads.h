//===- UniformLoads.h - Loads that the scalar unit does once ----*- C++ -*-===//
//
// A load from one address for a whole wave can go to uniform registers: marks
// such loads of shaders for instruction selection.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMLOADS_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMLOADS_H

namespace llvm {
class FunctionPass;

/// Null unless `PromoteAllLDCUBut` names a number of loads: the copy of each
/// result into a lane's registers costs what the load saves.
FunctionPass *createUniformLoadsPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_UNIFORMLOADS_H
