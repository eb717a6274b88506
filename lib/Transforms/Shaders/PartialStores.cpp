//===- PartialStores.cpp - Write what has changed of a vector -------------===//
//
// A shader that sets the first elements of a vector in memory reads the whole
// one, replaces them, and writes all of it back. The rest is there already.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace {
class PartialStores : public FunctionPass {
public:
  static char ID;
  PartialStores() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};

/// An element of a vector, or a value by itself.
struct Source {
  Value *V;
  int Element; ///< -1 for the value itself
};
} // namespace

char PartialStores::ID;
INITIALIZE_PASS(PartialStores, "partial-stores",
                "Write what has changed of a vector", false, false)

FunctionPass *llvm::createPartialStoresPass() { return new PartialStores; }

/// Where element \p N of \p V comes from.
static Source findSource(Value *V, int N) {
  for (;;) {
    if (auto *Insert = dyn_cast<InsertElementInst>(V)) {
      const auto *Index = dyn_cast<ConstantInt>(Insert->getOperand(2));
      if (!Index)
        return {V, N};
      if (Index->equalsInt(N))
        return {Insert->getOperand(1), -1};
      V = Insert->getOperand(0);
    } else if (auto *Shuffle = dyn_cast<ShuffleVectorInst>(V)) {
      const int Chosen = Shuffle->getMaskValue(N);
      if (Chosen < 0)
        return {UndefValue::get(V->getType()->getScalarType()), -1};
      const int Width = cast<FixedVectorType>(Shuffle->getOperand(0)->getType())
                            ->getNumElements();
      V = Shuffle->getOperand(Chosen >= Width);
      N = Chosen % Width;
    } else {
      return {V, N};
    }
  }
}

/// The read in the block of \p Store that gives the last element back to where
/// it was; null if somebody may have written in between.
static LoadInst *findRead(StoreInst &Store, unsigned Last) {
  const Source From = findSource(Store.getValueOperand(), Last);
  auto *Read = dyn_cast<LoadInst>(From.V);
  if (!Read || From.Element != int(Last) || !Read->isSimple() ||
      Read->getType() != Store.getValueOperand()->getType() ||
      Read->getPointerOperand() != Store.getPointerOperand() ||
      Read->getParent() != Store.getParent())
    return nullptr;
  for (const Instruction &I :
       make_range(Read->getIterator(), Store.getIterator()))
    if (I.mayWriteToMemory())
      return nullptr;
  return Read;
}

/// Whether the vector is read again behind \p Store: whoever knows it whole
/// gives it to that read.
static bool isReadAgain(const StoreInst &Store) {
  for (const Instruction *I = Store.getNextNode(); I; I = I->getNextNode()) {
    if (getLoadStorePointerOperand(I) == Store.getPointerOperand())
      return isa<LoadInst>(I);
  }
  return false;
}

static bool shorten(StoreInst &Store) {
  auto *Type = dyn_cast<FixedVectorType>(Store.getValueOperand()->getType());
  if (!Type || !Store.isSimple() || Type->getScalarSizeInBits() % 8 != 0 ||
      Type->getNumElements() < 2)
    return false;
  const LoadInst *Read = findRead(Store, Type->getNumElements() - 1);
  if (!Read || isReadAgain(Store))
    return false;
  SmallVector<Source, 16> Elements;
  for (unsigned N = 0; N != Type->getNumElements(); ++N)
    Elements.push_back(findSource(Store.getValueOperand(), N));
  while (!Elements.empty() && Elements.back().V == Read &&
         Elements.back().Element == int(Elements.size() - 1))
    Elements.pop_back();
  // What one access can write. Others need the vector that was read as well.
  const bool IsAccess = isPowerOf2_64(Elements.size()) || Elements.size() == 3;
  if (!IsAccess ||
      any_of(Elements, [Read](const Source &From) { return From.V == Read; }))
    return false;

  IRBuilder<> B(&Store);
  const auto Get = [&B](const Source &From) {
    return From.Element < 0 ? From.V
                            : B.CreateExtractElement(From.V, From.Element);
  };
  Value *New = Get(Elements[0]);
  if (Elements.size() > 1) {
    New = UndefValue::get(
        FixedVectorType::get(Type->getElementType(), Elements.size()));
    for (const auto &From : enumerate(Elements))
      New = B.CreateInsertElement(New, Get(From.value()), From.index());
  }
  Value *Old = Store.getValueOperand();
  StoreInst *Short =
      B.CreateAlignedStore(New,
                           B.CreateBitCast(Store.getPointerOperand(),
                                           New->getType()->getPointerTo(
                                               Store.getPointerAddressSpace())),
                           Store.getAlign());
  Short->copyMetadata(Store, LLVMContext::MD_dbg);
  Store.eraseFromParent();
  RecursivelyDeleteTriviallyDeadInstructions(Old);
  return true;
}

bool PartialStores::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  SmallVector<StoreInst *, 8> Stores;
  for (Instruction &I : instructions(F))
    if (auto *Store = dyn_cast<StoreInst>(&I))
      Stores.push_back(Store);
  bool Changed = false;
  for (StoreInst *Store : Stores)
    Changed |= shorten(*Store);
  return Changed;
}
