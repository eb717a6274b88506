#include "IR/KernelQueries.h"
#include "llvm/IR/Module.h"

using namespace llvm;

bool KGPU::isOpenclKernelFunction(const Function &F) {
  constexpr uint64_t Kernel = 1ull << 33, StateFunction = 1ull << 63;
  uint64_t Word = 0;
  F.getFnAttribute("kgpu.attr").getValueAsString().getAsInteger(16, Word);
  if (Word & (Kernel | StateFunction))
    return true;
  const NamedMDNode *Kernels =
      F.getParent()->getNamedMetadata("opencl.kernels");
  return Kernels && any_of(Kernels->operands(), [&](const MDNode *Node) {
           return Node->getNumOperands() &&
                  mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) ==
                      &F;
         });
}
