//===- Balancing.cpp - Balance reads between texture and memory unit ------===//
//
// Both the texture unit and the memory unit can read images that the shader
// doesn't write, and the units work concurrently. This pass moves the reads of
// a resource from one unit to the other if that makes the workloads of the two
// units and the ALU more equal. Image lowering or the driver has marked the
// reads that can move (BalancingHint.h). Some marks request that regardless of
// the workloads.
//
// The workloads are usually estimated for each set of control-equivalent
// blocks, and for all divergent blocks together (Workload.h).
//
//===----------------------------------------------------------------------===//

#include "Analysis/DivergentBlocks.h"
#include "Analysis/Uniformity.h"
#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/BalancingHint.h"
#include "Passes.h"
#include "Transforms/Images/ReadUnitSwitch.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "Transforms/Shaders/Workload.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> Disable("disableIB",
                             cl::desc("Disable Intrinsic Balancing."));
static cl::opt<unsigned>
    MaxGroupSize("candidateGroupSize", cl::init(~0u),
                 cl::desc("Override the candidate group size"));
enum Scheme { PostDominators, WholeFunction, SingleBlocks };
static cl::opt<unsigned> TheScheme("IBBalancingScheme",
                                   cl::init(PostDominators),
                                   cl::desc("balancing scheme"));
static cl::opt<bool>
    KeepUniformReads("disableIBUniformISAM", cl::init(true),
                     cl::desc("Disable balancing for uniform isam"));

namespace llvm {
class IntrinsicBalancing : public FunctionPass {
public:
  static char ID;
  IntrinsicBalancing() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace llvm

char IntrinsicBalancing::ID = 0;
INITIALIZE_PASS(IntrinsicBalancing, "IntrBalance", "Intrinsic Balancing", false,
                false)

FunctionPass *llvm::createIntrinsicBalancingPass() {
  return new IntrinsicBalancing;
}

//===----------------------------------------------------------------------===//
// Scopes: blocks that are balanced together
//===----------------------------------------------------------------------===//

using Scope = SmallVector<BasicBlock *, 16>;

/// The blocks that are control-equivalent to \p First and in no other scope.
static Scope
getControlEquivalent(BasicBlock &First, const DominatorTree &Dominators,
                     const PostDominatorTree &PDT,
                     SmallPtrSetImpl<const BasicBlock *> &Assigned) {
  Scope S;
  for (const DomTreeNode *Node = PDT.getNode(&First);
       Node && Node->getBlock() &&
       Dominators.dominates(&First, Node->getBlock());
       Node = Node->getIDom())
    if (Assigned.insert(Node->getBlock()).second)
      S.push_back(Node->getBlock());
  return S;
}

static SmallVector<Scope, 4> getScopes(Function &F,
                                       const DominatorTree &Dominators) {
  SmallVector<Scope, 4> Scopes(1);
  const unsigned Scheme =
      F.getParent()->getNamedMetadata("kgpu.has.coop.mat.mulladd")
          ? unsigned(SingleBlocks)
          : unsigned(TheScheme);
  if (Scheme != PostDominators) {
    for (BasicBlock &Block : F) {
      Scopes.back().push_back(&Block);
      if (Scheme == SingleBlocks)
        Scopes.emplace_back();
    }
    return Scopes;
  }
  // All divergent blocks form one scope.
  SmallPtrSet<const BasicBlock *, 16> Assigned = findDivergentBlocks(F);
  for (BasicBlock &Block : F)
    if (Assigned.contains(&Block))
      Scopes[0].push_back(&Block);
  const PostDominatorTree PDT(F);
  for (BasicBlock &Block : F)
    if (!Assigned.contains(&Block))
      Scopes.push_back(getControlEquivalent(Block, Dominators, PDT, Assigned));
  return Scopes;
}

//===----------------------------------------------------------------------===//
// Reads
//===----------------------------------------------------------------------===//

namespace {
/// Reads of one resource, which move to the other unit together.
struct Group {
  SmallVector<CallInst *, 16> Reads;
  bool IsForced;
};
} // namespace

/// Whether both calls read the same resource by the same unit.
static bool accessSameResource(const CallInst &A, const CallInst &B) {
  const unsigned Id = getIntrinsicID(A);
  // The bases of texture and sampler, and the slots.
  const unsigned Last =
      Id == Intrinsic::kgpu_isample ? unsigned(isample::IDs) : load_uav::Slot;
  if (Id != getIntrinsicID(B))
    return false;
  for (unsigned N = 1; N <= Last; ++N)
    if (A.getArgOperand(N) != B.getArgOperand(N))
      return false;
  return true;
}

/// Whether all pixels read the same texel. Such a sample can be hoisted to the
/// preamble.
static bool isUniformSample(const CallInst &Read, const Uniformity &Values) {
  return KeepUniformReads && getIntrinsicID(Read) == Intrinsic::kgpu_isample &&
         Values.isUniform(Read);
}

static SmallVector<Group, 4> collectReads(const Scope &Blocks,
                                          const Uniformity &Values) {
  SmallVector<Group, 4> Groups;
  for (BasicBlock *Block : Blocks)
    for (Instruction &I : *Block) {
      const Optional<KGPUBalancingHint> Hint = KGPUBalancingHint::get(I);
      if (!Hint || Hint->Kind == KGPUBalancingHint::NoCandidate)
        continue;
      auto &Read = cast<CallInst>(I);
      if (!Hint->IsForced && isUniformSample(Read, Values))
        continue;
      Group *Same = find_if(Groups, [&](const Group &G) {
        return accessSameResource(*G.Reads[0], Read) &&
               G.Reads.size() < MaxGroupSize;
      });
      if (Hint->IsForced || Same == Groups.end()) {
        Groups.push_back({{&Read}, Hint->IsForced});
      } else {
        Same->Reads.push_back(&Read);
        Same->IsForced = false;
      }
    }
  return Groups;
}

static bool balance(const Scope &Blocks, const LoopInfo &Loops,
                    const Uniformity &Values) {
  const SmallVector<Group, 4> Groups = collectReads(Blocks, Values);
  if (Groups.empty())
    return false;
  Workload Total;
  for (const BasicBlock *Block : Blocks)
    for (const Instruction &I : *Block)
      Total = Total + estimateWorkload(I, Loops);
  bool Changed = false;
  for (const Group &G : Groups) {
    Workload Moved = Total;
    for (const CallInst *Read : G.Reads)
      Moved = Moved - estimateWorkload(*Read, Loops) +
              estimateOtherUnit(*Read, Loops);
    if (!G.IsForced && Moved.getImbalance() >= Total.getImbalance())
      continue;
    for (CallInst *Read : G.Reads) {
      Read->replaceAllUsesWith(readByOtherUnit(*Read));
      Read->eraseFromParent();
    }
    Total = Moved;
    Changed = true;
  }
  return Changed;
}

bool IntrinsicBalancing::runOnFunction(Function &F) {
  if (Disable || !getTargetFeatureFlag(KF_INTRINSIC_BALANCING) ||
      !KGPUBalancingHint::isIn(*F.getParent()))
    return false;
  const DominatorTree Dominators(F);
  const LoopInfo Loops(Dominators);
  const Uniformity Values(F, Uniformity::Dispatch);
  bool Changed = false;
  for (const Scope &Blocks : getScopes(F, Dominators))
    Changed |= balance(Blocks, Loops, Values);
  return Changed;
}
