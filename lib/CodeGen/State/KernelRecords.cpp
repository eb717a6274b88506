//===- KernelRecords.cpp - Kernel attributes and parameters ---------------===//

#include "CodeGen/State/KernelRecords.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

const KernelRecords::Overview &KernelRecords::getOverview(const Module &M) {
  if (CachedOverview)
    return *CachedOverview;
  CachedOverview.emplace();
  unsigned Serial = 0;
  for (const Function &F : M)
    if (isOpenclKernelFunction(F)) {
      CachedOverview->FirstArgSerials[&F] = Serial;
      Serial += F.arg_size();
    } else if (getIntrinsicID(F) == Intrinsic::kgpu_get_printf_buffer_reg) {
      CachedOverview->UsesPrintf = true;
    }
  return *CachedOverview;
}

void KernelRecords::initFuncParmMap(const MachineFunction &MF, int Count) {
  ParmRanges.try_emplace(&MF, Range{unsigned(Parms.size()), Count});
}

void KernelRecords::addParm(ParmVal Parm, int NumComponents,
                            ArgPassTypes PassType) {
  Parm.NumComponents = NumComponents;
  Parm.PassType = PassType;
  Parms.push_back(std::move(Parm));
}

bool KernelRecords::getParm(const MachineFunction &MF, int Index,
                            ParmVal &Out) const {
  auto It = ParmRanges.find(&MF);
  if (It == ParmRanges.end() || It->second.First + Index >= Parms.size())
    return false;
  Out = Parms[It->second.First + Index];
  return true;
}
