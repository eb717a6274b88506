//===- KernelList.cpp - Metadata of a module's kernels --------------------===//

#include "IR/Metadata/KernelList.h"
#include "IR/KContext.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Key[] = "opencl.kernels";

NamedMDNode *KGPU::getKernelList(const Module &M) {
  return M.getNamedMetadata(Key);
}

NamedMDNode &KGPU::getOrInsertKernelList(Module &M) {
  return *M.getOrInsertNamedMetadata(Key);
}

Function *KGPU::getListedFunction(const MDNode &Entry) {
  return Entry.getNumOperands()
             ? mdconst::dyn_extract_or_null<Function>(Entry.getOperand(0))
             : nullptr;
}

/// The index of each function in its list, when it was last searched.
using KernelIndexes =
    DenseMap<std::pair<const NamedMDNode *, const Function *>, unsigned>;

// Cached, since there may be thousands of kernels, each of which is looked up.
MDNode *KGPU::findEntry(const NamedMDNode *List, const Function &F) {
  if (!List)
    return nullptr;
  auto &Indexes =
      KContext::of(F.getContext())
          .getManaged<KernelIndexes>(ManagedPointerIds::KernelPlacesId);
  const unsigned Count = List->getNumOperands();
  const auto Known = Indexes.find({List, &F});
  if (Known != Indexes.end() && Known->second < Count &&
      getListedFunction(*List->getOperand(Known->second)) == &F)
    return List->getOperand(Known->second);
  MDNode *Found = nullptr;
  for (unsigned I = Count; I--;) {
    MDNode *const Entry = List->getOperand(I);
    const Function *const Listed = getListedFunction(*Entry);
    Indexes[{List, Listed}] = I;
    if (Listed == &F)
      Found = Entry;
  }
  return Found;
}

const MDNode *KGPU::findDetail(const MDNode &Entry, StringRef Name) {
  for (const MDOperand &Operand : drop_begin(Entry.operands())) {
    const auto *Detail = dyn_cast_or_null<MDNode>(Operand);
    const auto *Key = Detail && Detail->getNumOperands()
                          ? dyn_cast_or_null<MDString>(Detail->getOperand(0))
                          : nullptr;
    if (Key && Key->getString() == Name)
      return Detail;
  }
  return nullptr;
}
