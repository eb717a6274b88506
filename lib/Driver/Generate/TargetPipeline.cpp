//===- TargetPipeline.cpp - Cached target machine with its passes ---------===//

#include "Driver/Generate/TargetPipeline.h"
#include "CodeGen/Encode/RegisterTables.h"
#include "Pipeline/KGPUPassConfig.h"
#include "Support/OptionalPasses.h"
#include "Support/ReusePool.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/CodeGen/MachineModuleInfo.h"

using namespace llvm;

/// Large enough for a few threads, or for programs with different pipelines.
/// Each takes half a megabyte.
static ReusePool<TargetPipeline, 8> CachedPipelines;

TargetPipeline::TargetPipeline(const FoldingSetNodeID &Key,
                               std::unique_ptr<KGPUTargetMachine> Machine,
                               const KGPU::CompileOptions &Options,
                               const KGPU::CodeGenIROptions &IROptions)
    : Key(Key), TM(std::move(Machine)), Options(Options),
      MMI(new MachineModuleInfoWrapperPass(TM.get())),
      Assumptions(new AssumptionCacheTracker) {
  TM->CompileOpts = Options;
  IRPasses = std::make_unique<ModulePasses>([&](PassList &Passes) {
    KGPU::addCodeGenIRPasses(Passes, *TM, IROptions);
  });
  MachinePasses.add(Assumptions);
  KGPU::addCodeGenPasses(*TM, MachinePasses, MMI);
  MachinePasses.add(createRegisterTableReleasePass());
  MachinePasses.add(createKGPUModuleEncoder(*TM, &Extras, Object, ObjectSize));
}

char *TargetPipeline::generate(Module &M, const KGPUObjectExtras &NewExtras,
                               unsigned &Size) {
  Extras = NewExtras;
  Object = nullptr;
  ObjectSize = 0;
  MachinePasses.run(M);
  Assumptions->releaseMemory();
  for (Function &F : M)
    MMI->getMMI().deleteMachineFunctionFor(F);
  Size = ObjectSize;
  return Object;
}

std::unique_ptr<TargetPipeline>
TargetPipeline::take(const FoldingSetNodeID &Key) {
  return CachedPipelines.take(
      [&](const TargetPipeline &Cached) { return Cached.Key == Key; });
}

void TargetPipeline::keep(std::unique_ptr<TargetPipeline> Pipeline) {
  if (KGPU::isCountingPasses())
    return;
  Pipeline->TM->startModule(Pipeline->Options);
  CachedPipelines.keep(std::move(Pipeline));
}

void TargetPipeline::releaseKept() { CachedPipelines.clear(); }
void TargetPipeline::releaseTwins() { CachedPipelines.clearTwins(); }
