//===- CodeGenPrepare.h - Cheap values next to their users (sinking) ------===//
//
// Selection sees one block at a time. What costs nothing beside its user costs
// a register and an instruction in another block: comparisons, which would be
// kept as numbers, conversions without effect, and constant distances from an
// address, which memory instructions add themselves.
//
// Without this, real programs take 2 to 3 % longer, and prefix sums 60 %.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_CODEGENPREPARE_H
#define KCLC_CODEGEN_PREPARE_SELECTION_CODEGENPREPARE_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPUCodeGenPreparePass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_CODEGENPREPARE_H
