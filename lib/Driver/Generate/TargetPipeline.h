//===- TargetPipeline.h - Cached target machine with its passes -----------===//
//
// To create a target machine and its pass managers takes a good part of a small
// link. They are therefore cached, and reused for modules that need the same
// pipeline, on any thread. So neither the target machine nor a pass may keep
// state from one module to the next.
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
  /// \p Key has to contain everything that determines the passes, except the
  /// named options.
  TargetPipeline(const FoldingSetNodeID &Key,
                 std::unique_ptr<KGPUTargetMachine> Machine,
                 const KGPU::CompileOptions &Options,
                 const KGPU::CodeGenIROptions &IROptions);

  /// Runs the passes over IR.
  void prepare(Module &M) { IRPasses->run(M); }
  /// Runs the code generator. Returns the program object, allocated with new
  /// char[], or null if there is none.
  char *generate(Module &M, const KGPUObjectExtras &NewExtras, unsigned &Size);

  KGPUTargetMachine &getTargetMachine() { return *TM; }

  /// Removes a pipeline with this key from the cache and returns it; null if
  /// there is none.
  static std::unique_ptr<TargetPipeline> take(const FoldingSetNodeID &Key);
  /// Adds a pipeline to the cache.
  static void keep(std::unique_ptr<TargetPipeline> Pipeline);
  /// Frees all cached pipelines.
  static void releaseKept();
  /// Frees duplicates, which only concurrent requests need.
  static void releaseTwins();

  const FoldingSetNodeID Key;

private:
  const std::unique_ptr<KGPUTargetMachine> TM;
  const KGPU::CompileOptions Options;
  std::unique_ptr<ModulePasses> IRPasses;
  legacy::PassManager MachinePasses;
  MachineModuleInfoWrapperPass *MMI;
  AssumptionCacheTracker *Assumptions;
  // The encoder pass has references to these.
  KGPUObjectExtras Extras;
  char *Object = nullptr;
  unsigned ObjectSize = 0;
};

} // namespace llvm

#endif // KCLC_DRIVER_GENERATE_TARGETPIPELINE_H
