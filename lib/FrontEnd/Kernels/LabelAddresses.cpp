//===- LabelAddresses.cpp - Numbers for labels that have addresses --------===//

#include "FrontEnd/Kernels/LabelAddresses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

using LabelNumbers = DenseMap<const BasicBlock *, ConstantInt *>;

static LabelNumbers replaceAddresses(Function &F) {
  IntegerType *Int = Type::getInt32Ty(F.getContext());
  LabelNumbers Numbers;
  for (BasicBlock &Label : F)
    if (BlockAddress *Address = BlockAddress::lookup(&Label)) {
      // No label is at the null pointer.
      ConstantInt *Number = ConstantInt::get(Int, Numbers.size() + 1);
      Numbers[&Label] = Number;
      Address->replaceAllUsesWith(
          ConstantExpr::getIntToPtr(Number, Address->getType()));
      Address->destroyConstant();
    }
  return Numbers;
}

/// Clang names a label as often as the program takes its address.
static void makeSwitch(IndirectBrInst &Jump, const LabelNumbers &Numbers) {
  BasicBlock *Block = Jump.getParent();
  IRBuilder<> B(&Jump);
  Value *Number = B.CreatePtrToInt(Jump.getAddress(), B.getInt32Ty());
  BasicBlock *First = Jump.getDestination(0);
  SwitchInst *Switch = B.CreateSwitch(Number, First, Numbers.size());
  SmallPtrSet<BasicBlock *, 8> Seen{First};
  for (unsigned I = 1; I != Jump.getNumDestinations(); ++I) {
    BasicBlock *Label = Jump.getDestination(I);
    if (Seen.insert(Label).second)
      Switch->addCase(Numbers.lookup(Label), Label);
    else
      Label->removePredecessor(Block);
  }
  Jump.eraseFromParent();
}

void KGPU::numberLabels(Module &M) {
  for (Function &F : M) {
    const LabelNumbers Numbers = replaceAddresses(F);
    for (BasicBlock &Block : F)
      if (auto *Jump = dyn_cast<IndirectBrInst>(Block.getTerminator()))
        makeSwitch(*Jump, Numbers);
  }
}
