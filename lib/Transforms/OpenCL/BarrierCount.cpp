//===- BarrierCount.cpp - Diagnose duplicated barriers --------------------===//
//
// All work-items of a group have to execute the same call of a barrier, so that
// a pass must not duplicate it into divergent paths. One pass records the
// number of calls of llvm.opencl.barrier before the module passes, and another
// one compares it afterwards. Any other number is an error, also a lower one.
//
// Only modules of other front ends contain that barrier. Ours emits others,
// which may be duplicated by unrolling: all work-items still execute the same
// copy.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> Disabled(
    "disable-dup-barrier-detection",
    cl::desc("Detects if optimization passes have duplicated the barrier"));

static constexpr StringLiteral Barrier = KGPU::CountedBarrier;
static constexpr StringLiteral CountName = "call.site.countllvm.opencl.barrier";

static unsigned countCalls(const Module &M) {
  const Function *F = M.getFunction(Barrier);
  return F ? count_if(F->users(),
                      [&](const User *U) {
                        const auto *Call = dyn_cast<CallInst>(U);
                        return Call && Call->getCalledFunction() == F;
                      })
           : 0;
}

namespace {

class BarrierCount : public ModulePass {
public:
  static char ID;
  BarrierCount() : ModulePass(ID) {}
  bool runOnModule(Module &M) override {
    if (Disabled)
      return false;
    LLVMContext &C = M.getContext();
    M.getOrInsertNamedMetadata(CountName)->addOperand(
        MDNode::get(C, ConstantAsMetadata::get(ConstantInt::get(
                           Type::getInt32Ty(C), countCalls(M)))));
    return true;
  }
};

class BarrierCheck : public ModulePass {
public:
  static char ID;
  BarrierCheck() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};

} // namespace

bool BarrierCheck::runOnModule(Module &M) {
  NamedMDNode *Node = M.getNamedMetadata(CountName);
  if (Disabled || !Node)
    return false;
  const unsigned Before = mdconst::extract<ConstantInt>(
                              Node->getOperand(0)->getOperand(0))
                              ->getZExtValue(),
                 After = countCalls(M);
  Node->eraseFromParent();
  if (Before != After)
    M.getContext().emitError(Barrier + " duped after optimization! (Before " +
                             "Opt " + Twine(Before) + " Aftar Opt " +
                             Twine(After) + ")");
  return true;
}

char BarrierCount::ID;
INITIALIZE_PASS(BarrierCount, "kgpu-count-barriers", "Count barriers", false,
                false)
char BarrierCheck::ID;
INITIALIZE_PASS(BarrierCheck, "kgpu-check-barriers",
                "Diagnose duplicated barriers", false, false)

ModulePass *llvm::createBarrierCountPass() { return new BarrierCount; }
ModulePass *llvm::createBarrierCheckPass() { return new BarrierCheck; }
