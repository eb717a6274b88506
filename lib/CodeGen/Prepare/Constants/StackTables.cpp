//===- StackTables.cpp - Copy constant tables of shaders to the stack -----===//

#include "CodeGen/Prepare/Constants/StackTables.h"
#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "IR/AddressSpaces.h"
#include "IR/Rewrite/CountedLoop.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

bool KGPU::isTable(const GlobalVariable &G) {
  return G.isConstant() && G.hasInitializer();
}

/// The size in bytes up to which single stores are faster than a loop: reading
/// constant registers with an index has a high latency.
static constexpr uint64_t MaxUnrolledBytes = 4096;

/// Stores each scalar of \p C separately, since no later pass splits vectors.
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

/// Inserts a loop before \p Copy that copies \p Words words, four in each
/// iteration.
static void copyInLoop(MemCpyInst &Copy, unsigned Words) {
  IRBuilder<> B(&Copy);
  auto *Row = FixedVectorType::get(B.getInt32Ty(), 4);
  // RegisterReads doesn't find uses in constant expressions.
  const auto Cast = [&](Value *Pointer) {
    return B.Insert(new BitCastInst(
        Pointer,
        Row->getPointerTo(Pointer->getType()->getPointerAddressSpace())));
  };
  Value *From = Cast(Copy.getRawSource()), *To = Cast(Copy.getRawDest());
  const auto ReadWord = [&](Value *Rows, unsigned N) {
    return B.CreateLoad(B.getInt32Ty(), B.CreateConstGEP2_32(Row, Rows, 0, N));
  };

  const unsigned Rows = Words / 4;
  Value *Iteration = KGPU::startCountedLoop(B, Copy, B.getInt32(Rows));
  // Instruction selection merges scalar loads, and supports vector stores.
  Value *RowAddr = B.CreateGEP(Row, From, Iteration),
        *Data = UndefValue::get(Row);
  for (unsigned N = 0; N != 4; ++N)
    Data = B.CreateInsertElement(Data, ReadWord(RowAddr, N), N);
  B.CreateAlignedStore(Data, B.CreateGEP(Row, To, Iteration), Align(4));

  B.SetInsertPoint(&Copy);
  for (unsigned N = 0; N != Words % 4; ++N)
    B.CreateStore(ReadWord(B.CreateConstGEP1_32(Row, From, Rows), N),
                  B.CreateConstGEP2_32(Row, To, Rows, N));
}

void KGPU::expandCopies(GlobalVariable &G, bool IsReadable) {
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
    if (IsReadable && Size > MaxUnrolledBytes && Size % 4 == 0 &&
        Copy->getDestAlign().valueOrOne() >= 4) {
      copyInLoop(*Copy, Size / 4);
    } else {
      IRBuilder<> B(Copy);
      fill(B, *G.getInitializer(),
           B.CreateBitCast(
               Copy->getRawDest(),
               G.getValueType()->getPointerTo(Copy->getDestAddressSpace())));
    }
    Value *From = Copy->getRawSource();
    Copy->eraseFromParent();
    RecursivelyDeleteTriviallyDeadInstructions(From);
  }
}

namespace {
/// The stack variable that replaces a table in each function.
class LocalCopies {
public:
  using Initializer = function_ref<void(IRBuilder<> &, AllocaInst &)>;

  LocalCopies(const GlobalVariable &Table, Initializer Initialize)
      : Table(Table), Initialize(Initialize) {}
  AllocaInst &get(Function &F);

private:
  const GlobalVariable &Table;
  Initializer Initialize;
  DenseMap<const Function *, AllocaInst *> Copies;
};
} // namespace

AllocaInst &LocalCopies::get(Function &F) {
  AllocaInst *&Copy = Copies[&F];
  if (Copy)
    return *Copy;
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  Copy = B.CreateAlloca(Table.getValueType(), nullptr, Table.getName());
  Copy->setAlignment(
      Table.getParent()->getDataLayout().getPreferredAlign(&Table));
  while (isa<AllocaInst>(*B.GetInsertPoint()))
    B.SetInsertPoint(B.GetInsertPoint()->getNextNode());
  Initialize(B, *Copy);
  return *Copy;
}

void KGPU::copyToStack(GlobalVariable &G) {
  RegisterReads Reads;
  if (!isTable(G) || !Reads.collect(G))
    KCLC_UNREACHABLE("A shader can only read its constant data, one by one");
  const auto Fill = [&G](IRBuilder<> &B, AllocaInst &Copy) {
    fill(B, *G.getInitializer(), &Copy);
  };
  LocalCopies Copies(G, Fill);
  Reads.redirect([&](Function &F) -> Value & { return Copies.get(F); });
  G.eraseFromParent();
}

bool KGPU::separateFromVariables(GlobalVariable &G) {
  if (G.getAddressSpace() != PRIVATE_ADDR_SPACE || RegisterReads().collect(G))
    return false;
  SmallVector<Use *, 8> Uses;
  for (Use &U : G.uses())
    Uses.push_back(&U);
  const auto CopyAll = [&G](IRBuilder<> &B, AllocaInst &Copy) {
    // RegisterReads doesn't find uses in constant expressions.
    Value *From = B.Insert(new BitCastInst(&G, B.getInt8PtrTy()));
    B.CreateMemCpy(
        &Copy, Copy.getAlign(), From, G.getAlign(),
        G.getParent()->getDataLayout().getTypeStoreSize(G.getValueType()));
  };
  LocalCopies Copies(G, CopyAll);
  for (Use *U : Uses)
    U->set(&Copies.get(*cast<Instruction>(U->getUser())->getFunction()));
  return true;
}
