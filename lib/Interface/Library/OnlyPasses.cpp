//===- OnlyPasses.cpp - The library without the passes that nobody runs ---===//
//
// LLVM names all its passes over machine code in one function. With each come
// options and tables, which every process that loads the library would set up.
// This function takes its place and names those that the code generator uses.
//
//===----------------------------------------------------------------------===//

#include "Support/Recovery.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/InitializePasses.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils.h"

using namespace llvm;

void llvm::initializeCodeGen(PassRegistry &Registry) {
  initializeFinalizeISelPass(Registry);
  initializeLiveVariablesPass(Registry);
  initializeMachineLICMPass(Registry);
  initializeMachineModuleInfoWrapperPassPass(Registry);
  initializeMachineSchedulerPass(Registry);
  initializePEIPass(Registry);
  initializePHIEliminationPass(Registry);
  initializePostMachineSchedulerPass(Registry);
  initializeRegisterCoalescerPass(Registry);
  initializeStackSlotColoringPass(Registry);
  initializeTargetPassConfigPass(Registry);
  initializeTwoAddressInstructionPassPass(Registry);
  initializeUnreachableBlockElimLegacyPassPass(Registry);
  initializeVirtRegRewriterPass(Registry);
}

// Of the pass that merges blocks. Ours in its place (CodeGen/Late/TailMerging)
// obeys them.
static cl::opt<cl::boolOrDefault>
    MergeTails("enable-tail-merge", cl::init(cl::BOU_UNSET), cl::Hidden);
static cl::opt<unsigned>
    MostBlocks("tail-merge-threshold", cl::init(150), cl::Hidden,
               cl::desc("Max number of predecessors to consider tail merging"));
static cl::opt<unsigned> LeastLength(
    "tail-merge-size", cl::init(3), cl::Hidden,
    cl::desc("Min number of instructions to consider tail merging"));

// Of the pass that moves values to one side of a branch. Ours is
// CodeGen/Optimize/Flow/SunkInstructions.
static cl::opt<bool>
    SplitWays("machine-sink-split", cl::init(true), cl::Hidden,
              cl::desc("Split critical edges during machine sinking"));

// The class that the code generator's pipeline is made of refers to these, too.

static char Nobody;

char &llvm::BranchFolderPassID = Nobody;
char &llvm::DeadMachineInstructionElimID = Nobody;
char &llvm::EarlyIfConverterID = Nobody;
char &llvm::FixupStatepointCallerSavedID = Nobody;
char &llvm::ImplicitNullChecksID = Nobody;
char &llvm::MachineBlockPlacementID = Nobody;
char &llvm::MachineBlockPlacementStatsID = Nobody;
char &llvm::MachineCopyPropagationID = Nobody;
char &llvm::MachineSinkingID = Nobody;
char &llvm::PeepholeOptimizerID = Nobody;
char &llvm::PostRAMachineSinkingID = Nobody;
char &llvm::PostRASchedulerID = Nobody;
char &llvm::ShrinkWrapID = Nobody;
char &llvm::StackColoringID = Nobody;
char &llvm::StackMapLivenessID = Nobody;

#define NOBODY_CREATES(PASS, ...)                                              \
  PASS(__VA_ARGS__) { KCLC_UNREACHABLE("not in any pipeline"); }

NOBODY_CREATES(FunctionPass *llvm::createCodeGenPreparePass)
NOBODY_CREATES(FunctionPass *llvm::createConstantHoistingPass)
NOBODY_CREATES(FunctionPass *llvm::createExpandMemCmpPass)
NOBODY_CREATES(FunctionPass *llvm::createExpandVectorPredicationPass)
NOBODY_CREATES(FunctionPass *llvm::createFastRegisterAllocator)
NOBODY_CREATES(FunctionPass *llvm::createGreedyRegisterAllocator)
NOBODY_CREATES(FunctionPass *llvm::createMIRProfileLoaderPass, std::string,
               std::string, sampleprof::FSDiscriminatorPass)
NOBODY_CREATES(MachineFunctionPass *llvm::createMachineFunctionSplitterPass)
NOBODY_CREATES(ModulePass *llvm::createMachineOutlinerPass, bool)
NOBODY_CREATES(FunctionPass *llvm::createPartiallyInlineLibCallsPass)
NOBODY_CREATES(FunctionPass *llvm::createRegAllocScoringPass)
NOBODY_CREATES(FunctionPass *llvm::createSafeStackPass)
NOBODY_CREATES(ModulePass *llvm::createStripDebugMachineModulePass, bool)
