//===- ChangedElements.cpp - Stores of parts of a vector ------------------===//

#include "Transforms/Scalar/ChangedElements.h"
#include "Passes.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace {
// Narrows the store of a vector that was loaded from the same address and changed in part, so that
// only the changed elements are written. For each store, narrow() lets findChanges() trace the
// elements back through inserts and shuffles with findSource(), and check with isStillThere() that
// memory still holds the loaded ones. The others form runs of neighbours, and storeRun() writes
// each run in front of the old store, which is then erased. The old store stays if no element is
// known to be unchanged, or if there are too many runs.
class ChangedElements : public FunctionPass {
public:
  static char ID;
  ChangedElements() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AAResultsWrapperPass>();
    AU.setPreservesCFG();
  }
};

/// Elements First to End - 1.
struct Run {
  unsigned First, End;
};
} // namespace

char ChangedElements::ID;
INITIALIZE_PASS_BEGIN(ChangedElements, "kgpu-changed-elements",
                      "Store the elements that change", false, false)
INITIALIZE_PASS_DEPENDENCY(AAResultsWrapperPass)
INITIALIZE_PASS_END(ChangedElements, "kgpu-changed-elements",
                    "Store the elements that change", false, false)

FunctionPass *llvm::createChangedElementsPass() { return new ChangedElements; }

/// Where element \p N of \p V comes from: the load whose element of the same
/// number it is, undef where it may be anything, or null.
static const Value *findSource(const Value *V, unsigned N) {
  // The element's number within V, which shuffles change, while N remains its number in the stored
  // vector.
  unsigned Now = N;
  while (true) {
    if (const auto *Insert = dyn_cast<InsertElementInst>(V)) {
      const auto *Place = dyn_cast<ConstantInt>(Insert->getOperand(2));
      // An insert at a variable index may hit the element, and one at Now replaces it. Any other
      // leaves it alone, so the walk goes on with the vector below.
      if (!Place || Place->getZExtValue() == Now)
        return nullptr;
      V = Insert->getOperand(0);
    } else if (const auto *Shuffle = dyn_cast<ShuffleVectorInst>(V)) {
      const int From = Shuffle->getMaskValue(Now);
      const unsigned Count =
          cast<FixedVectorType>(Shuffle->getOperand(0)->getType())
              ->getNumElements();
      if (From < 0)
        return UndefValue::get(V->getType());
      // Mask values count through both operands: with four elements each, 5 is element 1 of the
      // second, since 5 >= 4 and 5 % 4 = 1.
      V = Shuffle->getOperand(unsigned(From) >= Count);
      Now = unsigned(From) % Count;
    } else {
      // A loaded element that a shuffle has moved differs from what memory holds at its new place,
      // hence the comparison with N.
      return isa<UndefValue>(V) || (isa<LoadInst>(V) && Now == N) ? V : nullptr;
    }
  }
}

/// Whether memory still holds what \p Load read there when \p Store comes.
static bool isStillThere(const LoadInst &Load, const StoreInst &Store,
                         AAResults &AA) {
  constexpr unsigned FarApart = 100;
  // With the same pointer and element type, element N has the same address in both, even if the
  // vectors differ in length.
  if (!Load.isSimple() || Load.getParent() != Store.getParent() ||
      Load.getType()->getScalarType() !=
          Store.getValueOperand()->getType()->getScalarType() ||
      Load.getPointerOperand()->stripPointerCasts() !=
          Store.getPointerOperand()->stripPointerCasts())
    return false;
  unsigned Distance = 0;
  // Looks at the whole stored vector, so a write to any part of it in between counts. More than
  // 100 instructions in between end the walk, which bounds its cost.
  for (const Instruction *I = Load.getNextNonDebugInstruction(); I != &Store;
       I = I->getNextNonDebugInstruction())
    if (!I || ++Distance > FarApart ||
        (I->mayWriteToMemory() &&
         isModSet(AA.getModRefInfo(I, MemoryLocation::get(&Store)))))
      return false;
  return true;
}

