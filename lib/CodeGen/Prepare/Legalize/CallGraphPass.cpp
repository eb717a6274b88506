//===- CallGraphPass.cpp - Record which kernels call which functions ------===//
//
// Machine passes run on one function at a time, but kernels have to provide
// what their callees need. This pass traverses the call graph bottom-up before
// instruction selection, and records in the module's state, among other things,
//
// - the kernels that call each function, directly or not, and the depth of the
//   calls below each kernel,
// - which properties a kernel has because of intrinsics that it or its callees
//   use, such as barriers.
//
// It also sorts the functions of the module, so that each follows its callees.
// Recursion in OpenCL programs has been diagnosed before.
//
//===----------------------------------------------------------------------===//

#include "Chip/Occupancy.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/State/GroupLimits.h"
#include "CodeGen/State/ModuleState.h"
#include "IR/AttributeWord.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InlineAsm.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/Regex.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// Kinds of intrinsics that are recorded for a kernel if it or its callees use
/// them.
enum IntrinsicUse : uint8_t {
  UsesDeviceQueue = 1,
  UsesExtraLocalMemory = 2,
  UsesLocalLinearId = 4,
  UsesFiberId = 8,
  UsesConstantLoads = 16,
  UsesBarrier = 32
};

struct PropagatableFuncAttr {
  unsigned MaxCallDepth = 0;
  uint8_t Uses = 0;
};

class KGPUCallGraphSCCPass : public ModulePass {
public:
  static char ID;
  explicit KGPUCallGraphSCCPass(KGPUModuleState *State = nullptr)
      : ModulePass(ID), State(State) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<CallGraphWrapperPass>();
    AU.setPreservesAll();
  }
  bool runOnModule(Module &M) override;

private:
  void scanAndPropagateFuncAttr(const CallGraphNode &Node, bool IsKernel);
  void recordKernel(Function &Kernel, const PropagatableFuncAttr &Attr);
  void recordRequiredGroupSize(const Function &Kernel);
  void recordCallingKernel(const CallGraphNode &Callee, const Function &Kernel);

  KGPUModuleState *State;
  KGPUModuleState Scratch;
  DenseMap<const Function *, PropagatableFuncAttr> Attrs;
};

} // namespace

char KGPUCallGraphSCCPass::ID;
INITIALIZE_PASS_BEGIN(KGPUCallGraphSCCPass, "KGPUCallGraphSCC",
                      "KGPU Collect CallGraph information for Kernel Function",
                      false, false)
INITIALIZE_PASS_DEPENDENCY(CallGraphWrapperPass)
INITIALIZE_PASS_END(KGPUCallGraphSCCPass, "KGPUCallGraphSCC",
                    "KGPU Collect CallGraph information for Kernel Function",
                    false, false)

ModulePass *llvm::createKGPUCallGraphSCCPass(KGPUModuleState *State) {
  return new KGPUCallGraphSCCPass(State);
}

bool KGPUCallGraphSCCPass::runOnModule(Module &M) {
  if (!State)
    State = &Scratch;
  CallGraph &Graph = getAnalysis<CallGraphWrapperPass>().getCallGraph();
  bool HasCalls = false, HasEntry = false;
  std::vector<Function *> Order;
  // All functions that can be called from outside are callees of this node.
  for (auto SCC = scc_begin(Graph.getExternalCallingNode()); !SCC.isAtEnd();
       ++SCC) {
    const CallGraphNode &Node = *SCC->front();
    Function *F = Node.getFunction();
    if (!F || F->isDeclaration())
      continue;
    Order.push_back(F);
    const bool IsKernel = isOpenclKernelFunction(*F);
    scanAndPropagateFuncAttr(Node, IsKernel);
    HasEntry |= isEntryFunction(*F);
    if (IsKernel)
      HasCalls |= State->Functions.getFunctionMaxCallDepth(*F) != 0;
  }
  // Callees are compiled first, since their callers use what is recorded then.
  for (Function *F : Order) {
    F->removeFromParent();
    M.getFunctionList().push_back(F);
  }
  State->HasCalls = HasCalls;
  // Without a kernel in the module, the stack pointer of the callers is
  // unknown.
  if (HasCalls || !HasEntry)
    State->Functions.shareStackPointer();
  Attrs.clear();
  return !Order.empty();
}

static uint8_t getUse(unsigned Intrinsic) {
  switch (Intrinsic) {
  case Intrinsic::kgpu_get_kek_device_queue_reg:
    return UsesDeviceQueue;
  case Intrinsic::kgpu_sp_ex_lock_ptr:
  case Intrinsic::kgpu_sp_atomic_lock_ptr:
  case Intrinsic::kgpu_internal_alloc_lm:
    return UsesExtraLocalMemory;
  case Intrinsic::opencl_get_local_linear_id:
    return UsesLocalLinearId;
  case Intrinsic::kgpu_get_fiber_id:
    return UsesFiberId;
  case Intrinsic::kgpu_fldgk:
  case Intrinsic::kgpu_ldck:
  case Intrinsic::kgpu_ldgk:
  case Intrinsic::kgpu_ldibk:
  case Intrinsic::kgpu_noptr_ldck:
    return UsesConstantLoads;
  case Intrinsic::kstr_barrier:
  case Intrinsic::kgpu_work_group_barrier:
    return UsesBarrier;
  default:
    return 0;
  }
}

