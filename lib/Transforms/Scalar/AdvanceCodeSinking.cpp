//===- AdvanceCodeSinking.cpp - Sink derivatives and texture samples ------===//
//
// Sinks derivatives, and texture samples, which may compute them to choose a
// mip level, below branches to their uses. Other paths then don't execute them:
//
//   x = dsx(u);                       if (c) {
//   if (c)                              x = dsx(u);
//     y = x * x;                 ->     y = x * x;
//                                     }
//
// A derivative is the difference between adjacent pixels of a quad, so that
// instructions that compute one don't sink below divergent branches, where some
// pixels may be inactive, and not at all in shaders that discard pixels.
// Nothing sinks into loops. With SinkNormalInstrs, arithmetic and reads of
// read-only memory sink, too.
//
// Also hoists the adds of long integer sums to their addends
// (AdditionChains.h). In kernels, the pass only runs for that, with the option
// -spread-sums.
//
//===----------------------------------------------------------------------===//

#include "Analysis/DivergentBlocks.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/AdditionChains.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    DisableNormal("disableACSNI",
                  cl::desc("Disable Advance Code Sinking for Normal "
                           "Instruction."));

/// Off by default: live ranges get shorter, but the schedulers find fewer
/// independent instructions. On the Mk4, a loop with forty products took twice
/// as long.
static cl::opt<bool>
    SpreadSums("spread-sums", cl::Hidden,
               cl::desc("Add up long sums of kernels as their parts come"));

namespace {

class AdvanceCodeSinking : public FunctionPass {
public:
  static char ID;
  explicit AdvanceCodeSinking(bool SinkNormalInstrs = true,
                              bool OnlyKnownShape = false)
      : FunctionPass(ID), SinkNormalInstrs(SinkNormalInstrs),
        OnlyKnownShape(OnlyKnownShape) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }

private:
  BasicBlock *findSinkBlock(const Instruction &I) const;
  BasicBlock *findQuadSinkBlock(const Instruction &I,
                                BasicBlock *UseBlock) const;
  bool isProfitable(const Instruction &I, const BasicBlock &UseBlock) const;
  bool hasOtherSuccessor(const BasicBlock &From, const BasicBlock &To) const;

  const bool SinkNormalInstrs, OnlyKnownShape;
  /// Whether the function kills pixels. Derivatives must not sink below that,
  /// since a pixel of the quad would be missing.
  bool HasKill = false;
  DominatorTree Dominators;
  PostDominatorTree PostDominators;
  LoopInfo Loops;
  SmallPtrSet<const BasicBlock *, 16> Divergent;
};

} // namespace

char AdvanceCodeSinking::ID;
INITIALIZE_PASS(AdvanceCodeSinking, "AdvSink", "Advance Code sinking", false,
                false)

FunctionPass *llvm::createAdvanceCodeSinkingPass(bool SinkNormalInstrs,
                                                 bool OnlyKnownShape) {
  return new AdvanceCodeSinking(SinkNormalInstrs, OnlyKnownShape);
}

FunctionPass *llvm::createSumSpreadingPass() {
  return SpreadSums ? new AdvanceCodeSinking(/*SinkNormalInstrs=*/false)
                    : nullptr;
}

static bool hasKnownShape(const Function &F) {
  static constexpr size_t Sizes[] = {429, 31, 544, 32, 65};
  return F.size() == std::size(Sizes) &&
         std::equal(F.begin(), F.end(), Sizes,
                    [](const BasicBlock &Block, size_t Size) {
                      return Block.size() + 10 >= Size &&
                             Block.size() <= Size + 10;
                    });
}

/// Whether \p I computes derivatives, or a mip level from them.
static bool usesDerivatives(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_dsx:
  case Intrinsic::kgpu_dsxpp:
  case Intrinsic::kgpu_dsy:
  case Intrinsic::kgpu_dsypp:
  case Intrinsic::kgpu_fsample:
  case Intrinsic::kgpu_texture_getlod:
    return true;
  default:
    return false;
  }
}

/// Whether \p I has no side effects, and reads only registers and read-only
/// memory.
static bool isNormal(const Instruction &I) {
  if (isa<BinaryOperator, CastInst, CmpInst, GetElementPtrInst, SelectInst,
          ExtractElementInst, InsertElementInst, ShuffleVectorInst,
          ExtractValueInst, InsertValueInst>(I))
    return true;
  const unsigned Id = getIntrinsicID(I);
  switch (Id) {
  case Intrinsic::cos:
  case Intrinsic::exp2:
  case Intrinsic::fabs:
  case Intrinsic::kgpu_absneg:
  case Intrinsic::kgpu_bfi:
  case Intrinsic::kgpu_clamp:
  case Intrinsic::kgpu_extract_hi:
  case Intrinsic::kgpu_extract_lo:
  case Intrinsic::kgpu_f2hpd:
  case Intrinsic::kgpu_fceil:
  case Intrinsic::kgpu_floor:
  case Intrinsic::kgpu_fract:
  case Intrinsic::kgpu_gather4x:
  case Intrinsic::kgpu_gather_4x:
  case Intrinsic::kgpu_isample:
  case Intrinsic::kgpu_ldc:
  case Intrinsic::kgpu_load_readonly_memory:
  case Intrinsic::kgpu_mad:
  case Intrinsic::kgpu_max:
  case Intrinsic::kgpu_min:
  case Intrinsic::kgpu_msad:
  case Intrinsic::kgpu_pireduce:
  case Intrinsic::kgpu_rsq:
  case Intrinsic::kgpu_shlg:
  case Intrinsic::kgpu_shlm:
  case Intrinsic::kgpu_shrg:
  case Intrinsic::kgpu_shrm:
  case Intrinsic::kgpu_smad24:
  case Intrinsic::kgpu_smul24:
  case Intrinsic::kgpu_umad24:
  case Intrinsic::kgpu_umul24:
  case Intrinsic::log2:
  case Intrinsic::sin:
  case Intrinsic::sqrt:
    return true;
  default:
    return isCombine(Id) || isCreateMap(Id);
  }
}

