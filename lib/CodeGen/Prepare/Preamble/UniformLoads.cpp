//===- UniformLoads.cpp - Loads that the scalar unit does once ------------===//
//
// A load from one address for a whole wave can go to uniform registers: marks
// such loads of shaders for instruction selection.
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
    MostLoads("PromoteAllLDCUBut",
              cl::desc("Promote all LDCUs except this number"));

/// In a nest of loops: marks whose results cross other loads or blocks. They
/// hold their registers for long.
static constexpr unsigned MostLongResults = 6;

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
                "Loads that the scalar unit does once", false, false)

FunctionPass *llvm::createUniformLoadsPass() {
  return MostLoads ? new UniformLoads : nullptr;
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

/// The instructions that read the elements of \p Load.
static SmallVector<const Instruction *, 8> getReaders(const Instruction &Load) {
  SmallVector<const Instruction *, 8> Readers;
  for (const User *U : Load.users())
    if (isa<ExtractElementInst>(U))
      for (const User *Reader : U->users())
        Readers.push_back(cast<Instruction>(Reader));
    else
      Readers.push_back(cast<Instruction>(U));
  return Readers;
}

/// Whether the result waits for its readers while other such loads come in.
static bool isLong(const Instruction &Load, const Uniformity &Values) {
  return any_of(getReaders(Load), [&](const Instruction *Reader) {
    if (isa<PHINode>(Reader) || Reader->getParent() != Load.getParent())
      return true;
    for (const Instruction *I = Load.getNextNode(); I != Reader;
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
  unsigned Marked = 0;
  DenseMap<const Loop *, unsigned> LongResults;
  for (Instruction &I : instructions(F)) {
    if (!isCandidate(I, Values))
      continue;
    const Loop *Inner = Loops.getLoopFor(I.getParent());
    if (!Inner) {
      if (Marked++ >= MostLoads)
        continue;
    } else if (!all_of(getReaders(I), [=](const Instruction *Reader) {
                 return Inner->contains(Reader);
               })) {
      continue;
    } else if (Inner->getParentLoop() || isLong(I, Values)) {
      const Loop *Outer = Inner;
      while (Outer->getParentLoop())
        Outer = Outer->getParentLoop();
      if (LongResults[Outer]++ >= MostLongResults)
        continue;
    }
    I.setMetadata(
        Mark::UniformLoad,
        MDNode::get(F.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                                        Type::getInt32Ty(F.getContext()), 0))));
  }
  return Marked != 0;
}
