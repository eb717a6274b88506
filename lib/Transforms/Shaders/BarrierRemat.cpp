//===- BarrierRemat.cpp - Rematerialisation behind barriers ---------------===//
//
// Large work-groups leave each work-item few registers, and between two
// barriers the GPU cannot put off any of them: whatever is computed in front
// and used behind stays in registers. What is simple to compute is computed
// again instead, if the code between the barriers needs the room.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformitySources.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include <map>

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned LargeGroup = 512;
/// More than these leave fewer waves to wait for each other.
static constexpr unsigned MostRegisters = 32;

/// Where a value has to be for \p U.
static const Instruction &getPlace(const Use &U) {
  const auto *User = cast<Instruction>(U.getUser());
  const auto *Phi = dyn_cast<PHINode>(User);
  return Phi ? *Phi->getIncomingBlock(U)->getTerminator() : *User;
}

namespace {

/// Part N of a function begins behind the Nth barrier that all work-items
/// reach.
class BarrierParts {
public:
  BarrierParts(Function &F, const DominatorTree &Tree);

  /// Barriers in order; part 0 has none.
  ArrayRef<CallInst *> getBarriers() const { return Barriers; }
  unsigned getPart(const Instruction &I) const;
  /// The most registers that values take at once in each part.
  SmallVector<unsigned, 8> measure(Function &F) const;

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
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};

/// Computes values again at the start of a part.
class Copies {
public:
  Copies(const BarrierParts &Parts, unsigned Part)
      : Parts(Parts), Part(Part), At(Parts.getBarriers()[Part - 1]) {}

  /// Counts the registers that a copy takes, or returns none if there can be
  /// none.
  Optional<unsigned> getCost(const Instruction &I, unsigned Depth = 0) const;
  void replace(Instruction &I);

private:
  Instruction *copy(Instruction &I);

  const BarrierParts &Parts;
  const unsigned Part;
  Instruction *At; ///< the last copy
  DenseMap<const Instruction *, Instruction *> Known;
};

} // namespace

