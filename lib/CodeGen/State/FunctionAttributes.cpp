//===- FunctionAttributes.cpp - Attributes of kernels and callees ---------===//

#include "CodeGen/State/FunctionAttributes.h"
#include "IR/KernelQueries.h"
#include "Support/Recovery.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
/// How a new value of an attribute changes the old one. Flag stores 0 or 1, and
/// Forbidden is an error.
enum class Update : uint8_t { Flag, Max, Store, Forbidden };
struct AttributeRule {
  Update How;
  int8_t Default = 0;
};
constexpr AttributeRule Rules[NumFuncAttrs] = {
    /* FuncHasBarrier */ {Update::Flag},
    /* FuncUsesLockPtr */ {Update::Flag},
    /* FuncRegFootprint */ {Update::Max, -1},
    /* FuncAcc16Bit */ {Update::Store},
    /* FuncRegPerItem */ {Update::Max},
    /* FuncWorkGroupSize */ {Update::Max, 1},
    /* FuncHasYield */ {Update::Flag},
    /* FuncWritesImages */ {Update::Flag},
    /* FuncUsesLocalId */ {Update::Flag},
    /* FuncUsesPipes */ {Update::Flag},
    /* FuncUsesDeviceEnqueue */ {Update::Flag},
    /* FuncIsEnqueuedBlockInvoker */ {Update::Flag},
    /* FuncMixCountAlu */ {Update::Store},
    /* FuncMixCountFlow */ {Update::Store},
    /* FuncMixCountLoadStore */ {Update::Store},
    /* FuncUsesWaveOps */ {Update::Flag},
    /* FuncStackPtrReg */ {Update::Max},
    /* FuncReserved17 */ {Update::Forbidden},
    /* FuncPrivMemLayout */ {Update::Store},
    /* FuncUsesExtraLM */ {Update::Flag},
    /* FuncWgSizeLimit1K */ {Update::Flag},
    /* FuncSelectsLdck */ {Update::Flag},
    /* FuncCallsLdck */ {Update::Flag},
    /* FuncUsesLocalAtomics */ {Update::Flag},
    /* FuncMaxConcurrentSubgroups */ {Update::Store},
    /* FuncUseWmm */ {Update::Flag},
    /* FuncPerWaveConst */ {Update::Store},
    /* FuncWgRasterization */ {Update::Store},
    /* FuncUsesAtomics */ {Update::Flag},
    /* FuncSpmlMode */ {Update::Flag},
    /* FuncCalleeKeepsPerWave */ {Update::Flag}};

// R0.W, the stack pointer of all functions if a kernel calls any.
constexpr int SharedStackPointer = 261;
constexpr int MaxWorkGroupSize = 1024;
} // namespace

CallGraphInfo::CallGraphInfo() {
  for (unsigned Kind = 0; Kind < NumFuncAttrs; ++Kind)
    Attributes[Kind] = Rules[Kind].Default;
}

void CallGraphInfo::addCallingKernel(const Function *Kernel) {
  if (Kernel)
    CallingKernels.insert(Kernel->getName().str());
}

bool CallGraphInfo::isCallingKernel(const Function *Kernel) const {
  return Kernel && isCallingKernel(Kernel->getName());
}

const CallGraphInfo *FunctionAttributes::find(StringRef Name) const {
  auto It = CallGraph.find(Name);
  return It == CallGraph.end() ? nullptr : &It->second;
}

CallGraphInfo *FunctionAttributes::find(StringRef Name) {
  return const_cast<CallGraphInfo *>(std::as_const(*this).find(Name));
}

void FunctionAttributes::addCallGraphInfo(const Function &F,
                                          const Function *Kernel) {
  if (Kernel && !doesCallerExist(F.getName(), Kernel->getName()))
    Reached[Kernel].push_back(&F);
  CallGraph[F.getName().str()].addCallingKernel(Kernel);
}

ArrayRef<const Function *>
FunctionAttributes::getReachedFunctions(const Function &Kernel) const {
  auto It = Reached.find(&Kernel);
  if (It == Reached.end())
    return {};
  return It->second;
}

bool FunctionAttributes::doesCallerExist(const Function &F,
                                         const Function *Kernel) const {
  return Kernel && isOpenclKernelFunction(*Kernel) &&
         doesCallerExist(F.getName(), Kernel->getName());
}

