//===- OnlyPasses.cpp - Link without unused machine passes ----------------===//
//
// LLVM initialises all of its machine passes in one function, and with them
// options and tables that each process would set up when it loads the library.
// This function replaces it and initialises only the passes that the code
// generator runs.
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

// Options of LLVM's pass for tail merging, which ours also has
// (CodeGen/Late/TailMerging).
static cl::opt<cl::boolOrDefault>
    MergeTails("enable-tail-merge", cl::init(cl::BOU_UNSET), cl::Hidden);
static cl::opt<unsigned>
    MaxBlocks("tail-merge-threshold", cl::init(150), cl::Hidden,
              cl::desc("Max number of predecessors to consider tail merging"));
static cl::opt<unsigned>
    MinLength("tail-merge-size", cl::init(3), cl::Hidden,
              cl::desc("Min number of instructions to consider tail merging"));

// An option of LLVM's pass for sinking, which ours also has
// (CodeGen/Optimize/Flow/SunkInstructions).
static cl::opt<bool>
    SplitEdges("machine-sink-split", cl::init(true), cl::Hidden,
               cl::desc("Split critical edges during machine sinking"));

// TargetPassConfig refers to the passes below, too.

static char UnusedPassID;

char &llvm::BranchFolderPassID = UnusedPassID;
char &llvm::DeadMachineInstructionElimID = UnusedPassID;
char &llvm::EarlyIfConverterID = UnusedPassID;
char &llvm::FixupStatepointCallerSavedID = UnusedPassID;
char &llvm::ImplicitNullChecksID = UnusedPassID;
char &llvm::MachineBlockPlacementID = UnusedPassID;
char &llvm::MachineBlockPlacementStatsID = UnusedPassID;
char &llvm::MachineCopyPropagationID = UnusedPassID;
char &llvm::MachineSinkingID = UnusedPassID;
char &llvm::PeepholeOptimizerID = UnusedPassID;
char &llvm::PostRAMachineSinkingID = UnusedPassID;
char &llvm::PostRASchedulerID = UnusedPassID;
char &llvm::ShrinkWrapID = UnusedPassID;
char &llvm::StackColoringID = UnusedPassID;
char &llvm::StackMapLivenessID = UnusedPassID;

#define UNUSED_PASS(PASS, ...)                                                 \
  PASS(__VA_ARGS__) { KCLC_UNREACHABLE("not in any pipeline"); }

UNUSED_PASS(FunctionPass *llvm::createCodeGenPreparePass)
UNUSED_PASS(FunctionPass *llvm::createConstantHoistingPass)
UNUSED_PASS(FunctionPass *llvm::createExpandMemCmpPass)
UNUSED_PASS(FunctionPass *llvm::createExpandVectorPredicationPass)
UNUSED_PASS(FunctionPass *llvm::createFastRegisterAllocator)
UNUSED_PASS(FunctionPass *llvm::createGreedyRegisterAllocator)
UNUSED_PASS(FunctionPass *llvm::createMIRProfileLoaderPass, std::string,
            std::string, sampleprof::FSDiscriminatorPass)
UNUSED_PASS(MachineFunctionPass *llvm::createMachineFunctionSplitterPass)
UNUSED_PASS(ModulePass *llvm::createMachineOutlinerPass, bool)
UNUSED_PASS(FunctionPass *llvm::createPartiallyInlineLibCallsPass)
UNUSED_PASS(FunctionPass *llvm::createRegAllocScoringPass)
UNUSED_PASS(FunctionPass *llvm::createSafeStackPass)
UNUSED_PASS(ModulePass *llvm::createStripDebugMachineModulePass, bool)
