//===- TargetPipeline.h - A target machine with its passes ------*- C++ -*-===//
//
// To make these takes a seventh of a small link. A pipeline is therefore kept
// for the next module that needs the same, on whatever thread. Neither the
// target machine nor a pass may then know anything of the module before.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_GENERATE_TARGETPIPELINE_H
#define KCLC_DRIVER_GENERATE_TARGETPIPELINE_H

#include "CodeGen/Encode/ModuleEncoder.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Pipeline/PassList.h"
#include "Pipeline/RequestPipelines.h"

namespace llvm {
class MachineModuleInfoWrapperPass;

class TargetPipeline {
public:
  /// \p Key holds all that decides about the passes but for the named options.
  TargetPipeline(const FoldingSetNodeID &Key,
                 std::unique_ptr<KGPUTargetMachine> Machine,
                 const KGPU::CompileOptions &Options,
                 const KGPU::CodeGenIROptions &IROptions);

  /// The passes over IR.
  void prepare(Module &M) { IRPasses->run(M); }
  /// Returns the program object, made by new char[], or null without one.
  char *generate(Module &M, const KGPUObjectExtras &WithExtras, unsigned &Size);

  KGPUTargetMachine &getTargetMachine() { return *TM; }

  /// One that was kept and is free, or null.
  static std::unique_ptr<TargetPipeline> take(const FoldingSetNodeID &Key);
  static void keep(std::unique_ptr<TargetPipeline> Pipeline);
  static void releaseKept();
  /// Those that only several threads need.
  static void releaseTwins();

  const FoldingSetNodeID Key;

private:
  const std::unique_ptr<KGPUTargetMachine> TM;
  const KGPU::CompileOptions Options;
  std::unique_ptr<ModulePasses> IRPasses;
  legacy::PassManager MachinePasses;
  MachineModuleInfoWrapperPass *Functions;
  AssumptionCacheTracker *Assumptions;
  // The encoder refers to these.
  KGPUObjectExtras Extras;
  char *Object = nullptr;
  unsigned ObjectSize = 0;
};

} // namespace llvm

#endif // KCLC_DRIVER_GENERATE_TARGETPIPELINE_H