/// The runs of elements that change; all of them if none is known to stay.
static SmallVector<Run, 4> findChanges(const StoreInst &Store, unsigned Count,
                                       AAResults &AA) {
  SmallVector<Run, 4> Changes;
  // The last load that passed isStillThere(), so that its further elements needn't repeat the
  // walk.
  const LoadInst *Known = nullptr;
  for (unsigned N = 0; N != Count; ++N) {
    const Value *Source = findSource(Store.getValueOperand(), N);
    const auto *Load = dyn_cast_or_null<LoadInst>(Source);
    // Undef elements aren't stored, but they end a run as unchanged ones do. If elements 0 and 2
    // are new, 1 is undef and 3 is loaded, the runs are {0, 1} and {2, 3}.
    if (Load && (Load == Known || isStillThere(*Load, Store, AA)))
      Known = Load;
    else if (Source && isa<UndefValue>(Source))
      continue;
    else if (!Changes.empty() && Changes.back().End == N)
      ++Changes.back().End;
    else
      Changes.push_back({N, N + 1});
  }
  return Known ? Changes : SmallVector<Run, 4>{{0, Count}};
}

static void storeRun(StoreInst &Store, Run Elements, uint64_t Size) {
  IRBuilder<> B(&Store);
  Value *Vector = Store.getValueOperand();
  // The run {1, 3} gives the mask <1, 2>. A single element is stored as a scalar, not as a vector
  // of one.
  SmallVector<int, 16> Mask(Elements.End - Elements.First);
  std::iota(Mask.begin(), Mask.end(), Elements.First);
  Value *Part = Mask.size() == 1
                    ? B.CreateExtractElement(Vector, Elements.First)
                    : B.CreateShuffleVector(Vector, Mask);
  const unsigned Space = Store.getPointerAddressSpace();
  Type *Element = Vector->getType()->getScalarType();
  Value *Place = B.CreateConstInBoundsGEP1_32(
      Element,
      B.CreateBitCast(Store.getPointerOperand(), Element->getPointerTo(Space)),
      Elements.First);
  // The offset limits the alignment: in a vector of floats aligned to 16, a run from element 2
  // starts at byte 8 and is aligned to 8, one from element 1 only to 4.
  StoreInst *New = B.CreateAlignedStore(
      Part, B.CreateBitCast(Place, Part->getType()->getPointerTo(Space)),
      commonAlignment(Store.getAlign(), Elements.First * Size));
  New->setAAMetadata(Store.getAAMetadata());
}

static bool narrow(StoreInst &Store, const DataLayout &Layout, AAResults &AA) {
  // One access stores a whole vector.
  constexpr unsigned MostStores = 2;
  const auto *Type =
      dyn_cast<FixedVectorType>(Store.getValueOperand()->getType());
  if (!Type || !Store.isSimple())
    return false;
  const unsigned Count = Type->getNumElements();
  const uint64_t Bits = Layout.getTypeSizeInBits(Type->getElementType()),
                 Size = Layout.getTypeAllocSize(Type->getElementType());
  const SmallVector<Run, 4> Changes = findChanges(Store, Count, AA);
  // Elements must fill their bytes, which an i1 doesn't, so that they lie Size apart in memory.
  // Having no runs passes: the store would only write back what is there, and goes without a
  // replacement.
  if (Bits != 8 * Size || Changes.size() > MostStores ||
      (Changes.size() == 1 && Changes[0].End - Changes[0].First == Count))
    return false;
  for (const Run Elements : Changes)
    storeRun(Store, Elements, Size);
  // Fetched before the store is erased. New stores still use the vector through their extract or
  // shuffle, so it is only deleted if there were no runs.
  Value *Vector = Store.getValueOperand();
  Store.eraseFromParent();
  RecursivelyDeleteTriviallyDeadInstructions(Vector);
  return true;
}

bool ChangedElements::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  AAResults &AA = getAnalysis<AAResultsWrapperPass>().getAAResults();
  const DataLayout &Layout = F.getParent()->getDataLayout();
  // Gathered first because narrow() erases stores and inserts others. Its cleanup removes no
  // further stores, as these are never trivially dead, so the pointers stay valid.
  SmallVector<StoreInst *, 16> Stores;
  // In blocks that nothing reaches, an instruction may be its own operand.
  for (BasicBlock *Block : depth_first(&F))
    for (Instruction &I : *Block)
      if (auto *Store = dyn_cast<StoreInst>(&I))
        Stores.push_back(Store);
  bool Changed = false;
  for (StoreInst *Store : Stores)
    Changed |= narrow(*Store, Layout, AA);
  return Changed;
}
