//===- CopyRuns.cpp - Arrays that are copied one by one -------------------===//

#include "Transforms/Arrays/CopyRuns.h"
#include "Passes.h"
#include "Transforms/Arrays/ArrayShape.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using KGPU::ArrayAccess;

static cl::opt<bool>
    Enable("array-copy-elision", cl::Hidden,
           cl::desc("Read arrays where they were copied from, element by "
                    "element"));
static cl::opt<unsigned> LeastElements("min-temp-array-stores", cl::Hidden,
                                       cl::init(4),
                                       cl::desc("Leave shorter arrays alone"));

namespace {
class CopyRuns : public FunctionPass {
public:
  static char ID;
  CopyRuns() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<DominatorTreeWrapperPass>();
  }
};

/// The stores that fill an array, each with what another one holds there.
class CopyRun {
public:
  explicit CopyRun(AllocaInst &Variable)
      : Variable(Variable), Layout(Variable.getModule()->getDataLayout()) {}
  bool find(const DominatorTree &Tree);
  void join();

private:
  bool addStore(const ArrayAccess &Place);
  bool isUndisturbed() const;

  AllocaInst &Variable;
  const DataLayout &Layout;
  KGPU::ArrayShape Shape;
  SmallVector<StoreInst *, 16> Stores; ///< by their places
  Value *Source = nullptr;
  ArrayAccess Start{nullptr, 0, {}}; ///< of the first element, in the source
  Instruction *First = nullptr, *Last = nullptr;
};
} // namespace

char CopyRuns::ID;
INITIALIZE_PASS(CopyRuns, "kgpu-copy-runs", "Join stores of copied arrays",
                false, false)

FunctionPass *llvm::createCopyRunsPass() {
  return Enable ? new CopyRuns : nullptr;
}

bool CopyRun::addStore(const ArrayAccess &Place) {
  auto *Store = cast<StoreInst>(Place.Access);
  auto *Load = dyn_cast<LoadInst>(Store->getValueOperand());
  const int64_t Size = Layout.getTypeAllocSize(Place.getType());
  if (!Load || !Load->isSimple() || !Place.Variables.empty() ||
      Load->getParent() != Store->getParent() ||
      Place.Constant != Size * int64_t(Stores.size()))
    return false;
  ArrayAccess From{Load, 0, {}};
  Value *Base = KGPU::findBase(Load->getPointerOperand(), From, Layout);
  if (Stores.empty()) {
    Source = Base;
    Start = From;
    First = Load;
    Last = Store;
  } else if (Base != Source ||
             From.Constant != Start.Constant + Place.Constant ||
             From.Variables != Start.Variables ||
             Load->getParent() != First->getParent() ||
             Load->getType() != Stores[0]->getValueOperand()->getType()) {
    return false;
  }
  First = Load->comesBefore(First) ? Load : First;
  Last = Last->comesBefore(Store) ? Store : Last;
  Stores.push_back(Store);
  return true;
}

/// Whether nothing else writes while the run lasts.
bool CopyRun::isUndisturbed() const {
  return none_of(make_range(First->getIterator(), Last->getIterator()),
                 [&](const Instruction &I) {
                   return I.mayWriteToMemory() && !is_contained(Stores, &I);
                 });
}

bool CopyRun::find(const DominatorTree &Tree) {
  if (!Shape.collect(Variable) || !Shape.Fills.empty())
    return false;
  llvm::stable_sort(Shape.Accesses,
                    [](const ArrayAccess &A, const ArrayAccess &B) {
                      return A.Constant < B.Constant;
                    });
  for (const ArrayAccess &Place : Shape.Accesses)
    if (isa<StoreInst>(Place.Access) && !addStore(Place))
      return false;
  if (Stores.size() < LeastElements ||
      Stores.size() * Layout.getTypeAllocSize(
                          Stores[0]->getValueOperand()->getType()) !=
          Layout.getTypeAllocSize(Variable.getAllocatedType()))
    return false;
  return isUndisturbed() &&
         all_of(Shape.Accesses, [&](const ArrayAccess &Place) {
           return isa<StoreInst>(Place.Access) ||
                  Tree.dominates(Last, Place.Access);
         });
}

void CopyRun::join() {
  IRBuilder<> B(Last);
  const auto *Load = cast<LoadInst>(Start.Access);
  B.CreateMemCpy(&Variable, Variable.getAlign(),
                 const_cast<Value *>(Load->getPointerOperand()),
                 Load->getAlign(),
                 Layout.getTypeAllocSize(Variable.getAllocatedType()));
  for (StoreInst *Store : Stores)
    Store->eraseFromParent();
}

bool CopyRuns::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = false;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I)) {
      CopyRun Run(*Variable);
      if (!Run.find(Tree))
        continue;
      Run.join();
      Changed = true;
    }
  return Changed;
}
