//===- ConstantFileLocation.cpp - Loads from constant registers -----------===//

#include "IR/Metadata/ConstantFileLocation.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instruction.h"
#include "llvm/IR/Metadata.h"

using namespace llvm;
using KGPU::ConstantFileLocation;

static constexpr char Key[] = "promote.to.buffer";

Optional<ConstantFileLocation>
ConstantFileLocation::of(const Instruction &Load) {
  const MDNode *Node = Load.getMetadata(Key);
  if (!Node)
    return None;
  const auto Get = [Node](unsigned N) -> uint32_t {
    return mdconst::extract<ConstantInt>(Node->getOperand(N))->getZExtValue();
  };
  return ConstantFileLocation{Get(0), Get(1), Kind(Get(2))};
}

void ConstantFileLocation::attachTo(ArrayRef<Instruction *> Loads) const {
  if (Loads.empty())
    return;
  LLVMContext &C = Loads.front()->getContext();
  SmallVector<Metadata *, 3> Operands;
  for (uint32_t Value : {First, Size, uint32_t(Where)})
    Operands.push_back(
        ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Value)));
  MDNode *Node = MDNode::get(C, Operands);
  for (Instruction *Load : Loads)
    Load->setMetadata(Key, Node);
}