char BarrierRemat::ID;
INITIALIZE_PASS_BEGIN(BarrierRemat, "kgpu-barrier-remat",
                      "Compute values again behind barriers", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(BarrierRemat, "kgpu-barrier-remat",
                    "Compute values again behind barriers", false, false)

FunctionPass *llvm::createBarrierRematPass() { return new BarrierRemat; }

//===----------------------------------------------------------------------===//
// The parts of a function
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
  // What dominates the same instruction is in an order.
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

SmallVector<unsigned, 8> BarrierParts::measure(Function &F) const {
  DenseMap<const Instruction *, unsigned> Places;
  for (const Instruction &I : instructions(F))
    Places.try_emplace(&I, Places.size());
  SmallVector<int, 0> Changes(Places.size());
  for (const Instruction &I : instructions(F)) {
    const unsigned Start = Places[&I];
    unsigned End = Start;
    for (const Use &U : I.uses())
      End = std::max(End, Places[&getPlace(U)]);
    Changes[Start] += getSize(I);
    Changes[End] -= getSize(I);
  }
  SmallVector<unsigned, 8> Sizes(Barriers.size() + 1);
  unsigned Size = 0;
  for (const Instruction &I : instructions(F)) {
    Size += Changes[Places[&I]];
    unsigned &Most = Sizes[getPart(I)];
    Most = std::max(Most, Size);
  }
  return Sizes;
}

//===----------------------------------------------------------------------===//
// Copies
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

static bool canComputeAgain(const Instruction &I) {
  if (I.getType()->isFloatingPointTy())
    return false;
  if (const auto *Call = dyn_cast<CallInst>(&I))
    return isSimpleCall(*Call);
  // Others may have written to all other memory before the barrier.
  if (isa<LoadInst>(I))
    return getSharing(I) == Sharing::Operands;
  return isa<BinaryOperator, CastInst, GetElementPtrInst, CmpInst, SelectInst,
             ExtractElementInst, InsertElementInst, ShuffleVectorInst,
             ExtractValueInst>(I);
}

Optional<unsigned> Copies::getCost(const Instruction &I, unsigned Depth) const {
  constexpr unsigned MostLevels = 6;
  if (Known.count(&I))
    return 0;
  if (Depth == MostLevels || !canComputeAgain(I))
    return None;
  unsigned Cost = getSize(I);
  for (const Value *Operand : I.operand_values())
    if (const auto *Definition = dyn_cast<Instruction>(Operand)) {
      const Optional<unsigned> Its = getCost(*Definition, Depth + 1);
      if (!Its)
        return None;
      Cost += *Its;
    }
  return Cost;
}

Instruction *Copies::copy(Instruction &I) {
  if (Instruction *Copy = Known.lookup(&I))
    return Copy;
  Instruction *Copy = I.clone();
  for (Use &Operand : Copy->operands())
    if (auto *Definition = dyn_cast<Instruction>(Operand))
      Operand = copy(*Definition);
  Copy->insertAfter(At);
  return At = Known[&I] = Copy;
}

void Copies::replace(Instruction &I) {
  Instruction *Copy = copy(I);
  I.replaceUsesWithIf(Copy, [&](Use &U) {
    return Parts.getPart(getPlace(U)) >= Part && U.getUser() != Copy;
  });
}

namespace {
/// A value that stays in registers for a part that does not use it.
struct KeptValue {
  Instruction *I;
  unsigned Part; ///< the next one with a use
  unsigned Cost;
};
} // namespace

static SmallVector<KeptValue, 16>
findKept(Function &F, const BarrierParts &Parts, unsigned Crowded) {
  SmallVector<KeptValue, 16> Kept;
  for (Instruction &I : instructions(F)) {
    if (Parts.getPart(I) >= Crowded)
      continue;
    unsigned Next = ~0u;
    for (const Use &U : I.uses())
      if (const unsigned Part = Parts.getPart(getPlace(U)); Part >= Crowded)
        Next = std::min(Next, Part);
    if (Next == ~0u || Next == Crowded)
      continue;
    if (const Optional<unsigned> Cost = Copies(Parts, Next).getCost(I))
      Kept.push_back({&I, Next, *Cost});
  }
  stable_sort(Kept, [](const KeptValue &A, const KeptValue &B) {
    return A.Cost < B.Cost;
  });
  return Kept;
}

/// Computes values again behind part \p Crowded until it has \p Excess
/// registers more.
static bool makeRoom(Function &F, const BarrierParts &Parts, unsigned Crowded,
                     unsigned Excess) {
  std::map<unsigned, Copies> Again;
  unsigned Room = 0;
  for (const KeptValue &Value : findKept(F, Parts, Crowded)) {
    if (Room >= Excess)
      break;
    Again.try_emplace(Value.Part, Parts, Value.Part)
        .first->second.replace(*Value.I);
    Parts.getBarriers()[Value.Part - 1]
        ->getParent()
        ->getTerminator()
        ->setMetadata(Mark::ComputesAgain, MDNode::get(F.getContext(), None));
    Room += getSize(*Value.I);
  }
  return Room;
}

bool BarrierRemat::runOnFunction(Function &F) {
  if (getRequiredGroupSize(F).getValueOr(0) < LargeGroup)
    return false;
  const BarrierParts Parts(
      F, getAnalysis<DominatorTreeWrapperPass>().getDomTree());
  constexpr unsigned LeastBarriers = 2, MostRounds = 10;
  if (Parts.getBarriers().size() < LeastBarriers)
    return false;
  bool Changed = false;
  for (unsigned Round = 0; Round != MostRounds; ++Round) {
    const SmallVector<unsigned, 8> Sizes = Parts.measure(F);
    const unsigned Crowded =
        std::max_element(Sizes.begin() + 1, Sizes.end()) - Sizes.begin();
    if (Sizes[Crowded] <= MostRegisters ||
        !makeRoom(F, Parts, Crowded, Sizes[Crowded] - MostRegisters))
      break;
    Changed = true;
  }
  return Changed;
}
