//===- NarrowVectorStores.cpp - Store only the changed vector elements ----===//
//
// Stores only the elements of a vector that the program assigns. For p[i].xyz =
// v, the front end loads the vector, replaces three elements and stores all
// four. If another work-item stores to the fourth element in between, its value
// would be lost:
//
//   %old = load <4 x float>, %p
//   %w = shufflevector %v, poison, <0, 1, 2, undef>
//   %new = shufflevector %old, %w, <4, 5, 6, 3>
//   store <4 x float> %new, %p
// =>
//   %w = shufflevector %v, poison, <0, 1, 2, undef>
//   %xyz = shufflevector %w, poison, <0, 1, 2>
//   store <3 x float> %xyz, %p
//
// Private vectors remain as they are, since they may still be promoted to
// registers. In functions with such stores, also loads single elements instead
// of vectors of which only one element is used, at a constant index.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {
class NarrowVectorStores : public FunctionPass {
public:
  static char ID;
  NarrowVectorStores() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};
} // namespace

char NarrowVectorStores::ID;
INITIALIZE_PASS(NarrowVectorStores, "kgpu-narrow-vector-stores",
                "Store only the changed vector elements", false, false)

FunctionPass *llvm::createNarrowVectorStoresPass() {
  return new NarrowVectorStores;
}

/// Returns the load of the vector that \p Store writes back with some elements
/// changed, or null if there is none. A vector that the program itself reads to
/// a variable, changes and writes back doesn't match, since the variable is
/// still in memory.
static LoadInst *findOldVector(const StoreInst &Store) {
  const auto *Change = dyn_cast<Instruction>(Store.getValueOperand());
  if (!Change || !isa<InsertElementInst, ShuffleVectorInst>(Change) ||
      !Change->hasOneUse())
    return nullptr;
  auto *Old = dyn_cast<LoadInst>(Change->getOperand(0));
  if (!Old || !Old->hasOneUse() || Old->getParent() != Store.getParent() ||
      Old->getPointerOperand() != Store.getPointerOperand() ||
      Old->getType() != Change->getType())
    return nullptr;
  for (const Instruction *I = Store.getPrevNode(); I != Old;
       I = I->getPrevNode())
    if (!I || I->mayWriteToMemory())
      return nullptr;
  return Old;
}

/// Whether other work-items can access the \p Vector at \p Pointer, and its
/// elements are addressable. Accesses to private vectors aren't split: an
/// element with a variable index would prevent their promotion to registers.
static bool hasSharedElements(const Value &Pointer, Type &Vector,
                              const DataLayout &Layout) {
  Type *Element = Vector.getScalarType();
  return Pointer.getType()->getPointerAddressSpace() != PRIVATE_ADDR_SPACE &&
         Layout.getTypeSizeInBits(Element) ==
             8 * Layout.getTypeAllocSize(Element);
}

namespace {
/// The address of the vector that \p Access loads or stores.
class VectorAddress {
public:
  explicit VectorAddress(Instruction &Access)
      : B(&Access), Pointer(getLoadStorePointerOperand(&Access)),
        Alignment(getLoadStoreAlignment(&Access)),
        Element(getLoadStoreType(&Access)->getScalarType()) {}

  Value *getElementAddress(Value *Index);
  Align getElementAlignment(const Value *Index) const;

  IRBuilder<> B;

private:
  Value *Pointer;
  const Align Alignment;
  Type *Element;
};
} // namespace

Value *VectorAddress::getElementAddress(Value *Index) {
  const unsigned Space = Pointer->getType()->getPointerAddressSpace();
  // The index is unsigned, whatever its type.
  return B.CreateInBoundsGEP(
      Element, B.CreateBitCast(Pointer, Element->getPointerTo(Space)),
      B.CreateZExtOrTrunc(Index, B.getInt32Ty()));
}

Align VectorAddress::getElementAlignment(const Value *Index) const {
  const uint64_t Size =
      B.GetInsertBlock()->getModule()->getDataLayout().getTypeAllocSize(
          Element);
  const auto *Constant = dyn_cast<ConstantInt>(Index);
  return commonAlignment(Alignment,
                         Constant ? Constant->getZExtValue() * Size : Size);
}

