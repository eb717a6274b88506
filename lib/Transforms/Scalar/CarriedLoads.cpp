//===- CarriedLoads.cpp - What an earlier iteration has read --------------===//

#include "Transforms/Scalar/CarriedLoads.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace {

// Replaces the load of a[m] in the header of an innermost loop by a PHI, where m is a header PHI
// whose next value comes from selects. Each load of the header becomes an ElementLoad, and a
// Carrier checks that the selects can only yield m itself or an index whose element this iteration
// has loaded, and that the loop doesn't write there. All checks come before the first change, so
// that a refused load leaves the loop as it was. Blocks and branches stay, which keeps the
// dominator tree and the loops valid throughout.
class CarriedLoads : public FunctionPass {
public:
  static char ID;
  CarriedLoads() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
  }
};

/// A load of one element of an array, whose number may have to be extended.
struct ElementLoad {
  explicit ElementLoad(LoadInst &Load);

  LoadInst &Load;
  /// Null for other loads.
  GEPOperator *Address;
  // The cast between index and address, null if there is none. Stripping it lets Index be the PHI
  // itself: for sext i32 %m to i64, Extension is the sext and Index is %m.
  CastInst *Extension = nullptr;
  Value *Index = nullptr;

  /// Whether \p Other reads the same element if it has the same index.
  bool isLike(const ElementLoad &Other) const;
  /// Reads element \p Of at the end of \p Block.
  Value *readAnother(Value *Of, BasicBlock &Block) const;
};

/// The number that a loop reads again.
class Carrier {
public:
  Carrier(const Loop &L, const ElementLoad &Read, const DominatorTree &DT);

  /// False if the next iteration needs an element that this one hasn't read, or
  /// that may have changed.
  bool carry();

private:
  /// What the loop has read at element \p Index; null if nothing.
  LoadInst *findLoad(const Value *Index) const;
  bool isKnown(const Value *Index, unsigned Depth = 0) const;
  Value *getNumber(Value *Index);

  const Loop &L;
  const ElementLoad &Read;
  const DominatorTree &DT;
  // The header's PHI of the index, null if the index is anything else, and the new PHI of the
  // element there, null until carry() creates it.
  PHINode *Place, *Number = nullptr;
};

} // namespace

