//===- UnsignedOffsets.cpp - Find accesses with unsigned offsets ----------===//
//
// Marks accesses of a kernel whose offset from a pointer argument is known to
// be non-negative. An argument may point into the middle of a buffer, so that
// negative offsets are valid, too. With 64-bit pointers, unsigned offsets are
// cheaper (IndexedAccesses.cpp).
//
// Without this, real programs with 64-bit pointers run 0.5 % longer, and some
// kernels run 25 % longer.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IndexSigns.h"
#include "Analysis/PointerOffset.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;
using KGPU::PointerOffset;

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
                "Find accesses with unsigned offsets", false, false)

FunctionPass *llvm::createUnsignedOffsetsPass() { return new UnsignedOffsets; }

/// Whether \p Offset can't be negative in \p Block: no index is, and one of
/// them is large enough to make up for a negative constant.
static bool isNonNegative(const PointerOffset &Offset, const BasicBlock &Block,
                          const DataLayout &DL, const DominatorTree &DT) {
  int64_t Missing = std::max<int64_t>(-Offset.Constant, 0);
  for (const auto &[Index, Size] : Offset.Steps) {
    const auto IsAtLeast = [&, V = Index](int64_t Min) {
      return KGPU::isIndexAtLeast(*V, Min, DL, Block, DT);
    };
    if (!Size.isStrictlyPositive())
      return false;
    const uint64_t Min = divideCeil(Missing, Size.getZExtValue());
    if (IsAtLeast(Min))
      Missing = 0;
    else if (!Min || !IsAtLeast(0))
      return false;
  }
  return !Missing;
}

bool UnsignedOffsets::runOnFunction(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  if (!KGPU::isOpenclKernelFunction(F))
    return false;
  // An option of the program guarantees that no offset is negative.
  const bool IsPromised =
      F.getParent()->getNamedMetadata(KGPU::Mark::NonNegativeOffsets);
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    Value *Pointer = KGPU::getAccessedPointer(I);
    const auto Offset =
        Pointer ? PointerOffset::of(*Pointer, DL) : Optional<PointerOffset>();
    if (!Offset || !isa<Argument>(Offset->Base) ||
        !(IsPromised || isNonNegative(*Offset, *I.getParent(), DL, DT)))
      continue;
    I.setMetadata(KGPU::Mark::HasUnsignedOffset,
                  MDNode::get(F.getContext(), {}));
    Changed = true;
  }
  return Changed;
}
