//===- KGPUCodegenFixedPipeline.cpp - Code generation of small shaders ----===//

#include "Pipeline/KGPUCodegenFixedPipeline.h"
#include "CodeGen/Encode/ModuleEncoder.h"
#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Optimize/PeepholeOptimizer.h"
#include "CodeGen/Prepare/Constants/LiteralLowering.h"
#include "CodeGen/Prepare/Constants/Preamble.h"
#include "CodeGen/Prepare/Int64/EmulateI64.h"
#include "CodeGen/Prepare/Legalize/BreakComplexExpr.h"
#include "CodeGen/Prepare/Legalize/Scalarize.h"
#include "CodeGen/Prepare/Legalize/UndefInitialization.h"
#include "CodeGen/Prepare/Selection/ISelPrepare.h"
#include "CodeGen/Prepare/Selection/StrengthReduction.h"
#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "CodeGen/RegAlloc/Rewrite/RegisterRewriter.h"
#include "CodeGen/Select/KGPUInstructionSelector.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Vectorize/Vectorizers.h"
#include "Pipeline/KGPUPassConfig.h"
#include "Pipeline/MissingPasses.h"
#include "Pipeline/PassList.h"
#include "Support/RequestObjects.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/IR/LegacyPassManager.h"

using namespace llvm;

static bool isDX11(const KGPUTargetMachine &TM) {
  return KGPUModuleInfo::isModuleDX11Shader(TM.CompileOpts.Language);
}

void KGPUCodegenFixedPipeline::addIRPasses(const Module &M,
                                           PassList &Passes) const {
  if (!HasPreload)
    Passes << createKGPUISelPreparePass();
  // The emulation of 64-bit integers below knows scalars only.
  if (TM.is64Bit() && M.getModuleFlag("kgpu.has.i64.capability"))
    Passes << createKGPUScalarizationPass();
  // Literals need GEPs, which BreakComplexExpr turns into arithmetic; the
  // emulation takes that of 64-bit addresses apart.
  Passes << createKGPUOptimizePass() << createKGPULiteralLoweringPass(&TM);
  if (TM.is64Bit())
    Passes << createKGPUBreakComplexExprPass() << createKGPUI64EmulatePass();
  Passes << createKGPUUndefInitialization();
  if (HasPreload)
    Passes << createKGPUISelPreparePass();
}

void KGPUCodegenFixedPipeline::addMachinePasses(PassList &Passes) const {
  const KGPU::CompileOptions &Opts = TM.CompileOpts;
  Passes << createKGPUISel();
  // The producers of the others place their local memory themselves.
  if (isDX11(TM))
    Passes << createKGPULocalAddrAlloc();
  Passes << createKGPUPeepholeOptimizer()
         << Pass::createPass(&DeadMachineInstructionElimID);
  if (!Opts.DisableScheduler)
    Passes << createKGPUScheduler(/*AfterAllocation=*/false);
  Passes << createKGPUPixelInterpolatorOptimizer()
         << createKGPUPostSchedFixups();
  if (Opts.EnableEarlyPreamble)
    Passes << createKGPUEarlyPreamblePass();
  // The combiner asks for last uses.
  Passes << createKGPUFastLiveVariables();
  // With a preload the combiner has to see which constants are in registers.
  if (!HasPreload)
    Passes << createKGPUCombiner(/*BeforeAllocation=*/true);
  Passes << createKGPUConstRegAlloc();
  if (HasPreload)
    Passes << createKGPUCombiner(/*BeforeAllocation=*/true);
  if (Opts.EnableUPPF && Opts.AllowUPPF)
    Passes << createKGPUUPPF();
  if (Opts.AutoVectorHints)
    Passes << createKGPUVectorHintPass();
  Passes << createKGPUGlobalRegAlloc(TM);

  if (Opts.RegisterRenamer)
    Passes << createKGPURegRenamerPass();
  Passes << createKGPURegRewriterPass() << createPostRAPass()
         << (Opts.NewVectorizer
                 ? createKGPUPostRAVectorize()
                 : createKGPUCombiner(/*BeforeAllocation=*/false))
         << createPrologEpilogInserterPass();
  if (!Opts.DisableScheduler && Opts.PostSchedFixedPipeline)
    Passes << createKGPUScheduler(/*AfterAllocation=*/true);
  Passes << createKGPUPreEmitPass();
  if (Opts.ShaderProfilingMode)
    Passes << createKGPUProfilingInstrumentationPass();
  Passes << createKGPUAttrInsertionPass();
  if (Opts.ShaderType == Shader_Pixel)
    Passes << createKGPULastInputReadPass();
  Passes << createKGPUPreLatencyPass();
  if (Opts.SafeModeNop)
    Passes << createKGPUSafeModeNopInserterPass();
  else if (!Opts.NoNopInsertion)
    Passes << createKGPULatencyHandlerPass();
  Passes << createKGPUPostLatencyPass();
  if (Opts.EnableWavesizeSelection)
    Passes << createKGPUWavesizeSelectionPass();
}

void KGPUCodegenFixedPipeline::runOnModule(Module &M, char *&Object,
                                           unsigned &Size) {
  KCLC_ASSERT((isDX11(TM) || TM.CompileOpts.Language == Language_GLEX) &&
              "unsupported module type for simple pipeline");
  if (all_of(M, [](const Function &F) { return F.isDeclaration(); }))
    return;
  TM.CompileOpts.UseWholeFunctionISel = true;

  // What runs next depends on whether this one found something to do.
  auto &First = Objects.make<legacy::PassManager>();
  PassList(First) << createKGPUPreamblePreload(&TM);
  HasPreload = First.run(M);
  Objects.release(&First);
  if (!HasPreload)
    TM.CompileOpts.RegAllocKind = KGPU::RegAlloc_GlobalFixedPipeline;

  auto &Manager = Objects.make<legacy::PassManager>();
  PassList Passes(Manager);
  Passes << new KGPUPassConfig(TM, Manager)
         << new MachineModuleInfoWrapperPass(&TM);
  addIRPasses(M, Passes);
  addMachinePasses(Passes);
  Passes << createKGPUModuleEncoder(TM, {}, Object, Size);
  Manager.run(M);
  Objects.release(&Manager);
}
