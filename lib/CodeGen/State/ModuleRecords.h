//===- ModuleRecords.h - Stack, local memory, promoted constants ----------===//
//
// Facts about a module that one pass of the code generator records for later
// ones: stack sizes, addresses of local variables, and globals in constant
// registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_MODULERECORDS_H
#define KCLC_CODEGEN_STATE_MODULERECORDS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"

namespace llvm {
class Function;
class GlobalValue;
class GlobalVariable;

namespace KGPU {

/// A constant global that literal lowering has promoted to constant registers:
/// either its data or its address.
struct GlobaVal {
  uint32_t Count = 0;       ///< Elements, or words of the address.
  bool ByReference = false; ///< The registers hold the address.
  uint32_t ElementBits = 0; ///< 0 if ByReference.
  uint32_t First = 0; ///< Offset in elements, or component of the address.
};

class ModuleRecords {
public:
  // Stack sizes in bytes; -1 if unknown.
  int get_stack_size() const { return CurrentStackSize; }
  void set_stack_size(int Size) { CurrentStackSize = Size; }
  int get_stack_size(const Function &F) const;
  void set_stack_size(const Function &F, int Size) { StackSizes[&F] = Size; }
  void clear_stack_size();

  bool get_local_addr_allocated_flag() const { return LocalAddrsAllocated; }
  void set_local_addr_allocated_flag() { LocalAddrsAllocated = true; }
  /// The end of the byte addresses that local variables can have.
  static uint64_t getLocalMemoryEnd();
  /// The byte address of \p G in local memory; all ones if it has none.
  unsigned getLocalAddr(const GlobalVariable &G) const;
  void setLocalAddr(const GlobalVariable &G, unsigned Address);

  bool get_use_local_atomics_flag() const { return UseLocalAtomics; }
  void set_use_local_atomics_flag(bool Use) { UseLocalAtomics = Use; }
  uint64_t getComputeUGPRMetaDataFlags() const { return ComputeUGPRFlags; }
  void setComputeUGPRMetaDataFlags(uint64_t Flags) {
    ComputeUGPRFlags |= Flags;
  }

  /// Does nothing if \p G has a record.
  void addPromotedConstantsInfo(const GlobalValue *G, const GlobaVal &Value) {
    PromotedConstants.insert({G, Value});
  }
  bool isPromotedConstantVariable(const GlobalValue *G) const {
    return PromotedConstants.count(G);
  }
  bool isPromotedConstantPassByValue(const GlobalValue *G) const {
    auto It = PromotedConstants.find(G);
    return It != PromotedConstants.end() && !It->second.ByReference;
  }
  auto getPromotedConstantsBegin() const { return PromotedConstants.begin(); }
  auto getPromotedConstantsEnd() const { return PromotedConstants.end(); }

private:
  int CurrentStackSize = 0;
  DenseMap<const Function *, int> StackSizes;
  uint64_t ComputeUGPRFlags = 0;
  bool LocalAddrsAllocated = false;
  bool UseLocalAtomics = false;
  DenseMap<const GlobalVariable *, unsigned> LocalAddrs;
  MapVector<const GlobalValue *, GlobaVal> PromotedConstants;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_MODULERECORDS_H
