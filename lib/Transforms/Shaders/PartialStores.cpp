//===- PartialStores.cpp - Store only the changed elements of vectors -----===//
//
// To set the first elements of a vector in memory, a shader loads the vector,
// replaces the elements and stores it. If possible, this pass only stores the
// new elements, since memory contains the others already:
//
//   v = load <4 x float> p
//   store (a, b, v.z, v.w), p   ->   store (a, b), p
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;
};

/// An element of a vector, or a scalar.
struct Source {
  Value *V;
  int Element; ///< -1 for a scalar.
};
} // namespace

char PartialStores::ID;
INITIALIZE_PASS(PartialStores, "partial-stores",
                "Store only the changed elements of vectors", false, false)

FunctionPass *llvm::createPartialStoresPass() { return new PartialStores; }

/// Finds the origin of element \p N of \p V through insertelement and
/// shufflevector.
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
      const int MaskValue = Shuffle->getMaskValue(N);
      if (MaskValue < 0)
        return {UndefValue::get(V->getType()->getScalarType()), -1};
      const int Width = cast<FixedVectorType>(Shuffle->getOperand(0)->getType())
                            ->getNumElements();
      V = Shuffle->getOperand(MaskValue >= Width);
      N = MaskValue % Width;
    } else {
      return {V, N};
    }
  }
}

/// The load in the block of \p Store that provides its last element, from the
/// same address. Returns null if memory may be written in between.
static LoadInst *findLoad(StoreInst &Store, unsigned Last) {
  const Source From = findSource(Store.getValueOperand(), Last);
  auto *Load = dyn_cast<LoadInst>(From.V);
  if (!Load || From.Element != int(Last) || !Load->isSimple() ||
      Load->getType() != Store.getValueOperand()->getType() ||
      Load->getPointerOperand() != Store.getPointerOperand() ||
      Load->getParent() != Store.getParent())
    return nullptr;
  for (const Instruction &I :
       make_range(Load->getIterator(), Store.getIterator()))
    if (I.mayWriteToMemory())
      return nullptr;
  return Load;
}

/// Whether the address is loaded after \p Store in the same block. Such a load
/// can be replaced by the stored value only if that is the entire vector.
static bool isReloaded(const StoreInst &Store) {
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
  const LoadInst *Load = findLoad(Store, Type->getNumElements() - 1);
  if (!Load || isReloaded(Store))
    return false;
  SmallVector<Source, 16> Elements;
  for (unsigned N = 0; N != Type->getNumElements(); ++N)
    Elements.push_back(findSource(Store.getValueOperand(), N));
  while (!Elements.empty() && Elements.back().V == Load &&
         Elements.back().Element == int(Elements.size() - 1))
    Elements.pop_back();
  // A store writes 3 elements, or a power of two. All of them must have
  // changed, so that the load becomes dead.
  const bool IsLegal = isPowerOf2_64(Elements.size()) || Elements.size() == 3;
  if (!IsLegal ||
      any_of(Elements, [Load](const Source &From) { return From.V == Load; }))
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
  StoreInst *NewStore =
      B.CreateAlignedStore(New,
                           B.CreateBitCast(Store.getPointerOperand(),
                                           New->getType()->getPointerTo(
                                               Store.getPointerAddressSpace())),
                           Store.getAlign());
  NewStore->copyMetadata(Store, LLVMContext::MD_dbg);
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
