//===- CopyLoops.cpp - Loops that copy an array ---------------------------===//

#include "Transforms/Arrays/CopyLoops.h"
#include "Analysis/CostModel.h"
#include "Passes.h"
#include "Transforms/Arrays/ArrayShape.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/LoopPass.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"

using namespace llvm;

namespace {
class CopyLoops : public LoopPass {
public:
  static char ID;
  CopyLoops() : LoopPass(ID) {}

  bool runOnLoop(Loop *L, LPPassManager &) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    getLoopAnalysisUsage(AU);
  }
};

/// A store that fills an array in the iterations of a loop.
class CopyingStore {
public:
  CopyingStore(StoreInst &Store, const Loop &L, ScalarEvolution &SE)
      : Store(Store), L(L), SE(SE), Layout(Store.getModule()->getDataLayout()) {
  }
  bool fillsArray();
  bool readsOnePiece();
  void replaceByCopy();

private:
  const SCEV *getStart(Value &Pointer) const;
  bool isSourceUnchanged() const;

  StoreInst &Store;
  const Loop &L;
  ScalarEvolution &SE;
  const DataLayout &Layout;
  AllocaInst *Array = nullptr;
  LoadInst *Load = nullptr;
  const SCEV *Source = nullptr;
};
} // namespace

char CopyLoops::ID;
INITIALIZE_PASS(CopyLoops, "kgpu-copy-loops", "Make copies of copying loops",
                false, false)

Pass *llvm::createCopyLoopsPass() { return new CopyLoops; }

/// The first of the addresses in \p Pointer, if each iteration has the next
/// one; else null.
const SCEV *CopyingStore::getStart(Value &Pointer) const {
  const auto *Places = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(&Pointer));
  const auto *Step = Places && Places->getLoop() == &L && Places->isAffine()
                         ? dyn_cast<SCEVConstant>(Places->getOperand(1))
                         : nullptr;
  const uint64_t Size =
      Layout.getTypeStoreSize(Store.getValueOperand()->getType());
  return Step && Step->getAPInt() == Size ? Places->getStart() : nullptr;
}

bool CopyingStore::fillsArray() {
  Array = dyn_cast<AllocaInst>(getUnderlyingObject(Store.getPointerOperand()));
  if (!Array || !Store.isSimple() ||
      getStart(*Store.getPointerOperand()) != SE.getSCEV(Array) ||
      SE.getSmallConstantTripCount(&L) *
              Layout.getTypeStoreSize(Store.getValueOperand()->getType()) !=
          Layout.getTypeAllocSize(Array->getAllocatedType()))
    return false;
  KGPU::ArrayShape Shape;
  return Shape.collect(*Array) && Shape.Fills.empty() &&
         all_of(Shape.Accesses, [&](const KGPU::ArrayAccess &Place) {
           return isa<LoadInst>(Place.Access) ? !L.contains(Place.Access)
                                              : Place.Access == &Store;
         });
}

/// Whether all that the loop writes is private, and not what it copies from.
bool CopyingStore::isSourceUnchanged() const {
  const Value *From = getUnderlyingObject(Load->getPointerOperand());
  if (!isa<Argument>(From) && !isIdentifiedObject(From))
    return false;
  return all_of(*L.getHeader(), [&](const Instruction &I) {
    const auto *Write = dyn_cast<StoreInst>(&I);
    const Value *To =
        Write ? getUnderlyingObject(Write->getPointerOperand()) : nullptr;
    return !I.mayWriteToMemory() ||
           (Write && Write->isSimple() && isa<AllocaInst>(To) && To != From);
  });
}

bool CopyingStore::readsOnePiece() {
  Load = dyn_cast<LoadInst>(Store.getValueOperand());
  if (!Load || !Load->isSimple() || !L.contains(Load))
    return false;
  Source = getStart(*Load->getPointerOperand());
  return Source && isSafeToExpand(Source, SE) && isSourceUnchanged();
}

void CopyingStore::replaceByCopy() {
  Instruction *End = L.getLoopPreheader()->getTerminator();
  SCEVExpander Expander(SE, Layout, "copy");
  Value *From =
      Expander.expandCodeFor(Source, Load->getPointerOperandType(), End);
  IRBuilder<>(End).CreateMemCpy(
      Array, Array->getAlign(), From, Load->getAlign(),
      Layout.getTypeAllocSize(Array->getAllocatedType()));
  Store.eraseFromParent();
}

bool CopyLoops::runOnLoop(Loop *L, LPPassManager &) {
  if (skipLoop(L) || L->getNumBlocks() != 1 || !L->isLoopSimplifyForm())
    return false;
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  BasicBlock &Body = *L->getHeader();
  // Others are replaced by their iterations.
  if (uint64_t(SE.getSmallConstantTripCount(L)) * Body.sizeWithoutDebug() <=
      KGPU::FullUnrollThreshold)
    return false;
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(Body))
    if (auto *Store = dyn_cast<StoreInst>(&I)) {
      CopyingStore Copy(*Store, *L, SE);
      if (!Copy.fillsArray() || !Copy.readsOnePiece())
        continue;
      Copy.replaceByCopy();
      Changed = true;
    }
  return Changed;
}
