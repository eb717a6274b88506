//===- LiteralLowering.h - Constant data into constant registers *- C++ -*-===//
//
// Decides how the kernels of a module share the constant file: where their
// arguments start, which tables of constants move into registers, as long as
// there is room, and which registers hold the addresses of the others. The
// runtime fills them in before a kernel starts.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALLOWERING_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALLOWERING_H

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// Without a target machine, as the registry makes it, the pass takes that of
/// the code generator's pipeline that it runs in.
ModulePass *createKGPULiteralLoweringPass(KGPUTargetMachine *TM = nullptr);

namespace KGPU {
/// Literals stay in moves, arguments and tables in memory.
bool isLiteralLoweringDisabled();
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALLOWERING_H
