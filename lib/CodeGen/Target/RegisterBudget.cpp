/*
 * Chooses the register file mode of a module on the first call and stores it in the target
 * machine, so later calls only read it back. ForceSinglePool skips the other checks, while
 * EnableSinglePool requires independent kernels only if the module consists of OpenCL kernels.
 */
#include "CodeGen/Target/RegisterBudget.h"
#include "IR/KernelQueries.h"

using namespace llvm;
using namespace llvm::KGPU;

static bool hasOnlyIndependentKernels(const KGPUTargetMachine &TM,
                                      const Module &M) {
  return all_of(M, [&](const Function &F) {
    if (F.isDeclaration())
      return true;
    if (!isOpenclKernelFunction(F) &&
        F.getName() != "__kstr_preallocRegisterFunc")
      return false;
    std::set<Function *> Callers;
    TM.getAllCallingKernels(F, Callers);
    // A kernel that other kernels call, or that takes part in device enqueue, rules out the single
    // pool as well.
    return Callers.empty() &&
           !TM.get_function_attribute(&F, FuncUsesDeviceEnqueue) &&
           !TM.get_function_attribute(&F, FuncIsEnqueuedBlockInvoker);
  });
}

bool KGPU::tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M) {
  if (TM.getRegFileMode() == RegFile_Undecided) {
    const CompileOptions &Opts = TM.CompileOpts;
    bool IsCL =
        KGPUModuleInfo::isModuleCLKernel(Opts.Language, Opts.ShaderType);
    bool SinglePool =
        Opts.ForceSinglePool ||
        (Opts.EnableSinglePool && (!IsCL || hasOnlyIndependentKernels(TM, M)));
    TM.setRegFileMode(SinglePool ? RegFile_SinglePool : RegFile_Split);
  }
  return TM.getRegFileMode() == RegFile_SinglePool;
}
