//===- BufferPreload.h - Constant buffers in constant registers -*- C++ -*-===//
//
// Before a shader starts, the hardware can copy parts of its constant buffers
// into constant registers, which arithmetic reads at no cost. Where it can't
// find them, a preamble can. The parts that the code names by constant rows are
// known; the most used ones go first.
// Records of the module and of the program object tell what belongs where.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERPRELOAD_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERPRELOAD_H

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// Without a target machine, as the registry makes it, the pass takes that of
/// the code generator's pipeline that it runs in. \p AsksDriver says whether
/// the driver is to copy anything.
ModulePass *createBufferPreloadPass(KGPUTargetMachine *TM = nullptr,
                                    bool AsksDriver = true);

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERPRELOAD_H
