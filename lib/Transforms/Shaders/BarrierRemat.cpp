//===- BarrierRemat.cpp - Rematerialise values after barriers -------------===//
//
// All waves of a work-group have to be resident at a barrier: the larger the
// group, the fewer registers each work-item can have. Values that are used
// after a barrier usually stay in registers until then. If too many values are
// live between two barriers, this pass selects some that aren't used there, the
// cheapest first, and recomputes them after a later barrier:
//
//   i = get_local_id(0) + 4;         ...
//   barrier();                       barrier();
//   ... // high pressure        ->   ...
//   barrier();                       barrier();
//   use(i);                          use(get_local_id(0) + 4);
//
// It runs on functions with a large required group size and two or more
// barriers that dominate all returns.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformitySources.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include <map>

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned MinGroupSize = 512;
/// More registers lower occupancy.
static constexpr unsigned MaxRegisters = 32;

/// The instruction before which the value of \p U has to be available.
static const Instruction &getInsertPt(const Use &U) {
  const auto *User = cast<Instruction>(U.getUser());
  const auto *Phi = dyn_cast<PHINode>(User);
  return Phi ? *Phi->getIncomingBlock(U)->getTerminator() : *User;
}

namespace {

/// Splits a function at the barriers that dominate all returns. Part N begins
/// after the Nth barrier.
class BarrierParts {
public:
  BarrierParts(Function &F, const DominatorTree &Tree);

  /// In program order. Barrier N - 1 begins part N.
  ArrayRef<CallInst *> getBarriers() const { return Barriers; }
  unsigned getPart(const Instruction &I) const;
  /// Estimates the peak register pressure of each part: live ranges are
  /// intervals in block order.
  SmallVector<unsigned, 8> getPressure(Function &F) const;

private:
  const DominatorTree &Tree;
  SmallVector<CallInst *, 8> Barriers;
};

class BarrierRemat : public FunctionPass {
public:
  static char ID;
  BarrierRemat() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;
};

/// Clones values with their operands to the start of a part.
class Rematerializer {
public:
  Rematerializer(const BarrierParts &Parts, unsigned Part)
      : Parts(Parts), Part(Part), At(Parts.getBarriers()[Part - 1]) {}

  /// The number of components to recompute for \p I, with its operands. Returns
  /// none if that is impossible.
  Optional<unsigned> getCost(const Instruction &I, unsigned Depth = 0) const;
  void replace(Instruction &I);

private:
  Instruction *clone(Instruction &I);

  const BarrierParts &Parts;
  const unsigned Part;
  Instruction *At; ///< The last clone, or the barrier.
  DenseMap<const Instruction *, Instruction *> Clones;
};

} // namespace

