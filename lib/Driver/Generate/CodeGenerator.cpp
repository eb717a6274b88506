//===- CodeGenerator.cpp - A target machine with its passes ---------------===//

#include "Driver/Generate/CodeGenerator.h"
#include "CodeGen/Encode/RegisterTables.h"
#include "Pipeline/KGPUPassConfig.h"
#include "Support/Spares.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/CodeGen/MachineModuleInfo.h"

using namespace llvm;

/// Each takes half a megabyte. Room for some threads, or for programs that need
/// different passes.
static Spares<CodeGenerator, 8> KeptGenerators;

CodeGenerator::CodeGenerator(const FoldingSetNodeID &Key,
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

char *CodeGenerator::generate(Module &M, const KGPUObjectExtras &WithExtras,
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

std::unique_ptr<CodeGenerator>
CodeGenerator::take(const FoldingSetNodeID &Key) {
  return KeptGenerators.take(
      [&](const CodeGenerator &Kept) { return Kept.Key == Key; });
}

void CodeGenerator::keep(std::unique_ptr<CodeGenerator> Generator) {
  Generator->TM->startModule(Generator->Options);
  KeptGenerators.keep(std::move(Generator));
}

void CodeGenerator::releaseKept() { KeptGenerators.clear(); }
