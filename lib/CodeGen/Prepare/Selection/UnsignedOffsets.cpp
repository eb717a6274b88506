//===- UnsignedOffsets.cpp - Accesses behind their pointer ----------------===//
//
// A pointer argument may lead into the middle of a buffer, and then a kernel
// may also access what lies in front. In 64 bits a distance without a sign
// costs less, so this pass looks for those that have none.
//
// Without this, real programs with 64-bit pointers take 0.5 % longer, and
// single kernels a quarter.
//
//===----------------------------------------------------------------------===//

#include "Analysis/BufferDistance.h"
#include "Analysis/IndexSigns.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;
using KGPU::BufferDistance;

namespace {
class UnsignedOffsets : public FunctionPass {
public:
  static char ID;
  UnsignedOffsets() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.setPreservesAll();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char UnsignedOffsets::ID;
INITIALIZE_PASS(UnsignedOffsets, "kgpu-unsigned-offsets",
                "Accesses behind their pointer", false, false)

FunctionPass *llvm::createUnsignedOffsetsPass() { return new UnsignedOffsets; }

/// Whether the indexes make up for a negative constant and have no sign.
static bool leadsForward(const BufferDistance &Distance,
                         const BasicBlock &Block, const DataLayout &DL,
                         const DominatorTree &DT) {
  int64_t Missing = std::max<int64_t>(-Distance.Constant, 0);
  for (const auto &[Index, Size] : Distance.Steps) {
    const auto IsAtLeast = [&, V = Index](int64_t Least) {
      return KGPU::isIndexAtLeast(*V, Least, DL, Block, DT);
    };
    if (!Size.isStrictlyPositive())
      return false;
    const uint64_t Least = divideCeil(Missing, Size.getZExtValue());
    if (IsAtLeast(Least))
      Missing = 0;
    else if (!Least || !IsAtLeast(0))
      return false;
  }
  return !Missing;
}

bool UnsignedOffsets::runOnFunction(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  if (!KGPU::isOpenclKernelFunction(F))
    return false;
  // Programs may promise that none has a sign.
  const bool IsPromised =
      F.getParent()->getNamedMetadata(KGPU::Mark::NonNegativeOffsets);
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    Value *Pointer = KGPU::getAccessedPointer(I);
    const auto Distance =
        Pointer ? BufferDistance::of(*Pointer, DL) : Optional<BufferDistance>();
    if (!Distance || !isa<Argument>(Distance->Base) ||
        !(IsPromised || leadsForward(*Distance, *I.getParent(), DL, DT)))
      continue;
    I.setMetadata(KGPU::Mark::LeadsForward, MDNode::get(F.getContext(), {}));
    Changed = true;
  }
  return Changed;
}
