//===- LiteralLowering.h - Allocate constant registers for data -*- C++ -*-===//
//
// Allocates the constant registers that the kernels of a module share: for
// arguments, for results of the preamble and, as long as there are enough, for
// the data that arguments point to and for tables of constants; also for the
// addresses of the other tables. The runtime fills them before a kernel starts,
// except for the results of the preamble. Loads of data in constant registers
// become reads of these:
//
//   @t = constant [8 x i32] [...]          c24.x to c25.w contain @t
//   %p = gep @t, 0, %i               =>
//   %v = load %p                           %v = component %i from c24.x on
//
// Shaders have no runtime that copies the other tables to memory: these move to
// a constant buffer or to the stack.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALLOWERING_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALLOWERING_H

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// If \p TM is null, as in passes that LLVM's PassRegistry creates, the pass
/// uses the target machine of its pipeline.
ModulePass *createKGPULiteralLoweringPass(KGPUTargetMachine *TM = nullptr);

namespace KGPU {
/// Whether an option keeps literal operands, tables and the data that arguments
/// point to out of constant registers.
bool isLiteralLoweringDisabled();
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALLOWERING_H