/// Stores \p Elements to the vector that \p Store writes, from \p Index on.
static void storeElements(StoreInst &Store, Value *Elements, Value *Index) {
  VectorAddress Address(Store);
  const unsigned Space = Store.getPointerAddressSpace();
  StoreInst *New = Address.B.CreateAlignedStore(
      Elements,
      Address.B.CreateBitCast(Address.getElementAddress(Index),
                              Elements->getType()->getPointerTo(Space)),
      Address.getElementAlignment(Index), Store.isVolatile());
  New->setAAMetadata(Store.getAAMetadata());
}

/// Creates one store for each run of consecutive changed elements.
static void storeRuns(StoreInst &Store, const ShuffleVectorInst &Change) {
  IRBuilder<> B(&Store);
  Value *New = Change.getOperand(1);
  const ArrayRef<int> Mask = Change.getShuffleMask();
  const int Count = Mask.size();
  SmallVector<int, 16> Run;
  for (int N = 0; N <= Count; ++N) {
    if (N != Count && Mask[N] >= Count) {
      Run.push_back(Mask[N] - Count);
      continue;
    }
    if (Run.empty())
      continue;
    storeElements(Store,
                  Run.size() == 1 ? B.CreateExtractElement(New, Run[0])
                                  : B.CreateShuffleVector(New, Run),
                  B.getInt32(N - Run.size()));
    Run.clear();
  }
}

/// Whether the elements of the first vector keep their indexes.
static bool isBlend(const ShuffleVectorInst &Change) {
  const ArrayRef<int> Mask = Change.getShuffleMask();
  const int Count = Mask.size();
  return all_of(enumerate(Mask), [&](const auto &From) {
    return From.value() < 0 || From.value() >= Count ||
           From.value() == int(From.index());
  });
}

static bool storeChanges(StoreInst &Store, const DataLayout &Layout) {
  LoadInst *Old = findOldVector(Store);
  if (!Old || Store.isAtomic() ||
      !hasSharedElements(*Store.getPointerOperand(), *Old->getType(), Layout))
    return false;
  auto *Change = cast<Instruction>(Store.getValueOperand());
  if (const auto *Shuffle = dyn_cast<ShuffleVectorInst>(Change)) {
    if (!isBlend(*Shuffle))
      return false;
    storeRuns(Store, *Shuffle);
  } else {
    storeElements(Store, Change->getOperand(1), Change->getOperand(2));
  }
  Store.eraseFromParent();
  Change->eraseFromParent();
  Old->eraseFromParent();
  return true;
}

/// Replaces the load of a vector with that of its only used element, which
/// doesn't depend on stores to the others.
static void loadElement(ExtractElementInst &Element, const DataLayout &Layout) {
  auto *Vector = dyn_cast<LoadInst>(Element.getVectorOperand());
  if (!Vector || !Vector->isSimple() || !Vector->hasOneUse() ||
      !hasSharedElements(*Vector->getPointerOperand(), *Vector->getType(),
                         Layout))
    return;
  VectorAddress Address(*Vector);
  Value *Index = Element.getIndexOperand();
  // A variable index may be defined after the load.
  if (!isa<Constant>(Index))
    return;
  LoadInst *New = Address.B.CreateAlignedLoad(
      Element.getType(), Address.getElementAddress(Index),
      Address.getElementAlignment(Index));
  New->setAAMetadata(Vector->getAAMetadata());
  Element.replaceAllUsesWith(New);
  Element.eraseFromParent();
  Vector->eraseFromParent();
}

bool NarrowVectorStores::runOnFunction(Function &F) {
  const DataLayout &Layout = F.getParent()->getDataLayout();
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (auto *Store = dyn_cast<StoreInst>(&I))
      Changed |= storeChanges(*Store, Layout);
  if (!Changed)
    return false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (auto *Element = dyn_cast<ExtractElementInst>(&I))
      loadElement(*Element, Layout);
  return true;
}
