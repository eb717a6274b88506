//===- StackTables.cpp - Tables of shaders in private memory --------------===//

#include "CodeGen/Prepare/Constants/StackTables.h"
#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

bool KGPU::isTable(const GlobalVariable &G) {
  return G.isConstant() && G.hasInitializer();
}

/// Stores the scalars of \p C one by one: nothing behind splits them.
static void fill(IRBuilder<> &B, Constant &C, Value *To) {
  Type *T = C.getType();
  if (isa<UndefValue>(C))
    return;
  if (T->isSingleValueType() && !T->isVectorTy()) {
    B.CreateStore(&C, To);
    return;
  }
  const unsigned Count = isa<FixedVectorType>(T)
                             ? cast<FixedVectorType>(T)->getNumElements()
                         : isa<ArrayType>(T) ? T->getArrayNumElements()
                                             : T->getStructNumElements();
  for (unsigned N = 0; N != Count; ++N)
    fill(B, *C.getAggregateElement(N),
         B.CreateConstInBoundsGEP2_32(T, To, 0, N));
}

void KGPU::copyToStack(GlobalVariable &G) {
  RegisterReads Reads;
  if (!isTable(G) || !Reads.collect(G))
    KCLC_UNREACHABLE("A shader can only read its constant data, one by one");
  DenseMap<const Function *, AllocaInst *> Copies;
  Reads.redirect([&](Function &F) -> Value & {
    AllocaInst *&Copy = Copies[&F];
    if (!Copy) {
      IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
      Copy = B.CreateAlloca(G.getValueType(), nullptr, G.getName());
      Copy->setAlignment(G.getParent()->getDataLayout().getPreferredAlign(&G));
      while (isa<AllocaInst>(*B.GetInsertPoint()))
        B.SetInsertPoint(B.GetInsertPoint()->getNextNode());
      fill(B, *G.getInitializer(), Copy);
    }
    return *Copy;
  });
  G.eraseFromParent();
}
