//===- FunctionAttributes.h - Attributes of kernels and callees -*- C++ -*-===//
//
// A table of attributes that a kernel has because of its own code or that of
// the functions that it calls, such as whether it has barriers. The program
// object and later passes use it; LLVM's function attributes are something
// else. A pass sets an attribute of the function that it compiles, and usually
// all kernels that call the function, directly or not, inherit it:
//
//   TM.Functions.note(F, KGPU::FuncHasBarrier);
//
// Before instruction selection, the call-graph pass adds all kernels to the
// table, and all functions that they call. For each kernel, it also records the
// depth of its calls. Instruction selection adds the functions of shaders. For
// functions that aren't in the table, note() does nothing.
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

/// The number of ALU operations in a program, on half and on full registers. An
/// instruction with a repeat count is several operations.
struct KGPUInstrCounts {
  uint32_t HalfALUSlots = 0;
  uint32_t FullALUSlots = 0;
};

enum KGPUFuncAttr : unsigned {
  FuncHasBarrier = 0,
  FuncUsesLockPtr = 1,
  FuncRegFootprint = 2, ///< General registers in use; -1: unknown.
  FuncAcc16Bit = 3,
  FuncRegPerItem = 4,    ///< Register limit per lane for the work-group size.
  FuncWorkGroupSize = 5, ///< Work-items of the required work-group size.
  FuncHasYield = 6,      ///< Can only be set for kernels.
  FuncWritesImages = 7,
  FuncUsesLocalId = 8,
  FuncUsesPipes = 9,
  FuncUsesDeviceEnqueue = 10,
  FuncIsEnqueuedBlockInvoker = 11,
  FuncMixCountAlu = 12, ///< Like the next two, weighted by loop depth.
  FuncMixCountFlow = 13,
  FuncMixCountLoadStore = 14,
  FuncUsesWaveOps = 15,
  FuncStackPtrReg = 16, ///< The physical register of the stack pointer.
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
  /// Names of the kernels that call the function, directly or not; empty for
  /// kernels.
  std::set<std::string, std::less<>> CallingKernels;
  int32_t Attributes[NumFuncAttrs];

  CallGraphInfo();
  /// Does nothing if \p Kernel is null.
  void addCallingKernel(const Function *Kernel);
  bool isCallingKernel(const Function *Kernel) const;
  bool isCallingKernel(StringRef Kernel) const {
    return CallingKernels.count(Kernel);
  }
};

class FunctionAttributes {
public:
  /// Adds \p F to the table, and \p Kernel to its callers unless it is null.
  void addCallGraphInfo(const Function &F, const Function *Kernel);

  /// The functions that \p Kernel calls, directly or not.
  ArrayRef<const Function *> getReachedFunctions(const Function &Kernel) const;
  bool doesCallerExist(const Function &F, const Function *Kernel) const;
  bool doesCallerExist(StringRef F, StringRef Kernel) const;
  void getAllCallingKernels(const Function &F,
                            std::set<Function *> &Kernels) const;

  /// Returns false only if \p F is a kernel that calls functions.
  bool isLeafFunction(const Function &F) const;
  void setLeafFunction(const Function &F, bool IsLeaf);
  unsigned getFunctionMaxCallDepth(const Function &F) const;
  void setFunctionMaxCallDepth(const Function &F, unsigned Depth);

  int get_function_attribute(const Function *Fn, KGPUFuncAttr Kind) const;
  /// Sets an attribute of \p F to true if \p F is an entry point, else that of
  /// the entry points that call \p F.
  void note(const Function &F, KGPUFuncAttr Fact) {
    set_function_attribute(&F, Fact, true);
  }
  void set_function_attribute(const Function *Fn, KGPUFuncAttr Kind, int Value);
  static void set_call_graph_info_attr(CallGraphInfo &Info, KGPUFuncAttr Kind,
                                       int Value);

  /// Returns the register that is the stack pointer of all functions in the
  /// module; 0 if each function can have another one.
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
