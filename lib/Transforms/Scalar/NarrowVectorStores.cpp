//===- NarrowVectorStores.cpp - Stores of parts of a vector ---------------===//
//
// For p[i].xyz = v the front end reads the whole vector, puts three elements in
// and stores all four. Other work-items may write to the fourth meanwhile, and
// would lose it: only the elements that the program names are stored.
//
//   %old = load <4 x float>, %p                  =>  store <3 x float> %v, %p
//   %new = shufflevector %old, %v, <4, 5, 6, 3>
//   store <4 x float> %new, %p
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "Passes.h"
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
    AU.setPreservesCFG();
  }
};
} // namespace

char NarrowVectorStores::ID;
INITIALIZE_PASS(NarrowVectorStores, "kgpu-narrow-vector-stores",
                "Store the elements that change", false, false)

FunctionPass *llvm::createNarrowVectorStoresPass() {
  return new NarrowVectorStores;
}

/// The load of the vector that \p Store writes back with other elements; null
/// if it writes another one. What the program keeps in a variable in between
/// isn't the operand itself.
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

/// Whether others may access the vector at \p Pointer, and its elements have
/// addresses. Private vectors stay whole: elements at places that are computed
/// would keep them out of registers.
static bool hasSharedElements(const Value &Pointer, Type &Vector,
                              const DataLayout &Layout) {
  Type *Element = Vector.getScalarType();
  return Pointer.getType()->getPointerAddressSpace() != PRIVATE_ADDR_SPACE &&
         Layout.getTypeSizeInBits(Element) ==
             8 * Layout.getTypeAllocSize(Element);
}

namespace {
/// A vector in memory that \p Access reads or writes.
class VectorPlace {
public:
  explicit VectorPlace(Instruction &Access)
      : B(&Access), Pointer(getLoadStorePointerOperand(&Access)),
        Alignment(getLoadStoreAlignment(&Access)),
        Element(getLoadStoreType(&Access)->getScalarType()) {}

  /// The address of the element with that number.
  Value *getAddress(Value *Number);
  /// Of a part that begins with that element.
  Align getAlignment(const Value *Number) const;

  IRBuilder<> B;

private:
  Value *Pointer;
  const Align Alignment;
  Type *Element;
};
} // namespace

Value *VectorPlace::getAddress(Value *Number) {
  const unsigned Space = Pointer->getType()->getPointerAddressSpace();
  // The number has no sign, whatever its type.
  return B.CreateInBoundsGEP(
      Element, B.CreateBitCast(Pointer, Element->getPointerTo(Space)),
      B.CreateZExtOrTrunc(Number, B.getInt32Ty()));
}

Align VectorPlace::getAlignment(const Value *Number) const {
  const uint64_t Size =
      B.GetInsertBlock()->getModule()->getDataLayout().getTypeAllocSize(
          Element);
  const auto *Constant = dyn_cast<ConstantInt>(Number);
  return commonAlignment(Alignment,
                         Constant ? Constant->getZExtValue() * Size : Size);
}

/// Stores \p Part into the vector that \p Store writes, from element
/// \p Number on.
static void storePart(StoreInst &Store, Value *Part, Value *Number) {
  VectorPlace Place(Store);
  const unsigned Space = Store.getPointerAddressSpace();
  StoreInst *New = Place.B.CreateAlignedStore(
      Part,
      Place.B.CreateBitCast(Place.getAddress(Number),
                            Part->getType()->getPointerTo(Space)),
      Place.getAlignment(Number), Store.isVolatile());
  New->setAAMetadata(Store.getAAMetadata());
}

/// Each run of elements that come from elsewhere becomes a store of its own.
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
    storePart(Store,
              Run.size() == 1 ? B.CreateExtractElement(New, Run[0])
                              : B.CreateShuffleVector(New, Run),
              B.getInt32(N - Run.size()));
    Run.clear();
  }
}

/// Whether the elements of the first vector stay at their places.
static bool keepsPlaces(const ShuffleVectorInst &Change) {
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
    if (!keepsPlaces(*Shuffle))
      return false;
    storeRuns(Store, *Shuffle);
  } else {
    storePart(Store, Change->getOperand(1), Change->getOperand(2));
  }
  Store.eraseFromParent();
  Change->eraseFromParent();
  Old->eraseFromParent();
  return true;
}

/// Loads the only element that is used of a vector: it need not wait for stores
/// of the others.
static void loadElement(ExtractElementInst &Element, const DataLayout &Layout) {
  auto *Vector = dyn_cast<LoadInst>(Element.getVectorOperand());
  if (!Vector || !Vector->isSimple() || !Vector->hasOneUse() ||
      !hasSharedElements(*Vector->getPointerOperand(), *Vector->getType(),
                         Layout))
    return;
  VectorPlace Place(*Vector);
  Value *Number = Element.getIndexOperand();
  // What is computed may stand behind the load.
  if (!isa<Constant>(Number))
    return;
  LoadInst *New = Place.B.CreateAlignedLoad(
      Element.getType(), Place.getAddress(Number), Place.getAlignment(Number));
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
