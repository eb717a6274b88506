//===- MetadataLICM.cpp - Loop-invariant code motion that keeps metadata --===//
//
// Hoists loop-invariant instructions to the preheader. LLVM's LICM may drop
// their metadata, which can specify the constant registers that loads access.
// This pass keeps it.
//
// Also removes dead induction variables.
//
// Without this, a few real kernels run 10 to 20 % longer; most don't change.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/LoopIterator.h"
#include "llvm/Analysis/ValueTracking.h"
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
    AU.addRequired<LoopInfoWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
};
} // namespace

char MetadataLICM::ID;
INITIALIZE_PASS(MetadataLICM, "kgpu-metadata-licm",
                "Loop-invariant code motion that keeps metadata", false, false)

FunctionPass *llvm::createMetadataLICMPass() { return new MetadataLICM; }

/// Whether \p I loads from constant registers, and the module has no kernel
/// that writes to them.
static bool isInvariantLoad(const Instruction &I) {
  const auto *Load = dyn_cast<LoadInst>(&I);
  return Load && Load->isSimple() &&
         Load->getPointerAddressSpace() == CONSTANT_FILE_ADDR_SPACE &&
         !I.getModule()->getNamedMetadata(KGPU::Mark::WritesConstants);
}

/// Whether \p I can be executed more or less often: it has no effect but its
/// result, which only depends on its operands.
static bool isPure(const Instruction &I) {
  const auto *Call = dyn_cast<CallBase>(&I);
  return !isa<PHINode>(I) && !isa<AllocaInst>(I) && !I.isTerminator() &&
         !I.mayHaveSideEffects() &&
         (!I.mayReadFromMemory() || isInvariantLoad(I)) &&
         !(Call && Call->isConvergent());
}

/// Returns \p Phi with all its direct and indirect users if they are dead: none
/// is a terminator or has side effects. Returns nothing otherwise.
static SmallVector<Instruction *, 16> findDeadUsers(PHINode &Phi) {
  constexpr unsigned MaxUsers = 16;
  SmallSetVector<Instruction *, MaxUsers> Users;
  Users.insert(&Phi);
  for (unsigned N = 0; N != Users.size(); ++N) {
    if (N == MaxUsers || Users[N]->isTerminator() ||
        Users[N]->mayHaveSideEffects())
      return {};
    for (User *U : Users[N]->users())
      Users.insert(cast<Instruction>(U));
  }
  return {Users.begin(), Users.end()};
}

/// Removes induction variables that others have replaced. Their users have to
/// be removed at the same time: PHIs that use each other would remain
/// otherwise, or loads between them would lose their address.
static bool removeDeadInductions(BasicBlock &Header) {
  SmallSetVector<Instruction *, 16> Dead;
  for (PHINode &Phi : Header.phis())
    for (Instruction *I : findDeadUsers(Phi))
      Dead.insert(I);
  for (Instruction *I : Dead)
    I->replaceAllUsesWith(UndefValue::get(I->getType()));
  SmallVector<WeakTrackingVH, 16> Unused(Dead.begin(), Dead.end());
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  return !Dead.empty();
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

bool MetadataLICM::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  const SmallVector<Loop *, 4> OuterFirst = Loops.getLoopsInPreorder();
  bool Changed = false;
  // Instructions from inner loops may be invariant in the outer ones, too.
  for (Loop *L : llvm::reverse(OuterFirst)) {
    Changed |= removeDeadInductions(*L->getHeader());
    if (!L->getLoopPreheader())
      continue;
    LoopBlocksRPO Order(L);
    Order.perform(&Loops);
    Changed |= hoistInvariants(*L, Order);
  }
  return Changed;
}
