//===- PreparePasses.h - The last passes over IR ----------------*- C++ -*-===//
//
// Each is described at the head of its own file.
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

/// Without a target machine, as the registry makes it, the pass takes that of
/// the code generator's pipeline that it runs in. \p AsksDriver says whether
/// the driver is to copy anything.
ModulePass *createBufferPreloadPass(KGPUTargetMachine *TM = nullptr,
                                    bool AsksDriver = true);

FunctionPass *createLiteralOperandsPass(KGPUTargetMachine &TM);

FunctionPass *createKGPUBreakComplexExprPass();

ModulePass *createBuiltinLocalMemoryPass();

/// Without a state, as the registry makes it, the pass throws away what it
/// finds.
ModulePass *createKGPUCallGraphSCCPass(KGPU::KGPUModuleState *State = nullptr);

namespace KGPU {
FunctionPass *createKGPUGenMemExpansionPass();
} // namespace KGPU

/// Marks the functions; the inliner has to follow. \p Registers is how many
/// vec4 registers each function can rely on.
ModulePass *createMarkUncallableFunctionsPass(unsigned Registers);

/// Erases functions that are part of all their callers by now, but no other
/// globals.
ModulePass *createUncalledFunctionsPass();

/// Replaces what LLVM's passes like to write and the GPU has in another form.
FunctionPass *createNormalizeIRPass();

/// \p Registers is how many vec4 registers the code can rely on.
FunctionPass *createKGPUScalarizationPass(unsigned Registers = 48);

ModulePass *createKGPUUndefInitialization();

/// Without a target machine, as the registry makes it, the pass takes that of
/// the code generator's pipeline that it runs in.
ModulePass *createPreamblePromotionPass(KGPUTargetMachine *TM = nullptr);

/// Null unless `PromoteAllLDCUBut` names a number of loads: the copy of each
/// result into a lane's registers costs what the load saves.
FunctionPass *createUniformLoadsPass();

FunctionPass *createKGPUCodeGenPreparePass();

FunctionPass *createConvertMetadataPass();

/// Marks the accesses that never lie in front of the place that a kernel's
/// argument leads to. Finds most of them while remainders and conditions are
/// still whole.
FunctionPass *createUnsignedOffsetsPass();

FunctionPass *createKGPUISelPreparePass();

/// Options and logs call the pass KGPUOptimize.
FunctionPass *createKGPUOptimizePass();

FunctionPass *createKGPUI64EmulatePass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREPAREPASSES_H
