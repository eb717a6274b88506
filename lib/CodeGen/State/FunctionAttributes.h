//===- FunctionAttributes.h - Facts about kernels and callees ---*- C++ -*-===//
//
// Much of what the program object says about a kernel is found out while the
// functions that it calls are compiled. Passes state such a fact about the
// function at hand, and it reaches every kernel that calls that function.
//
//   TM.Functions.note(F, KGPU::FuncHasBarrier);
//
// Before selection, the call-graph pass registers every function with the
// kernels that reach it. Nothing can be stated about a function without a
// record.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_FUNCTIONATTRIBUTES_H
#define KCLC_CODEGEN_STATE_FUNCTIONATTRIBUTES_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"
#include <map>
#include <set>
#include <string>

namespace llvm {
class Function;

namespace KGPU {

/// How many issue slots the encoder has filled.
struct KGPUInstrCounts {
  uint32_t HalfALUSlots = 0;
  uint32_t FullALUSlots = 0;
};

enum KGPUFuncAttr : unsigned {
  FuncHasBarrier = 0,
  FuncUsesLockPtr = 1,
  FuncRegFootprint = 2, ///< General registers in use, at most 64; -1: unknown.
  FuncAcc16Bit = 3,
  FuncRegPerItem = 4,    ///< Registers that the work-group size leaves.
  FuncWorkGroupSize = 5, ///< Work-items of the required work-group size.
  FuncHasYield = 6,      ///< Only kernels may carry it.
  FuncWritesImages = 7,
  FuncUsesLocalId = 8,
  FuncUsesPipes = 9,
  FuncUsesDeviceEnqueue = 10,
  FuncIsEnqueuedBlockInvoker = 11,
  FuncMixCountAlu = 12, ///< This and the next two are weighted by loop depth.
  FuncMixCountFlow = 13,
  FuncMixCountLoadStore = 14,
  FuncUsesWaveOps = 15,
  FuncStackPtrReg =
      16, ///< Physical register that stands for the stack pointer.
  FuncReserved17 = 17,
  FuncPrivMemLayout = 18, ///< A PrivateMemoryLayout.
  FuncUsesExtraLM = 19,
  FuncWgSizeLimit1K = 20,
  FuncSelectsLdck = 21,
  FuncCallsLdck = 22,
  FuncUsesLocalAtomics = 23,
  FuncMaxConcurrentSubgroups = 24,
  FuncUseWmm = 25,
  FuncPerWaveConst = 26,
  FuncWgRasterization = 27,
  FuncUsesAtomics = 28,
  FuncSpmlMode = 29,
  FuncCalleeKeepsPerWave = 30,
  NumFuncAttrs
};

enum PrivateMemoryLayout : int {
  PrivMem_Undecided = 0,
  PrivMem_PerFiber = 1,
  PrivMem_PerWave = 2
};

struct CallGraphInfo {
  unsigned MaxCallDepth = 0;
  bool IsLeaf = true;
  /// Kernels that reach the function through calls; empty for kernels.
  std::set<std::string, std::less<>> CallingKernels;
  int32_t Attributes[NumFuncAttrs];

  CallGraphInfo();
  /// A null \p Kernel adds nothing.
  void addCallingKernel(const Function *Kernel);
  bool isCallingKernel(const Function *Kernel) const;
  bool isCallingKernel(StringRef Kernel) const {
    return CallingKernels.count(Kernel);
  }
};

class FunctionAttributes {
public:
  /// Registers \p F, and \p Kernel, if any, as a kernel that reaches it.
  void addCallGraphInfo(const Function &F, const Function *Kernel);

  /// What \p Kernel reaches through calls.
  ArrayRef<const Function *> getReachedFunctions(const Function &Kernel) const;
  bool doesCallerExist(const Function &F, const Function *Kernel) const;
  bool doesCallerExist(StringRef F, StringRef Kernel) const;
  void getAllCallingKernels(const Function &F,
                            std::set<Function *> &Kernels) const;

  /// True for a function that was never registered.
  bool isLeafFunction(const Function &F) const;
  void setLeafFunction(const Function &F, bool IsLeaf);
  unsigned getFunctionMaxCallDepth(const Function &F) const;
  void setFunctionMaxCallDepth(const Function &F, unsigned Depth);

  int get_function_attribute(const Function *Fn, KGPUFuncAttr Kind) const;
  /// States that \p Fact is true of \p F, and so of every kernel that calls it.
  void note(const Function &F, KGPUFuncAttr Fact) {
    set_function_attribute(&F, Fact, true);
  }
  void set_function_attribute(const Function *Fn, KGPUFuncAttr Kind, int Value);
  static void set_call_graph_info_attr(CallGraphInfo &Info, KGPUFuncAttr Kind,
                                       int Value);

  /// The stack pointer of the whole module, when it has to be one for all.
  unsigned getModuleStackPtrReg() const { return ModuleStackPtrReg; }
  void shareStackPointer();

private:
  const CallGraphInfo *find(StringRef Name) const;
  CallGraphInfo *find(StringRef Name);

  std::map<std::string, CallGraphInfo, std::less<>> CallGraph;
  DenseMap<const Function *, SmallVector<const Function *, 1>> Reached;
  unsigned ModuleStackPtrReg = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_FUNCTIONATTRIBUTES_H