char CarriedLoads::ID;
INITIALIZE_PASS_BEGIN(CarriedLoads, "kgpu-carried-loads",
                      "What an earlier iteration has read", true, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(CarriedLoads, "kgpu-carried-loads",
                    "What an earlier iteration has read", true, false)

FunctionPass *llvm::createCarriedLoadsPass() { return new CarriedLoads; }

ElementLoad::ElementLoad(LoadInst &Load)
    : Load(Load), Address(dyn_cast<GEPOperator>(Load.getPointerOperand())) {
  // Volatile and atomic loads must stay. Index remains null here, so Address has to be tested
  // before a Carrier is made from this.
  if (!Load.isSimple() || !Address || Address->getNumIndices() != 1) {
    Address = nullptr;
    return;
  }
  Index = Address->getOperand(1);
  Extension = dyn_cast<CastInst>(Index);
  if (Extension)
    Index = Extension->getOperand(0);
}

/// Whether both make the same of \p Index, which is what \p B extends.
static bool extendAlike(const CastInst *A, const CastInst *B,
                        const Value &Index, const DataLayout &DL) {
  if (!A || !B)
    return A == B;
  // Both extensions agree unless the top bit is set: as i64, an i32 5 is 5 either way, but -1
  // becomes -1 or 4294967295.
  return A->getOpcode() == B->getOpcode() ||
         (isa<SExtInst, ZExtInst>(A) && isa<SExtInst, ZExtInst>(B) &&
          isKnownNonNegative(&Index, DL));
}

// Compares all but the index, which findLoad() matches. The types of the extended indices have to
// agree, because extendAlike() only looks at opcodes.
bool ElementLoad::isLike(const ElementLoad &Other) const {
  return Address && Other.Address &&
         Address->getPointerOperand() == Other.Address->getPointerOperand() &&
         Address->getSourceElementType() ==
             Other.Address->getSourceElementType() &&
         Load.getType() == Other.Load.getType() &&
         Address->getOperand(1)->getType() ==
             Other.Address->getOperand(1)->getType() &&
         extendAlike(Extension, Other.Extension, *Other.Index,
                     Load.getModule()->getDataLayout());
}

Value *ElementLoad::readAnother(Value *Of, BasicBlock &Block) const {
  IRBuilder<> B(Block.getTerminator());
  B.SetCurrentDebugLocation(Load.getDebugLoc());
  if (Extension)
    Of = B.CreateCast(Extension->getOpcode(), Of, Extension->getType());
  auto *Element = B.Insert(GetElementPtrInst::Create(
      Address->getSourceElementType(), Address->getPointerOperand(), Of));
  Element->setIsInBounds(Address->isInBounds());
  return B.CreateAlignedLoad(Load.getType(), Element, Load.getAlign());
}

Carrier::Carrier(const Loop &L, const ElementLoad &Read,
                 const DominatorTree &DT)
    : L(L), Read(Read), DT(DT), Place(dyn_cast<PHINode>(Read.Index)) {}

// A block that dominates the latch runs in each iteration that goes round again, so its loads have
// a value at the latch's end. Loads in conditional blocks don't count.
LoadInst *Carrier::findLoad(const Value *Index) const {
  for (BasicBlock *Block : L.blocks())
    if (DT.dominates(Block, L.getLoopLatch()))
      for (Instruction &I : *Block)
        if (auto *Load = dyn_cast<LoadInst>(&I)) {
          const ElementLoad Other(*Load);
          if (Other.Index == Index && Read.isLike(Other))
            return Load;
        }
  return nullptr;
}

bool Carrier::isKnown(const Value *Index, unsigned Depth) const {
  constexpr unsigned MostChoices = 4;
  // Place comes first here and in getNumber(), so that findLoad() never returns the very load that
  // carry() erases.
  if (Index == Place || findLoad(Index))
    return true;
  // The paths may double with each select, so the depth is limited: four nested selects pass, with
  // up to 16 ends, and a fifth fails.
  const auto *Choice = dyn_cast<SelectInst>(Index);
  return Choice && L.contains(Choice) && Depth < MostChoices &&
         isKnown(Choice->getTrueValue(), Depth + 1) &&
         isKnown(Choice->getFalseValue(), Depth + 1);
}

// Repeats the selects of the index with the numbers found there: select(c, i, m) becomes select(c,
// v, Number), where v is the load of a[i]. Index must have passed isKnown(), or the cast below
// fails.
Value *Carrier::getNumber(Value *Index) {
  if (Index == Place)
    return Number;
  if (LoadInst *Load = findLoad(Index))
    return Load;
  auto *Choice = cast<SelectInst>(Index);
  Value *True = getNumber(Choice->getTrueValue()),
        *False = getNumber(Choice->getFalseValue());
  // At the latch's end, all loads from findLoad() are done, and the conditions are available
  // because the PHI takes Next on the edge from there.
  return IRBuilder<>(L.getLoopLatch()->getTerminator())
      .CreateSelect(Choice->getCondition(), True, False);
}

// A generic pointer may point into other spaces, so it is never apart from them.
static bool areApart(unsigned SpaceA, unsigned SpaceB) {
  return SpaceA != SpaceB && SpaceA != GENERIC_ADDR_SPACE &&
         SpaceB != GENERIC_ADDR_SPACE;
}

/// Whether \p L may change what it reads in \p Space, or see what others
/// change.
static bool mayWrite(const Loop &L, unsigned Space) {
  return any_of(L.blocks(), [&](const BasicBlock *Block) {
    return any_of(*Block, [&](const Instruction &I) {
      // Only a plain store to a space apart is let through. Calls, fences and atomics that may
      // write count whatever their space, since they may make changes of other threads visible.
      const auto *Store = dyn_cast<StoreInst>(&I);
      return I.mayWriteToMemory() &&
             !(Store && Store->isSimple() &&
               areApart(Store->getPointerAddressSpace(), Space));
    });
  });
}

bool Carrier::carry() {
  BasicBlock *Before = L.getLoopPreheader(), *Latch = L.getLoopLatch();
  if (!Place || Place->getParent() != L.getHeader())
    return false;
  Value *Next = Place->getIncomingValueForBlock(Latch);
  // An index that merely steps, such as i + 1, is no select and is refused here.
  if (!isa<SelectInst>(Next) || !isKnown(Next) ||
      mayWrite(L, Read.Load.getPointerAddressSpace()))
    return false;
  // Has to exist before getNumber(), which returns it where the index stays. For a = {3, 7, 5} and
  // m = 0 it starts as 3, becomes 7 at i = 1, and stays 7 at i = 2, as 5 > 7 is false.
  Number = PHINode::Create(Read.Load.getType(), 2, "", &L.getHeader()->front());
  // The first iteration is sure to reach the load, so reading its element in the preheader
  // accesses nothing that the loop wouldn't.
  Number->addIncoming(
      Read.readAnother(Place->getIncomingValueForBlock(Before), *Before),
      Before);
  Number->addIncoming(getNumber(Next), Latch);
  Read.Load.replaceAllUsesWith(Number);
  Read.Load.eraseFromParent();
  return true;
}

static bool carryLoads(const Loop &L, const DominatorTree &DT) {
  if (!L.getLoopPreheader() || !L.getLoopLatch())
    return false;
  bool Changed = false;
  // The iterator moves on before carry() erases the current load.
  for (Instruction &I : make_early_inc_range(*L.getHeader())) {
    // The first iteration must come to the load.
    if (!isGuaranteedToTransferExecutionToSuccessor(&I))
      break;
    if (auto *Load = dyn_cast<LoadInst>(&I)) {
      const ElementLoad Read(*Load);
      // The preheader needs the pointer for its own load, so it can't be computed in the loop.
      if (Read.Address && L.isLoopInvariant(Read.Address->getPointerOperand()))
        Changed |= Carrier(L, Read, DT).carry();
    }
  }
  return Changed;
}

bool CarriedLoads::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = false;
  for (const Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (L->isInnermost())
      Changed |= carryLoads(*L, DT);
  return Changed;
}
