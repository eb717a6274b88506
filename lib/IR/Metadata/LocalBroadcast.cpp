//===- LocalBroadcast.cpp - Broadcast patterns of local loads -------------===//

#include "IR/Metadata/LocalBroadcast.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Key[] = "lm_broadcast_control";

void KGPU::addLocalBroadcast(GlobalVariable &Variable, unsigned Pattern) {
  LLVMContext &C = Variable.getContext();
  Metadata *Operands[] = {
      ValueAsMetadata::get(&Variable),
      ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Pattern))};
  Variable.getParent()->getOrInsertNamedMetadata(Key)->addOperand(
      MDNode::get(C, Operands));
}

DenseMap<const GlobalVariable *, unsigned>
KGPU::getLocalBroadcasts(const Module &M) {
  DenseMap<const GlobalVariable *, unsigned> Patterns;
  const NamedMDNode *List = M.getNamedMetadata(Key);
  if (!List)
    return Patterns;
  for (const MDNode *Node : List->operands()) {
    // The first operand is null if the variable was removed.
    if (!Node->getOperand(0))
      continue;
    auto *G = mdconst::dyn_extract_or_null<GlobalVariable>(Node->getOperand(0));
    auto *Pattern =
        mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(1));
    KCLC_ASSERT(G && Pattern && Pattern->getZExtValue() <= 2);
    Patterns[G] = Pattern->getZExtValue();
  }
  return Patterns;
}
