//===- ImageReadCounts.cpp - Count image reads in loops -------------------===//
//
// Counts the image reads in each outermost loop, including its inner loops, for
// the statistics of a program object. Three lists in the module's metadata have
// a count for each of these loops that reads images:
//
//   kgpu.tex.sam.in.loop
//     Reads in loops of unknown trip count, after unrolling all other loops.
//   kgpu.tex.sam.in.loop.unroll.if.possible
//     All other reads, after full unrolling.
//   kgpu.tex.sam.in.loop.if.not.unroll
//     All reads, each counted once.
//
// A loop with one read and ten iterations has the counts 0, 10 and 1. If its
// trip count is unknown, it has 1, 0 and 1.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Images/ImagePasses.h"
#include "Transforms/Unroll/LoopWork.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr const char *Lists[] = {
    "kgpu.tex.sam.in.loop", "kgpu.tex.sam.in.loop.unroll.if.possible",
    "kgpu.tex.sam.in.loop.if.not.unroll"};

namespace {
class ImageReadCounts : public FunctionPass {
public:
  static char ID;
  ImageReadCounts() : FunctionPass(ID) {}

  bool doInitialization(Module &M) override;
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
  }
};

/// In the order of the lists.
struct Counts {
  uint32_t InLoop = 0, IfUnrolled = 0, AsItStands = 0;
};
} // namespace

char ImageReadCounts::ID;
INITIALIZE_PASS(ImageReadCounts, "kgpu-image-read-counts",
                "Count image reads in loops", false, false)

FunctionPass *llvm::createImageReadCountsPass() { return new ImageReadCounts; }

static Counts countReads(const Loop &L, ScalarEvolution &SE) {
  Counts Result, Inner;
  for (const BasicBlock *Block : L.blocks())
    Result.AsItStands += count_if(*Block, [](const Instruction &I) {
      return KGPU::isImageRead(KGPU::getIntrinsicID(I));
    });
  if (!Result.AsItStands)
    return {};
  uint32_t Direct = Result.AsItStands;
  for (const Loop *Sub : L) {
    const Counts Reads = countReads(*Sub, SE);
    Direct -= Reads.AsItStands;
    Inner.IfUnrolled += Reads.IfUnrolled;
    Inner.InLoop += Reads.InLoop;
  }
  const uint32_t Iterations = SE.getSmallConstantTripCount(&L);
  Result.IfUnrolled = (Direct + Inner.IfUnrolled) * Iterations;
  Result.InLoop = Iterations ? Inner.InLoop * Iterations
                             : Direct + Inner.IfUnrolled + Inner.InLoop;
  return Result;
}

/// Linking runs this pass again.
bool ImageReadCounts::doInitialization(Module &M) {
  bool Changed = false;
  for (const char *List : Lists)
    if (NamedMDNode *Old = M.getNamedMetadata(List)) {
      M.eraseNamedMetadata(Old);
      Changed = true;
    }
  return Changed;
}

bool ImageReadCounts::runOnFunction(Function &F) {
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  for (const Loop *L : getAnalysis<LoopInfoWrapperPass>().getLoopInfo()) {
    const Counts Reads = countReads(*L, SE);
    if (!Reads.AsItStands)
      continue;
    const uint32_t Values[] = {Reads.InLoop, Reads.IfUnrolled,
                               Reads.AsItStands};
    for (const auto &[List, Count] : zip(Lists, Values))
      F.getParent()->getOrInsertNamedMetadata(List)->addOperand(MDNode::get(
          F.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                              Type::getInt32Ty(F.getContext()), Count))));
    Changed = true;
  }
  return Changed;
}
