//===- KernelElimination.cpp - Compile a single kernel, for debugging -----===//
//
// The option kernel-only names a kernel. This pass removes the kernel attribute
// of all other kernels, and their entries in the list of kernels, except for
// those that run blocks which the named kernel may enqueue.
//
//===----------------------------------------------------------------------===//

#include "IR/AttributeWord.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/KernelList.h"
#include "IR/ModuleFunctions.h"
#include "IR/Rewrite/CalledKernels.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DiagnosticInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<std::string>
    KernelOnly("kernel-only", cl::desc("Enable single-kernel compilation for "
                                       "debugging purposes."));

namespace {
class KernelElimination : public ModulePass {
public:
  static char ID;
  KernelElimination() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

/// Whether \p F runs a block that \p Selected may enqueue: itself, or in a
/// function or block that it calls. Other modules may call any external
/// function, and \p Selected is null if it is in one of them: then it may call
/// the kernels of this module, too.
static bool isBlockInvokerOf(const Function &F, const Function *Selected) {
  if (!KGPU::getAttributeWord(F).has(KGPU::AttrBlockInvoker))
    return false;
  SetVector<Function *> Users;
  KGPU::addUsingFunctions(F, Users);
  for (unsigned N = 0; N != Users.size(); ++N)
    KGPU::addUsingFunctions(*Users[N], Users);
  return any_of(Users, [&](const Function *User) {
    return User == Selected ||
           !(User->hasLocalLinkage() ||
             (Selected && KGPU::isOpenclKernelFunction(*User)));
  });
}

/// Other kernels may call \p Kernel. Its descriptions would apply to them once
/// it is inlined, such as the required work-group size.
static void convertToFunction(Function &Kernel) {
  KGPU::setAttributeWord(
      Kernel, KGPU::getAttributeWord(Kernel).remove(KGPU::AttrKernel));
  for (Instruction &I : make_early_inc_range(instructions(Kernel)))
    if (KGPU::isKernelDescription(I))
      I.eraseFromParent();
}

bool KernelElimination::runOnModule(Module &M) {
  if (KernelOnly.empty())
    return false;
  const Function *Selected = M.getFunction(KernelOnly);
  SmallPtrSet<const Function *, 8> Kept;
  SmallVector<Function *, 8> Others;
  for (Function &F : M) {
    if (!KGPU::isOpenclKernelFunction(F))
      continue;
    if (&F == Selected || isBlockInvokerOf(F, Selected))
      Kept.insert(&F);
    else
      Others.push_back(&F);
  }
  if (Kept.empty())
    M.getContext().diagnose(DiagnosticInfoInlineAsm(
        "-kernel-only leaves nothing: no kernel is called '" + KernelOnly + "'",
        DS_Warning));
  for (Function *F : Others)
    convertToFunction(*F);

  NamedMDNode *Kernels = KGPU::getKernelList(M);
  if (!Kernels)
    return !Others.empty();
  SmallVector<MDNode *, 8> Nodes;
  for (MDNode *Node : Kernels->operands())
    if (Kept.count(KGPU::getListedFunction(*Node)))
      Nodes.push_back(Node);
  Kernels->clearOperands();
  for (MDNode *Node : Nodes)
    Kernels->addOperand(Node);
  if (Nodes.empty())
    Kernels->eraseFromParent();
  return !Others.empty();
}

char KernelElimination::ID;
INITIALIZE_PASS(KernelElimination, "kgpu-kernel-elimination",
                "Compile a single kernel", false, false)

ModulePass *llvm::createKernelEliminationPass() {
  return new KernelElimination;
}
