//===- KernelList.cpp - What a module says of its kernels -----------------===//

#include "IR/Metadata/KernelList.h"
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

MDNode *KGPU::findEntry(const NamedMDNode *List, const Function &F) {
  for (unsigned I = 0, E = List ? List->getNumOperands() : 0; I != E; ++I)
    if (getListedFunction(*List->getOperand(I)) == &F)
      return List->getOperand(I);
  return nullptr;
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
