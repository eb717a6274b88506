//===- WidenInductions.cpp - Widen 16-bit induction variables -------------===//
//
// Widens 16-bit induction variables to 32 bits if they can't wrap and the loop
// only extends them, mostly for an index:
//
//   %i = phi i16 [ 0, ... ]                 %i = phi i32 [ 0, ... ]
//   %index = sext i16 %i to i32        =>
//   %p = getelementptr i32, %a, %index      %p = getelementptr i32, %a, %i
//
// That saves the extensions, and shows that the indexes of an unrolled loop
// differ by constants. NarrowInductions also widens induction variables, but
// only in loops whose trip count isn't computable otherwise.
//
// LLVM's IndVarSimplify does the same; ExitValues explains why kernels only use
// it at -O3.
//
// Without this, a dot product with a short as counter takes 15 % longer, and a
// search 8 %, or 23 % with 64-bit pointers.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Support/RegisteredOption.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/LoopPass.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"
#include "llvm/Transforms/Utils/SimplifyIndVar.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class WidenInductions : public LoopPass {
public:
  static char ID;
  WidenInductions() : LoopPass(ID) {}

  bool runOnLoop(Loop *L, LPPassManager &) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    getLoopAnalysisUsage(AU);
  }
};
} // namespace

char WidenInductions::ID;
INITIALIZE_PASS(WidenInductions, "kgpu-widen-inductions",
                "Widen 16-bit induction variables", false, false)

Pass *llvm::createWidenInductionsPass() { return new WidenInductions; }

/// Whether a 16-bit multiplication computes a product of \p Extension: the
/// other factor is extended, too. A 32-bit one takes three instructions.
static bool hasShortProduct(const CastInst &Extension) {
  return any_of(Extension.users(), [&](const User *U) {
    const Value *V;
    return match(U,
                 m_c_Mul(m_Specific(&Extension), m_ZExtOrSExt(m_Value(V)))) &&
           V->getType()->getScalarSizeInBits() <= 16;
  });
}

/// Returns an instruction that extends \p Phi or its next value. Returns null
/// if there is none, or if \p L also computes with the 16-bit value.
static const CastInst *findExtension(const PHINode &Phi, const Loop &L) {
  const auto *Next =
      dyn_cast<BinaryOperator>(Phi.getIncomingValueForBlock(L.getLoopLatch()));
  if (!Phi.getType()->isIntegerTy(16) || !Next)
    return nullptr;
  const CastInst *Result = nullptr;
  const Instruction *const Values[] = {&Phi, Next};
  for (const Instruction *I : Values)
    for (const User *U : I->users()) {
      if (U == &Phi || U == Next || isa<ICmpInst>(U) ||
          !L.contains(cast<Instruction>(U)))
        continue;
      if (!isa<SExtInst, ZExtInst>(U) || hasShortProduct(*cast<CastInst>(U)))
        return nullptr;
      Result = cast<CastInst>(U);
    }
  return Result;
}

bool WidenInductions::runOnLoop(Loop *L, LPPassManager &) {
  if (skipLoop(L) || !L->isLoopSimplifyForm() ||
      !KGPU::getRegisteredOption<bool>("indvars-widen-indvars"))
    return false;
  SmallVector<WideIVInfo, 2> Found;
  for (PHINode &Phi : L->getHeader()->phis())
    if (const CastInst *Extension = findExtension(Phi, *L))
      Found.push_back(
          {&Phi, Type::getInt32Ty(Phi.getContext()), isa<SExtInst>(Extension)});
  if (Found.empty())
    return false;
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  SCEVExpander Expander(SE, L->getHeader()->getModule()->getDataLayout(),
                        "wide");
  Expander.disableCanonicalMode();
  SmallVector<WeakTrackingVH, 16> Dead;
  bool Changed = false;
  for (const WideIVInfo &Wide : Found) {
    unsigned NumExtensions, NumWidened;
    Changed |= createWideIV(Wide, &Loops, &SE, Expander, &DT, Dead,
                            NumExtensions, NumWidened, /*HasGuards=*/false,
                            /*UsePostIncrementRanges=*/true) != nullptr;
  }
  Expander.clear();
  Changed |= RecursivelyDeleteTriviallyDeadInstructionsPermissive(Dead);
  if (!Changed)
    return false;
  // Most narrow variables are only used by themselves now.
  DeleteDeadPHIs(L->getHeader());
  // Otherwise, the unroller would count iterations in 16 bits, with a second
  // variable.
  SE.forgetLoop(L);
  return true;
}
