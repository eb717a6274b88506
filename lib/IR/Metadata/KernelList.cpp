//===- KernelList.cpp - What a module says of its kernels -----------------===//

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

/// Where each list had its functions when somebody last searched it.
using KernelPlaces =
    DenseMap<std::pair<const NamedMDNode *, const Function *>, unsigned>;

// There can be thousands of kernels, and each is looked up.
MDNode *KGPU::findEntry(const NamedMDNode *List, const Function &F) {
  if (!List)
    return nullptr;
  auto &Places =
      KContext::of(F.getContext())
          .getManaged<KernelPlaces>(ManagedPointerIds::KernelPlacesId);
  const unsigned Count = List->getNumOperands();
  const auto Known = Places.find({List, &F});
  if (Known != Places.end() && Known->second < Count &&
      getListedFunction(*List->getOperand(Known->second)) == &F)
    return List->getOperand(Known->second);
  MDNode *Found = nullptr;
  for (unsigned I = Count; I--;) {
    MDNode *const Entry = List->getOperand(I);
    const Function *const Listed = getListedFunction(*Entry);
    Places[{List, Listed}] = I;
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
