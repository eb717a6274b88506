//===- PreparePasses.h - Passes that prepare IR for selection ---*- C++ -*-===//
//
// The last passes over IR. The head of each pass's own file describes it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREPAREPASSES_H
#define KCLC_CODEGEN_PREPARE_PREPAREPASSES_H

namespace llvm {
class FunctionPass;
class KGPUTargetMachine;
class ModulePass;
namespace KGPU {
class KGPUModuleState;
}

/// If \p TM is null, as in passes that LLVM's PassRegistry creates, the pass
/// uses the target machine of its pipeline. With \p AllowDriverCopies, the
/// driver can copy buffers, too, and not only the preamble.
ModulePass *createBufferPreloadPass(KGPUTargetMachine *TM = nullptr,
                                    bool AllowDriverCopies = true);

FunctionPass *createLiteralOperandsPass(KGPUTargetMachine &TM);

FunctionPass *createKGPUBreakComplexExprPass();

ModulePass *createBuiltinLocalMemoryPass();

/// If \p State is null, as in passes that LLVM's PassRegistry creates, the pass
/// discards its results.
ModulePass *createKGPUCallGraphSCCPass(KGPU::KGPUModuleState *State = nullptr);

namespace KGPU {
FunctionPass *createKGPUGenMemExpansionPass();
} // namespace KGPU

/// Marks functions that can't be called, which the inliner then has to remove.
/// \p Registers is the number of vec4 registers that each function can use.
ModulePass *createMarkUncallableFunctionsPass(unsigned Registers);

/// Erases functions without callers, but no variables.
ModulePass *createUncalledFunctionsPass();

/// Lowers operations that LLVM's passes create and instruction selection
/// doesn't support.
FunctionPass *createNormalizeIRPass();

/// \p Registers is the number of vec4 registers that the code can use.
FunctionPass *createKGPUScalarizationPass(unsigned Registers = 48);

ModulePass *createKGPUUndefInitialization();

/// If \p TM is null, as in passes that LLVM's PassRegistry creates, the pass
/// uses the target machine of its pipeline.
ModulePass *createPreamblePromotionPass(KGPUTargetMachine *TM = nullptr);

/// Returns null unless the option `PromoteAllLDCUBut` allows some loads:
/// copying the result to general registers costs as much as the load saves.
FunctionPass *createUniformLoadsPass();

FunctionPass *createKGPUCodeGenPreparePass();

FunctionPass *createConvertMetadataPass();

/// Marks accesses that are never below the address in an argument of a kernel.
/// Finds most of them before remainders and conditions are lowered.
FunctionPass *createUnsignedOffsetsPass();

FunctionPass *createKGPUISelPreparePass();

/// Creates the pass in StrengthReduction.cpp, which options and logs call
/// KGPUOptimize.
FunctionPass *createKGPUOptimizePass();

FunctionPass *createKGPUI64EmulatePass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREPAREPASSES_H
