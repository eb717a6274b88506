//===- LoopReciprocals.h - Reciprocals for all iterations -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PRESSURE_LOOPRECIPROCALS_H
#define KCLC_CODEGEN_PRESSURE_LOOPRECIPROCALS_H

namespace llvm {
class FunctionPass;

/// Takes the reciprocals of numbers that stay the same in front of loops, as
/// far as there are registers to keep them. Needs SSA form.
FunctionPass *createLoopReciprocalsPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_LOOPRECIPROCALS_H