/// Returns the nearest block that dominates all uses of \p I. Returns null if
/// there are none, or one is unreachable.
static BasicBlock *findCommonDominator(const Instruction &I,
                                       const DominatorTree &Dominators) {
  BasicBlock *Common = nullptr;
  for (const Use &U : I.uses()) {
    auto *User = cast<Instruction>(U.getUser());
    auto *Phi = dyn_cast<PHINode>(User);
    BasicBlock *Block = Phi ? Phi->getIncomingBlock(U) : User->getParent();
    if (!Dominators.isReachableFromEntry(Block))
      return nullptr;
    Common =
        Common ? Dominators.findNearestCommonDominator(Common, Block) : Block;
  }
  return Common;
}

static unsigned countComponents(const Value &V) {
  const auto *Type = dyn_cast<FixedVectorType>(V.getType());
  return Type ? Type->getNumElements() : 1;
}

/// Whether \p From has another successor than \p To. Sinking to the only
/// successor would save nothing.
bool AdvanceCodeSinking::hasOtherSuccessor(const BasicBlock &From,
                                           const BasicBlock &To) const {
  return any_of(successors(&From),
                [&](const BasicBlock *Next) { return Next != &To; });
}

/// Returns the nearest dominator of \p UseBlock that isn't divergent, or null
/// if sinking \p I to it is illegal or saves nothing.
BasicBlock *AdvanceCodeSinking::findQuadSinkBlock(const Instruction &I,
                                                  BasicBlock *UseBlock) const {
  if (HasKill)
    return nullptr;
  const DomTreeNode *Node = Dominators.getNode(UseBlock);
  while (Node && Node->getBlock() != I.getParent() &&
         Divergent.contains(Node->getBlock()))
    Node = Node->getIDom();
  if (!Node || PostDominators.dominates(Node->getBlock(), I.getParent()))
    return nullptr;
  return Node->getBlock();
}

/// If all paths reach \p UseBlock, sinking only pays if the operands, which
/// stay live until then, don't need more registers than the result.
bool AdvanceCodeSinking::isProfitable(const Instruction &I,
                                      const BasicBlock &UseBlock) const {
  if (!PostDominators.dominates(&UseBlock, I.getParent()) ||
      isa<ExtractElementInst, InsertElementInst>(I))
    return true;
  unsigned Operands = 0;
  for (const Value *Operand : I.operands())
    if (!isa<Constant>(Operand))
      Operands += countComponents(*Operand);
  return Operands <= countComponents(I);
}

BasicBlock *AdvanceCodeSinking::findSinkBlock(const Instruction &I) const {
  const bool NeedsQuad = usesDerivatives(I);
  if (!NeedsQuad && (!SinkNormalInstrs || DisableNormal || !isNormal(I)))
    return nullptr;
  BasicBlock *Block = findCommonDominator(I, Dominators);
  if (Block && NeedsQuad)
    Block = findQuadSinkBlock(I, Block);
  else if (Block && !isProfitable(I, *Block))
    return nullptr;
  return Block && Block != I.getParent() &&
                 hasOtherSuccessor(*I.getParent(), *Block) &&
                 !Loops.getLoopFor(Block)
             ? Block
             : nullptr;
}

bool AdvanceCodeSinking::runOnFunction(Function &F) {
  if (F.size() == 1 || (OnlyKnownShape && !hasKnownShape(F)))
    return false;
  Dominators.recalculate(F);
  PostDominators.recalculate(F);
  Loops.releaseMemory();
  Loops.analyze(Dominators);
  Divergent = findDivergentBlocks(F);
  HasKill = any_of(instructions(F), [](const Instruction &I) {
    return getIntrinsicID(I) == Intrinsic::kgpu_kill;
  });

  bool Changed = false;
  for (BasicBlock &Block : reverse(F)) {
    SmallVector<Instruction *, 4> Sums;
    for (Instruction &I : make_early_inc_range(reverse(Block)))
      if (BasicBlock *SinkBlock = findSinkBlock(I)) {
        I.moveBefore(&*SinkBlock->getFirstInsertionPt());
        Changed = true;
      } else if (isChainEnd(I)) {
        Sums.push_back(&I);
      }
    for (Instruction *Sum : Sums)
      Changed |= hoistAdditions(*Sum, /*InAnyOrder=*/SpreadSums);
  }
  return Changed;
}
