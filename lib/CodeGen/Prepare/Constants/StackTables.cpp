//===- StackTables.cpp - Tables of shaders in private memory --------------===//

#include "CodeGen/Prepare/Constants/StackTables.h"
#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Local.h"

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

void KGPU::expandCopies(GlobalVariable &G) {
  SmallVector<MemCpyInst *, 4> Copies;
  SmallVector<Value *, 8> Pointers{&G};
  while (!Pointers.empty())
    for (User *U : Pointers.pop_back_val()->users())
      if (auto *Copy = dyn_cast<MemCpyInst>(U))
        Copies.push_back(Copy);
      else if (isa<BitCastInst>(U))
        Pointers.push_back(U);
  const uint64_t Size =
      G.getParent()->getDataLayout().getTypeStoreSize(G.getValueType());
  for (MemCpyInst *Copy : Copies) {
    const auto *Length = dyn_cast<ConstantInt>(Copy->getLength());
    if (!Length || Length->getZExtValue() != Size)
      continue;
    IRBuilder<> B(Copy);
    fill(B, *G.getInitializer(),
         B.CreateBitCast(Copy->getRawDest(), G.getValueType()->getPointerTo(
                                                 Copy->getDestAddressSpace())));
    Value *From = Copy->getRawSource();
    Copy->eraseFromParent();
    RecursivelyDeleteTriviallyDeadInstructions(From);
  }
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
