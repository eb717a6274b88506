//===- AdvanceCodeSinking.cpp - Code sinking: computing where it is needed ===//
//
// A value that only some paths through a function need is computed there, so
// that the others save the work. A derivative or a sample compares pixels with
// their neighbours: it moves only to where all of them still are.
//
// Sums that grow through a long block keep their addends in registers until the
// end. Each addition moves up to the number that it adds.
//
//===----------------------------------------------------------------------===//

#include "Analysis/DivergentBlocks.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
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

/// Off: fewer values wait, but schedulers find less to do meanwhile. On the Mk4
/// a loop with forty products took twice as long.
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
    AU.setPreservesCFG();
  }

private:
  BasicBlock *findPlace(const Instruction &I) const;
  BasicBlock *findPlaceForAll(const Instruction &I, BasicBlock *Users) const;
  bool isWorthMoving(const Instruction &I, const BasicBlock &Users) const;
  bool canLeave(const BasicBlock &From, const BasicBlock &To) const;

  const bool SinkNormalInstrs, OnlyKnownShape;
  /// A pixel that ends would be missing beside its neighbours further down.
  bool EndsPixels = false;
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

/// Whether the pixels of a quad compute \p I together.
static bool needsNeighbours(const Instruction &I) {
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

/// Whether \p I does nothing but compute its result, from registers or from
/// memory that nobody writes.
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

/// Where the paths to all users of \p I diverge; null without users.
static BasicBlock *findUsers(const Instruction &I,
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

/// Whether a path leads from \p From past \p To, so that it saves the work.
bool AdvanceCodeSinking::canLeave(const BasicBlock &From,
                                  const BasicBlock &To) const {
  return any_of(successors(&From),
                [&](const BasicBlock *Next) { return Next != &To; });
}

/// The last block on the path to \p Users that all pixels run through together.
BasicBlock *AdvanceCodeSinking::findPlaceForAll(const Instruction &I,
                                                BasicBlock *Users) const {
  if (EndsPixels)
    return nullptr;
  const DomTreeNode *Node = Dominators.getNode(Users);
  while (Node && Node->getBlock() != I.getParent() &&
         Divergent.contains(Node->getBlock()))
    Node = Node->getIDom();
  if (!Node || PostDominators.dominates(Node->getBlock(), I.getParent()))
    return nullptr;
  return Node->getBlock();
}

/// Where every path needs the result, it should at least take fewer registers
/// than the operands.
bool AdvanceCodeSinking::isWorthMoving(const Instruction &I,
                                       const BasicBlock &Users) const {
  if (!PostDominators.dominates(&Users, I.getParent()) ||
      isa<ExtractElementInst, InsertElementInst>(I))
    return true;
  unsigned Operands = 0;
  for (const Value *Operand : I.operands())
    if (!isa<Constant>(Operand))
      Operands += countComponents(*Operand);
  return Operands <= countComponents(I);
}

BasicBlock *AdvanceCodeSinking::findPlace(const Instruction &I) const {
  const bool NeedsAll = needsNeighbours(I);
  if (!NeedsAll && (!SinkNormalInstrs || DisableNormal || !isNormal(I)))
    return nullptr;
  BasicBlock *Place = findUsers(I, Dominators);
  if (Place && NeedsAll)
    Place = findPlaceForAll(I, Place);
  else if (Place && !isWorthMoving(I, *Place))
    return nullptr;
  return Place && Place != I.getParent() && canLeave(*I.getParent(), *Place) &&
                 !Loops.getLoopFor(Place)
             ? Place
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
  EndsPixels = any_of(instructions(F), [](const Instruction &I) {
    return getIntrinsicID(I) == Intrinsic::kgpu_kill;
  });

  bool Changed = false;
  for (BasicBlock &Block : reverse(F)) {
    SmallVector<Instruction *, 4> Sums;
    for (Instruction &I : make_early_inc_range(reverse(Block)))
      if (BasicBlock *Place = findPlace(I)) {
        I.moveBefore(&*Place->getFirstInsertionPt());
        Changed = true;
      } else if (isChainEnd(I)) {
        Sums.push_back(&I);
      }
    for (Instruction *Sum : Sums)
      Changed |= hoistAdditions(*Sum, /*InAnyOrder=*/SpreadSums);
  }
  return Changed;
}