/// Inline assembly can contain barriers. It isn't parsed yet, so a comment with
/// the name of the instruction counts as one, which is safe.
static uint8_t getUse(const CallInst &Call) {
  const auto *Assembly = dyn_cast<InlineAsm>(Call.getCalledOperand());
  if (!Assembly)
    return getUse(getIntrinsicID(Call));
  static const char Barrier[] = "(^|[^[:alnum:]_.])bar(soft)?([^[:alnum:]_]|$)";
  const StringRef Text = Assembly->getAsmString();
  // Compiling the expression takes longer than most functions.
  return Text.contains_insensitive("bar") &&
                 Regex(Barrier, Regex::IgnoreCase).match(Text)
             ? UsesBarrier
             : 0;
}

void KGPUCallGraphSCCPass::scanAndPropagateFuncAttr(const CallGraphNode &Node,
                                                    bool IsKernel) {
  Function &F = *Node.getFunction();
  if (IsKernel) {
    State->Functions.addCallGraphInfo(F, nullptr);
    if (getAttributeWord(F).has(AttrBlockInvoker))
      State->Functions.note(F, FuncIsEnqueuedBlockInvoker);
    if (getAttributeWord(F).has(AttrLimits1KGroup))
      State->Functions.note(F, FuncWgSizeLimit1K);
  }
  PropagatableFuncAttr Attr;
  for (const Instruction &I : instructions(F))
    if (const auto *Call = dyn_cast<CallInst>(&I))
      Attr.Uses |= getUse(*Call);
  if (IsKernel)
    recordRequiredGroupSize(F);
  for (const auto &Edge : Node) {
    const Function *Callee = Edge.second->getFunction();
    if (!Callee || Callee->isDeclaration())
      continue;
    KCLC_ASSERT(!isOpenclKernelFunction(*Callee) &&
                "Kernel function cannot be called by other functions");
    const auto Found = Attrs.find(Callee);
    KCLC_ASSERT(Found != Attrs.end() && "Bad traversal order");
    if (IsKernel)
      recordCallingKernel(*Edge.second, F);
    Attr.MaxCallDepth =
        std::max(Attr.MaxCallDepth, Found->second.MaxCallDepth + 1);
    Attr.Uses |= Found->second.Uses;
  }
  Attrs[&F] = Attr;
  if (IsKernel)
    recordKernel(F, Attr);
}

void KGPUCallGraphSCCPass::recordRequiredGroupSize(const Function &Kernel) {
  const Optional<unsigned> Size = getRequiredGroupSize(Kernel);
  if (!Size)
    return;
  const bool AllowReuse = !State->CompileOpts.Program.isKernel();
  State->Functions.set_function_attribute(&Kernel, FuncWorkGroupSize,
                                          int(*Size));
  // Such kernels run in double waves on chips that support both sizes.
  const bool IsDouble =
      getAttributeWord(Kernel).getAcc16Mode() == AttributeWord::Acc16On &&
      !getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE);
  State->Functions.set_function_attribute(
      &Kernel, FuncRegPerItem,
      int(IsDouble ? getGPRLimitInWaves(*Size, Wavesize_Double)
                   : getThreadGPRLimit(*Size, AllowReuse)));
}

/// Records that \p Kernel calls \p Callee and all its callees.
void KGPUCallGraphSCCPass::recordCallingKernel(const CallGraphNode &Callee,
                                               const Function &Kernel) {
  SmallVector<const CallGraphNode *, 8> Stack{&Callee};
  while (!Stack.empty()) {
    const CallGraphNode &Node = *Stack.pop_back_val();
    const Function *F = Node.getFunction();
    if (!F || F->isDeclaration() ||
        State->Functions.doesCallerExist(*F, &Kernel))
      continue;
    State->Functions.addCallGraphInfo(*F, &Kernel);
    for (const auto &Edge : Node)
      Stack.push_back(Edge.second);
  }
}

void KGPUCallGraphSCCPass::recordKernel(Function &Kernel,
                                        const PropagatableFuncAttr &Attr) {
  State->Functions.setLeafFunction(Kernel, Attr.MaxCallDepth == 0);
  State->Functions.setFunctionMaxCallDepth(Kernel, Attr.MaxCallDepth);
  if (Attr.Uses & UsesDeviceQueue)
    State->Functions.note(Kernel, FuncUsesDeviceEnqueue);
  if (Attr.Uses & UsesExtraLocalMemory)
    State->Functions.note(Kernel, FuncUsesExtraLM);
  if (Attr.Uses & (UsesLocalLinearId | UsesFiberId))
    State->UsesLocalLinearId = true;
  // Limits the registers of the callees, too, which are compiled first.
  if (Attr.Uses & UsesBarrier)
    State->Functions.note(Kernel, FuncHasBarrier);
  if (Attr.Uses & UsesConstantLoads)
    State->Functions.note(Kernel, FuncCallsLdck);
}
