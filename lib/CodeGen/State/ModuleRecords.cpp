//===- ModuleRecords.cpp - Stack, local memory, promoted constants --------===//

#include "CodeGen/State/ModuleRecords.h"
#include "Chip/KernelLimits.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/GlobalRegisters.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

int ModuleRecords::get_stack_size(const Function &F) const {
  auto It = StackSizes.find(&F);
  return It == StackSizes.end() ? -1 : It->second;
}

void ModuleRecords::clear_stack_size() {
  StackSizes.clear();
  CurrentStackSize = -1;
}

unsigned ModuleRecords::getLocalAddr(const GlobalVariable &G) const {
  auto It = LocalAddrs.find(&G);
  return It == LocalAddrs.end() ? ~0u : It->second;
}

uint64_t ModuleRecords::getLocalMemoryEnd() {
  return GrantedLocalMemory +
         std::max(0, getTargetFeatures().getValue(KV_LOCAL_MEMORY_BASE));
}

void ModuleRecords::setLocalAddr(const GlobalVariable &G, unsigned Address) {
  uint64_t EndAddr = Address + GlobalRegisters::getGlobalValueSize(G);
  KCLC_ASSERT(EndAddr <= getLocalMemoryEnd() &&
              "GV allocation does not fit in LM");
  LocalAddrs[&G] = Address;
}
