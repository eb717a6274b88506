//===- KGPUPassConfig.h - The complete code-generation pipeline -*- C++ -*-===//
//
// Every module, of kernels or a shader, takes this pipeline, from IR to the
// machine code that the encoder reads. Which passes run is decided by the
// compile options as they are when the pipeline is built.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_KGPUPASSCONFIG_H
#define KCLC_PIPELINE_KGPUPASSCONFIG_H

#include "llvm/CodeGen/TargetPassConfig.h"

namespace llvm {
class KGPUTargetMachine;
class MachineModuleInfoWrapperPass;

class KGPUPassConfig : public TargetPassConfig {
public:
  KGPUPassConfig(KGPUTargetMachine &TM, PassManagerBase &PM);

  void addIRPasses() override;
  void addISelPrepare() override;
  bool addInstSelector() override;
  void addMachinePasses() override;

  ScheduleDAGInstrs *
  createMachineScheduler(MachineSchedContext *C) const override;
  ScheduleDAGInstrs *
  createPostMachineScheduler(MachineSchedContext *C) const override;

private:
  /// These add what no option leaves out.
  void addPass(Pass *P);
  void addPass(AnalysisID ID);

  void addMachineSSAOptimization() override;
  void addPreRegAlloc() override;
  FunctionPass *createTargetRegisterAllocator(bool) override;
  void addOptimizedRegAlloc() override;
  void addPostRegAlloc() override;
  void addPreEmitPass() override;

  /// Machine code for the debugger stays in the order of its source.
  bool schedules() const;
  /// Whether the passes that look for branches and loops have something to do.
  bool optimizesFlow() const;

  KGPUTargetMachine &KTM;
};

namespace KGPU {
struct CompileOptions;

/// Where functions leave SSA form.
enum class SSAExit {
  Late,  ///< in the global allocator
  Early, ///< in front of both allocators
  Forced ///< there, as an option asks for it
};
SSAExit getSSAExit(const CompileOptions &Options);

/// Fills \p PM with the whole pipeline; with \p FromMIR without the part before
/// machine code. Every function goes through all passes; the machine code stays
/// in \p MMI, which the manager owns from now on, for the encoder to read.
void addCodeGenPasses(KGPUTargetMachine &TM, legacy::PassManagerBase &PM,
                      MachineModuleInfoWrapperPass *MMI, bool FromMIR = false);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_KGPUPASSCONFIG_H
