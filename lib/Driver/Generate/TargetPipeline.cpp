//===- TargetPipeline.cpp - A target machine with its passes --------------===//

#include "Driver/Generate/TargetPipeline.h"
#include "CodeGen/Encode/RegisterTables.h"
#include "Pipeline/KGPUPassConfig.h"
#include "Support/ReusePool.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/CodeGen/MachineModuleInfo.h"

using namespace llvm;

/// Each takes half a megabyte. Room for some threads, or for programs that need
/// different passes.
static ReusePool<TargetPipeline, 8> KeptPipelines;

TargetPipeline::TargetPipeline(const FoldingSetNodeID &Key,
                               std::unique_ptr<KGPUTargetMachine> Machine,
                               const KGPU::CompileOptions &Options,
                               const KGPU::CodeGenIROptions &IROptions)
    : Key(Key), TM(std::move(Machine)), Options(Options),
      Functions(new MachineModuleInfoWrapperPass(TM.get())),
      Assumptions(new AssumptionCacheTracker) {
  TM->CompileOpts = Options;
  IRPasses = std::make_unique<ModulePasses>([&](PassList &Passes) {
    KGPU::addCodeGenIRPasses(Passes, *TM, IROptions);
  });
  MachinePasses.add(Assumptions);
  KGPU::addCodeGenPasses(*TM, MachinePasses, Functions);
  MachinePasses.add(createRegisterTableReleasePass());
  MachinePasses.add(createKGPUModuleEncoder(*TM, &Extras, Object, ObjectSize));
}

char *TargetPipeline::generate(Module &M, const KGPUObjectExtras &WithExtras,
                               unsigned &Size) {
  Extras = WithExtras;
  Object = nullptr;
  ObjectSize = 0;
  MachinePasses.run(M);
  Assumptions->releaseMemory();
  for (Function &F : M)
    Functions->getMMI().deleteMachineFunctionFor(F);
  Size = ObjectSize;
  return Object;
}

std::unique_ptr<TargetPipeline>
TargetPipeline::take(const FoldingSetNodeID &Key) {
  return KeptPipelines.take(
      [&](const TargetPipeline &Kept) { return Kept.Key == Key; });
}

void TargetPipeline::keep(std::unique_ptr<TargetPipeline> Pipeline) {
  Pipeline->TM->startModule(Pipeline->Options);
  KeptPipelines.keep(std::move(Pipeline));
}

void TargetPipeline::releaseKept() { KeptPipelines.clear(); }
void TargetPipeline::releaseTwins() { KeptPipelines.clearTwins(); }
