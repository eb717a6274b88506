//===- MaxConstantSize.cpp - Extent of constant arguments -----------------===//

#include "IR/Metadata/MaxConstantSize.h"
#include "IR/Metadata/KernelList.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Key[] = "max_constant_size";

static const MDNode *findSizes(const Function &Kernel) {
  return KGPU::findEntry(Kernel.getParent()->getNamedMetadata(Key), Kernel);
}

bool KGPU::hasMaxConstantSizes(const Function &Kernel) {
  return findSizes(Kernel);
}

void KGPU::addMaxConstantSizes(Function &Kernel,
                               ArrayRef<MaxConstantSize> Sizes) {
  LLVMContext &C = Kernel.getContext();
  SmallVector<Metadata *, 8> Pairs;
  for (const MaxConstantSize &Size : Sizes)
    for (uint32_t Value : {Size.Argument, Size.Bytes})
      Pairs.push_back(ConstantAsMetadata::get(
          ConstantInt::get(Type::getInt32Ty(C), Value)));
  Kernel.getParent()->getOrInsertNamedMetadata(Key)->addOperand(
      MDNode::get(C, {ValueAsMetadata::get(&Kernel), MDNode::get(C, Pairs)}));
}

int KGPU::getMaxConstantSize(const Function &Kernel, unsigned ArgIndex) {
  const MDNode *Entry = findSizes(Kernel);
  const auto *Pairs = Entry && Entry->getNumOperands() > 1
                          ? dyn_cast_or_null<MDNode>(Entry->getOperand(1))
                          : nullptr;
  if (!Pairs)
    return -1;
  const auto Get = [Pairs](unsigned N) -> int {
    const auto *Value =
        mdconst::dyn_extract_or_null<ConstantInt>(Pairs->getOperand(N));
    return Value ? Value->getSExtValue() : -1;
  };
  for (unsigned I = 0; I + 1 < Pairs->getNumOperands(); I += 2)
    if (Get(I) == int(ArgIndex))
      return Get(I + 1);
  return -1;
}
