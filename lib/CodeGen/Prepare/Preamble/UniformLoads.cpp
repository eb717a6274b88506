//===- UniformLoads.cpp - Mark loads for uniform registers ----------------===//
//
// If all lanes load from the same address, the scalar unit can load the value
// once for the whole wave, to uniform registers. This marks such loads of
// shaders for instruction selection. Outside of loops, an option limits their
// number. In loops, all users have to be in the same loop, and only a few loads
// may be in inner loops or have results that are live for long. By default,
// that option is 0 and the pass doesn't run.
//
//===----------------------------------------------------------------------===//

#include "Analysis/Uniformity.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "IR/Metadata/NamedSpaces.h"
#include "Passes.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<unsigned>
    MaxLoads("PromoteAllLDCUBut",
             cl::desc("Promote all LDCUs except this number"));

/// How many marked loads of a loop nest may be in an inner loop, or be live
/// across other such loads or blocks: they occupy uniform registers for long.
static constexpr unsigned MaxLongLiveRanges = 6;

namespace {

class UniformLoads : public FunctionPass {
public:
  static char ID;
  UniformLoads() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};

} // namespace

char UniformLoads::ID;
INITIALIZE_PASS(UniformLoads, "kgpu-uniform-loads",
                "Mark loads for uniform registers", false, false)

FunctionPass *llvm::createUniformLoadsPass() {
  return MaxLoads ? new UniformLoads : nullptr;
}

static bool isLoad(const Instruction &I) {
  if (const auto *Load = dyn_cast<LoadInst>(&I))
    return Load->isSimple() &&
           getMemorySpace(*I.getModule(), Load->getPointerAddressSpace()) ==
               GLOBAL_ADDR_SPACE;
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kgpu_load_uav ||
         (Id == Intrinsic::kgpu_ldc && !I.hasMetadata(Mark::PromotedLoad));
}

static bool isCandidate(const Instruction &I, const Uniformity &Values) {
  return isLoad(I) && Values.isUniform(I);
}

/// The users of \p Load, with those of its elements instead of the extractions.
static SmallVector<const Instruction *, 8> getUsers(const Instruction &Load) {
  SmallVector<const Instruction *, 8> Users;
  for (const User *U : Load.users())
    if (isa<ExtractElementInst>(U))
      for (const User *ElementUser : U->users())
        Users.push_back(cast<Instruction>(ElementUser));
    else
      Users.push_back(cast<Instruction>(U));
  return Users;
}

/// Whether the result is live across another such load, or a block boundary.
static bool isLongLived(const Instruction &Load, const Uniformity &Values) {
  return any_of(getUsers(Load), [&](const Instruction *User) {
    if (isa<PHINode>(User) || User->getParent() != Load.getParent())
      return true;
    for (const Instruction *I = Load.getNextNode(); I != User;
         I = I->getNextNode())
      if (isCandidate(*I, Values))
        return true;
    return false;
  });
}

bool UniformLoads::runOnFunction(Function &F) {
  const Uniformity Values(F);
  DominatorTree Dominators(F);
  const LoopInfo Loops(Dominators);
  unsigned NumMarked = 0;
  DenseMap<const Loop *, unsigned> NumLongLiveRanges;
  for (Instruction &I : instructions(F)) {
    if (!isCandidate(I, Values))
      continue;
    const Loop *Inner = Loops.getLoopFor(I.getParent());
    if (!Inner) {
      if (NumMarked++ >= MaxLoads)
        continue;
    } else if (!all_of(getUsers(I), [=](const Instruction *User) {
                 return Inner->contains(User);
               })) {
      continue;
    } else if (Inner->getParentLoop() || isLongLived(I, Values)) {
      const Loop *Outer = Inner;
      while (Outer->getParentLoop())
        Outer = Outer->getParentLoop();
      if (NumLongLiveRanges[Outer]++ >= MaxLongLiveRanges)
        continue;
    }
    I.setMetadata(
        Mark::UniformLoad,
        MDNode::get(F.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                                        Type::getInt32Ty(F.getContext()), 0))));
  }
  return NumMarked != 0;
}