char BarrierRemat::ID;
INITIALIZE_PASS_BEGIN(BarrierRemat, "kgpu-barrier-remat",
                      "Rematerialise values after barriers", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(BarrierRemat, "kgpu-barrier-remat",
                    "Rematerialise values after barriers", false, false)

FunctionPass *llvm::createBarrierRematPass() { return new BarrierRemat; }

//===----------------------------------------------------------------------===//
// Parts of a function
//===----------------------------------------------------------------------===//

BarrierParts::BarrierParts(Function &F, const DominatorTree &Tree)
    : Tree(Tree) {
  SmallVector<const Instruction *, 2> Ends;
  for (const BasicBlock &BB : F)
    if (isa<ReturnInst>(BB.getTerminator()))
      Ends.push_back(BB.getTerminator());
  for (Instruction &I : instructions(F)) {
    const unsigned Id = getIntrinsicID(I);
    if ((Id == Intrinsic::kstr_barrier ||
         Id == Intrinsic::kgpu_work_group_barrier) &&
        !Ends.empty() && all_of(Ends, [&](const Instruction *End) {
          return Tree.dominates(&I, End);
        }))
      Barriers.push_back(cast<CallInst>(&I));
  }
  // Dominators of the same instruction are totally ordered.
  sort(Barriers, [&](const CallInst *A, const CallInst *B) {
    return A != B && Tree.dominates(A, B);
  });
}

unsigned BarrierParts::getPart(const Instruction &I) const {
  return partition_point(Barriers,
                         [&](const CallInst *Barrier) {
                           return Tree.dominates(Barrier, &I);
                         }) -
         Barriers.begin();
}

static unsigned getSize(const Instruction &I) {
  if (const auto *Vector = dyn_cast<FixedVectorType>(I.getType()))
    return Vector->getNumElements();
  return !I.getType()->isVoidTy();
}

SmallVector<unsigned, 8> BarrierParts::getPressure(Function &F) const {
  DenseMap<const Instruction *, unsigned> Indexes;
  for (const Instruction &I : instructions(F))
    Indexes.try_emplace(&I, Indexes.size());
  SmallVector<int, 0> Changes(Indexes.size());
  for (const Instruction &I : instructions(F)) {
    const unsigned Start = Indexes[&I];
    unsigned End = Start;
    for (const Use &U : I.uses())
      End = std::max(End, Indexes[&getInsertPt(U)]);
    Changes[Start] += getSize(I);
    Changes[End] -= getSize(I);
  }
  SmallVector<unsigned, 8> Pressure(Barriers.size() + 1);
  unsigned Live = 0;
  for (const Instruction &I : instructions(F)) {
    Live += Changes[Indexes[&I]];
    unsigned &Max = Pressure[getPart(I)];
    Max = std::max(Max, Live);
  }
  return Pressure;
}

//===----------------------------------------------------------------------===//
// Rematerialisation
//===----------------------------------------------------------------------===//

static bool isSimpleCall(const CallInst &Call) {
  switch (getIntrinsicID(Call)) {
  case Intrinsic::opencl_get_global_id:
  case Intrinsic::opencl_get_local_id:
  case Intrinsic::opencl_get_group_id:
  case Intrinsic::opencl_get_local_linear_id:
    return true;
  case Intrinsic::kgpu_global_iget_reg:
  case Intrinsic::kgpu_global_fget_reg: {
    const auto *Register = dyn_cast<GlobalVariable>(Call.getArgOperand(0));
    return Register && Register->isConstant();
  }
  default:
    return Call.getCalledFunction() &&
           canConstantFoldCallTo(&Call, Call.getCalledFunction());
  }
}

static bool isRematerializable(const Instruction &I) {
  if (I.getType()->isFloatingPointTy())
    return false;
  if (const auto *Call = dyn_cast<CallInst>(&I))
    return isSimpleCall(*Call);
  // Other work-items may have written to all memory that isn't read-only.
  if (isa<LoadInst>(I))
    return getSharing(I) == Sharing::Operands;
  return isa<BinaryOperator, CastInst, GetElementPtrInst, CmpInst, SelectInst,
             ExtractElementInst, InsertElementInst, ShuffleVectorInst,
             ExtractValueInst>(I);
}

Optional<unsigned> Rematerializer::getCost(const Instruction &I,
                                           unsigned Depth) const {
  constexpr unsigned MaxDepth = 6;
  if (Clones.count(&I))
    return 0;
  if (Depth == MaxDepth || !isRematerializable(I))
    return None;
  unsigned Cost = getSize(I);
  for (const Value *Operand : I.operand_values())
    if (const auto *Def = dyn_cast<Instruction>(Operand)) {
      const Optional<unsigned> OperandCost = getCost(*Def, Depth + 1);
      if (!OperandCost)
        return None;
      Cost += *OperandCost;
    }
  return Cost;
}

Instruction *Rematerializer::clone(Instruction &I) {
  if (Instruction *Clone = Clones.lookup(&I))
    return Clone;
  Instruction *Clone = I.clone();
  for (Use &Operand : Clone->operands())
    if (auto *Def = dyn_cast<Instruction>(Operand))
      Operand = clone(*Def);
  Clone->insertAfter(At);
  return At = Clones[&I] = Clone;
}

void Rematerializer::replace(Instruction &I) {
  Instruction *Clone = clone(I);
  I.replaceUsesWithIf(Clone, [&](Use &U) {
    return Parts.getPart(getInsertPt(U)) >= Part && U.getUser() != Clone;
  });
}

namespace {
/// A value that is live throughout a part without being used there.
struct LiveThroughValue {
  Instruction *I;
  unsigned Part; ///< The next part with a use.
  unsigned Cost;
};
} // namespace

static SmallVector<LiveThroughValue, 16>
findLiveThrough(Function &F, const BarrierParts &Parts, unsigned Peak) {
  SmallVector<LiveThroughValue, 16> Found;
  for (Instruction &I : instructions(F)) {
    if (Parts.getPart(I) >= Peak)
      continue;
    unsigned Next = ~0u;
    for (const Use &U : I.uses())
      if (const unsigned Part = Parts.getPart(getInsertPt(U)); Part >= Peak)
        Next = std::min(Next, Part);
    if (Next == ~0u || Next == Peak)
      continue;
    if (const Optional<unsigned> Cost = Rematerializer(Parts, Next).getCost(I))
      Found.push_back({&I, Next, *Cost});
  }
  stable_sort(Found, [](const LiveThroughValue &A, const LiveThroughValue &B) {
    return A.Cost < B.Cost;
  });
  return Found;
}

/// Rematerialises values after part \p Peak until that frees \p Excess
/// registers there. Returns false if there are none.
static bool reducePressure(Function &F, const BarrierParts &Parts,
                           unsigned Peak, unsigned Excess) {
  std::map<unsigned, Rematerializer> Rematerializers;
  unsigned NumFreed = 0;
  for (const LiveThroughValue &Value : findLiveThrough(F, Parts, Peak)) {
    if (NumFreed >= Excess)
      break;
    Rematerializers.try_emplace(Value.Part, Parts, Value.Part)
        .first->second.replace(*Value.I);
    Parts.getBarriers()[Value.Part - 1]
        ->getParent()
        ->getTerminator()
        ->setMetadata(Mark::DisablesCSE, MDNode::get(F.getContext(), None));
    NumFreed += getSize(*Value.I);
  }
  return NumFreed;
}

bool BarrierRemat::runOnFunction(Function &F) {
  if (getRequiredGroupSize(F).getValueOr(0) < MinGroupSize)
    return false;
  const BarrierParts Parts(
      F, getAnalysis<DominatorTreeWrapperPass>().getDomTree());
  constexpr unsigned MinBarriers = 2, MaxRounds = 10;
  if (Parts.getBarriers().size() < MinBarriers)
    return false;
  bool Changed = false;
  for (unsigned Round = 0; Round != MaxRounds; ++Round) {
    const SmallVector<unsigned, 8> Pressure = Parts.getPressure(F);
    const unsigned Peak =
        std::max_element(Pressure.begin() + 1, Pressure.end()) -
        Pressure.begin();
    if (Pressure[Peak] <= MaxRegisters ||
        !reducePressure(F, Parts, Peak, Pressure[Peak] - MaxRegisters))
      break;
    Changed = true;
  }
  return Changed;
}
