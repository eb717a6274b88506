//===- BalancingHint.cpp - Reads that either unit can execute -------------===//

#include "IR/Metadata/BalancingHint.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instruction.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char OfInstruction[] = "kgpu.balance.candidate",
                      OfModule[] = "kgpu.has.balance.candidate";

Optional<KGPUBalancingHint> KGPUBalancingHint::get(const Instruction &I) {
  const MDNode *Node = I.getMetadata(OfInstruction);
  if (!Node)
    return None;
  const auto GetNumber = [Node](unsigned N) {
    return mdconst::extract<ConstantInt>(Node->getOperand(N))->getZExtValue();
  };
  return KGPUBalancingHint{unsigned(GetNumber(0)), GetNumber(1) != 0};
}

void KGPUBalancingHint::attachTo(Instruction &I) const {
  const auto MakeNumber = [&I](unsigned N) {
    return ConstantAsMetadata::get(
        ConstantInt::get(Type::getInt32Ty(I.getContext()), N));
  };
  I.setMetadata(
      OfInstruction,
      MDNode::get(I.getContext(), {MakeNumber(Kind), MakeNumber(IsForced)}));
  I.getModule()->getOrInsertNamedMetadata(OfModule);
}

bool KGPUBalancingHint::isIn(const Module &M) {
  return M.getNamedMetadata(OfModule);
}
