//===- BreakComplexExpr.h - Addresses in arithmetic that can be selected --===//
//
// Constant expressions become instructions. In the 64-bit form pointers into
// global memory take two registers: their compares, PHI nodes and selects move
// to 64-bit integers, which the next pass splits. Distances within a buffer are
// computed in 32 bits, since buffers are smaller than 2 GiB; programs that
// enable larger ones pay for 64.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_BREAKCOMPLEXEXPR_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_BREAKCOMPLEXEXPR_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPUBreakComplexExprPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_BREAKCOMPLEXEXPR_H