bool FunctionAttributes::doesCallerExist(StringRef F, StringRef Kernel) const {
  const CallGraphInfo *Info = find(F);
  return Info && Info->isCallingKernel(Kernel);
}

void FunctionAttributes::getAllCallingKernels(
    const Function &F, std::set<Function *> &Kernels) const {
  if (const CallGraphInfo *Info = find(F.getName()))
    for (const std::string &Name : Info->CallingKernels)
      if (Function *Kernel = F.getParent()->getFunction(Name))
        Kernels.insert(Kernel);
}

bool FunctionAttributes::isLeafFunction(const Function &F) const {
  const CallGraphInfo *Info = find(F.getName());
  return !Info || Info->IsLeaf;
}

void FunctionAttributes::setLeafFunction(const Function &F, bool IsLeaf) {
  CallGraphInfo *Info = find(F.getName());
  KCLC_ASSERT(Info && "Function is not in the call graph");
  Info->IsLeaf = IsLeaf;
}

unsigned FunctionAttributes::getFunctionMaxCallDepth(const Function &F) const {
  const CallGraphInfo *Info = find(F.getName());
  return Info ? Info->MaxCallDepth : 0;
}

void FunctionAttributes::setFunctionMaxCallDepth(const Function &F,
                                                 unsigned Depth) {
  CallGraphInfo *Info = find(F.getName());
  KCLC_ASSERT(Info && "Function is not in the call graph");
  Info->MaxCallDepth = Depth;
}

int FunctionAttributes::get_function_attribute(const Function *Fn,
                                               KGPUFuncAttr Kind) const {
  KCLC_ASSERT(Fn);
  if (Kind >= NumFuncAttrs)
    KCLC_UNREACHABLE("false && \"Unknown function attribute\"");
  if (Kind != FuncStackPtrReg && Kind != FuncPrivMemLayout &&
      !isEntryFunction(*Fn))
    return 0;
  if (const CallGraphInfo *Info = find(Fn->getName()))
    return Info->Attributes[Kind];
  return Kind == FuncWorkGroupSize ? MaxWorkGroupSize : 0;
}

void FunctionAttributes::shareStackPointer() {
  ModuleStackPtrReg = SharedStackPointer;
}

void FunctionAttributes::set_function_attribute(const Function *Fn,
                                                KGPUFuncAttr Kind, int Value) {
  KCLC_ASSERT(Fn);
  CallGraphInfo *FInfo = find(Fn->getName());
  if (!FInfo) {
    if (Kind == FuncStackPtrReg && Value == SharedStackPointer)
      shareStackPointer();
    return;
  }
  if (isEntryFunction(*Fn))
    return set_call_graph_info_attr(*FInfo, Kind, Value);

  // Functions of shaders have different stack pointers.
  if (Kind == FuncStackPtrReg)
    set_call_graph_info_attr(*FInfo, Kind, Value);
  if (Kind == FuncPrivMemLayout) {
    FInfo->Attributes[Kind] = Value;
    if (Value == PrivMem_PerWave)
      return;
  }
  KCLC_ASSERT(Kind != FuncHasYield && "Only kernel has yield");
  for (const std::string &Name : FInfo->CallingKernels) {
    const Function *Kernel = Fn->getParent()->getFunction(Name);
    CallGraphInfo *Info = find(Name);
    if (Info && Kernel && isEntryFunction(*Kernel))
      set_call_graph_info_attr(*Info, Kind, Value);
  }
}

void FunctionAttributes::set_call_graph_info_attr(CallGraphInfo &Info,
                                                  KGPUFuncAttr Kind,
                                                  int Value) {
  if (Kind >= NumFuncAttrs)
    KCLC_UNREACHABLE("false && \"Wrong query type\"");
  int32_t &Stored = Info.Attributes[Kind];
  switch (Rules[Kind].How) {
  case Update::Flag:
    Stored = Value != 0;
    return;
  case Update::Max:
    Stored = std::max(Stored, Value);
    return;
  case Update::Store:
    Stored = Value;
    return;
  case Update::Forbidden:
    KCLC_UNREACHABLE("false && \"Wrong query type\"");
  }
}
