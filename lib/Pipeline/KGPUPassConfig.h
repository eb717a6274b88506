//===- KGPUPassConfig.h - The pass pipeline of the code generator ---------===//
//
// Adds the passes that turn IR into the machine code that the encoder reads,
// for kernels and shaders. The compile options determine which passes run. They
// are read when the pipeline is built, so that later changes have no effect on
// it.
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
  // Both ignore passes that an option disables.
  void addPass(Pass *P);
  void addPass(AnalysisID ID);

  void addMachineSSAOptimization() override;
  void addPreRegAlloc() override;
  FunctionPass *createTargetRegisterAllocator(bool) override;
  void addOptimizedRegAlloc() override;
  void addPostRegAlloc() override;
  void addPreEmitPass() override;

  /// Whether the schedulers run. They don't at -O0, so that code for the
  /// debugger stays in source order.
  bool isSchedulingEnabled() const;
  /// Whether passes that optimise control flow run: neither at -O0 nor in the
  /// short pipeline, whose shaders have a single block.
  bool isFlowOptEnabled() const;

  KGPUTargetMachine &KTM;
};

namespace KGPU {
struct CompileOptions;

/// When functions leave SSA form.
enum class SSADestruction {
  Late,  ///< In the global allocator.
  Early, ///< Before register allocation.
  Forced ///< Before register allocation, since an option requires it.
};
SSADestruction getSSADestruction(const CompileOptions &Options);

/// Adds the pipeline to \p PM. With \p FromMIR, only adds the passes over
/// machine code. The machine functions remain in \p MMI for the encoder; \p PM
/// takes ownership of it.
void addCodeGenPasses(KGPUTargetMachine &TM, legacy::PassManagerBase &PM,
                      MachineModuleInfoWrapperPass *MMI, bool FromMIR = false);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_KGPUPASSCONFIG_H
