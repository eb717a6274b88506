//===- MetadataLICM.cpp - Loop-invariant code moves in front of loops -----===//
//
// LLVM's own pass strips the metadata of what it moves, but here loads say in
// theirs which constant registers they read.
//
// Without this, few real kernels take longer, the worst by 10 to 20 %.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/LoopIterator.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/InitializePasses.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace {
class MetadataLICM : public FunctionPass {
public:
  static char ID;
  MetadataLICM() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.setPreservesCFG();
  }
};
} // namespace

char MetadataLICM::ID;
INITIALIZE_PASS(MetadataLICM, "kgpu-metadata-licm", "Invariants of loops",
                false, false)

FunctionPass *llvm::createMetadataLICMPass() { return new MetadataLICM; }

/// Kernels only write to these when they copy whole rows there.
static bool readsConstantRegisters(const Instruction &I) {
  const auto *Load = dyn_cast<LoadInst>(&I);
  return Load && Load->isSimple() &&
         Load->getPointerAddressSpace() == CONSTANT_FILE_ADDR_SPACE &&
         !I.getModule()->getNamedMetadata(KGPU::Mark::WritesConstants);
}

/// Whether it does not matter how often \p I runs.
static bool isPure(const Instruction &I) {
  const auto *Call = dyn_cast<CallBase>(&I);
  return !isa<PHINode>(I) && !isa<AllocaInst>(I) && !I.isTerminator() &&
         !I.mayHaveSideEffects() &&
         (!I.mayReadFromMemory() || readsConstantRegisters(I)) &&
         !(Call && Call->isConvergent());
}

/// What reads \p Counter and in the end only computes its next value, with the
/// counter itself. Empty if anything else does.
static SmallVector<Instruction *, 16> findIdleReaders(PHINode &Counter) {
  constexpr unsigned Many = 16;
  SmallSetVector<Instruction *, Many> Readers;
  Readers.insert(&Counter);
  for (unsigned N = 0; N != Readers.size(); ++N) {
    if (N == Many || Readers[N]->isTerminator() ||
        Readers[N]->mayHaveSideEffects())
      return {};
    for (User *U : Readers[N]->users())
      Readers.insert(cast<Instruction>(U));
  }
  return {Readers.begin(), Readers.end()};
}

/// Others have taken their place. Their readers go with them: phis that read
/// each other would stay, and loads between them without an address.
static bool removeUnreadCounters(BasicBlock &Header) {
  SmallSetVector<Instruction *, 16> Idle;
  for (PHINode &Counter : Header.phis())
    for (Instruction *I : findIdleReaders(Counter))
      Idle.insert(I);
  for (Instruction *I : Idle)
    I->replaceAllUsesWith(UndefValue::get(I->getType()));
  SmallVector<WeakTrackingVH, 16> Unused(Idle.begin(), Idle.end());
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  return !Idle.empty();
}

static bool hoistInvariants(const Loop &L, const LoopBlocksRPO &Order) {
  bool Changed = false;
  Instruction *End = L.getLoopPreheader()->getTerminator();
  for (BasicBlock *Block : Order)
    for (Instruction &I : make_early_inc_range(*Block))
      if (L.hasLoopInvariantOperands(&I) && isPure(I) &&
          (Block == L.getHeader() || isSafeToSpeculativelyExecute(&I))) {
        I.moveBefore(End);
        Changed = true;
      }
  return Changed;
}

/// Moves what only the code behind the loop reads there.
static bool sinkResults(const Loop &L, const LoopBlocksRPO &Order,
                        const DominatorTree &Dominators) {
  BasicBlock *Behind = L.getUniqueExitBlock();
  if (!Behind)
    return false;
  bool Changed = false;
  for (BasicBlock *Block : llvm::reverse(Order)) {
    if (!Dominators.dominates(Block, Behind))
      continue;
    for (Instruction &I : make_early_inc_range(llvm::reverse(*Block)))
      if (!I.use_empty() && isPure(I) && all_of(I.users(), [&](User *U) {
            auto *Reader = cast<Instruction>(U);
            return !L.contains(Reader) &&
                   !(isa<PHINode>(Reader) && Reader->getParent() == Behind);
          })) {
        I.moveBefore(&*Behind->getFirstInsertionPt());
        Changed = true;
      }
  }
  return Changed;
}

bool MetadataLICM::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  const DominatorTree &Dominators =
      getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  const SmallVector<Loop *, 4> OuterFirst = Loops.getLoopsInPreorder();
  bool Changed = false;
  // What inner loops let go may leave the outer ones, too.
  for (Loop *L : llvm::reverse(OuterFirst)) {
    Changed |= removeUnreadCounters(*L->getHeader());
    if (!L->getLoopPreheader())
      continue;
    LoopBlocksRPO Order(L);
    Order.perform(&Loops);
    Changed |= hoistInvariants(*L, Order);
    Changed |= sinkResults(*L, Order, Dominators);
  }
  return Changed;
}
