//===- ConstantBufferDetection.cpp - Infer sizes of __constant arguments --===//
//
// Finds out how many bytes of its __constant arguments a kernel accesses at
// most, if all accesses have constant offsets. When the runtime starts a
// kernel, it copies small arguments of known size to constant registers.
// Kernels whose source specifies the sizes by an attribute are skipped, as are
// kernels that run enqueued blocks, for which the runtime copies nothing.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/AttributeWord.h"
#include "IR/Intrinsics/ConstantCopies.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/MaxConstantSize.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class ConstantBufferDetection : public ModulePass {
public:
  static char ID;
  ConstantBufferDetection() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
  StringRef getPassName() const override {
    return "Constant Buffer Detection Pass";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

/// The number of bytes from \p Pointer to the end of the rows that \p Copy
/// overwrites. Returns None if that isn't constant.
static Optional<int64_t> getCopyExtent(const CallInst &Copy,
                                       const Value &Pointer) {
  const auto Rows = KGPU::CopiedRows::of(Copy);
  // If \p Pointer is the source of the copy, the rows don't limit its extent.
  if (!Rows || Copy.getArgOperand(Rows->Data) != &Pointer)
    return None;
  auto *First = dyn_cast<ConstantInt>(Copy.getArgOperand(Rows->First));
  auto *Count = dyn_cast<ConstantInt>(Copy.getArgOperand(Rows->Count));
  if (!First || !Count)
    return None;
  return KGPU::RowCopy::BytesPerRow *
         (First->getZExtValue() + Count->getZExtValue());
}

/// The number of bytes that are accessed from \p Pointer on. Returns None if
/// that isn't constant, or the pointer has unknown users.
static Optional<int64_t> getAccessExtent(const Value &Pointer,
                                         const DataLayout &DL) {
  int64_t End = 0;
  for (const User *U : Pointer.users()) {
    Optional<int64_t> Extent;
    int64_t Offset = 0;
    if (isa<LoadInst>(U)) {
      Extent = DL.getTypeAllocSize(U->getType()).getFixedSize();
    } else if (const auto *Address = dyn_cast<GEPOperator>(U)) {
      APInt Bytes(DL.getIndexTypeSizeInBits(Address->getType()), 0);
      if (!Address->accumulateConstantOffset(DL, Bytes) || Bytes.isNegative())
        return None;
      Offset = Bytes.getSExtValue();
      Extent = getAccessExtent(*U, DL);
    } else if (isa<BitCastOperator>(U)) {
      Extent = getAccessExtent(*U, DL);
    } else if (const auto *Call = dyn_cast<CallInst>(U)) {
      Extent = getCopyExtent(*Call, Pointer);
    }
    if (!Extent)
      return None;
    End = std::max(End, Offset + *Extent);
  }
  return End;
}

bool ConstantBufferDetection::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : M) {
    // The runtime copies the data to registers when it starts a kernel, but not
    // for blocks that kernels enqueue.
    if (F.isDeclaration() || !KGPU::isOpenclKernelFunction(F) ||
        KGPU::hasMaxConstantSizes(F) ||
        KGPU::getAttributeWord(F).has(KGPU::AttrBlockInvoker))
      continue;
    SmallVector<KGPU::MaxConstantSize, 4> Sizes;
    for (const Argument &A : F.args()) {
      const auto *Pointer = dyn_cast<PointerType>(A.getType());
      if (!Pointer || Pointer->getAddressSpace() != CONSTANT_ADDR_SPACE)
        continue;
      const auto Extent = getAccessExtent(A, M.getDataLayout());
      if (Extent && *Extent && isInt<32>(*Extent))
        Sizes.push_back({A.getArgNo(), uint32_t(*Extent)});
    }
    if (Sizes.empty())
      continue;
    KGPU::addMaxConstantSizes(F, Sizes);
    Changed = true;
  }
  return Changed;
}

char ConstantBufferDetection::ID;
INITIALIZE_PASS(ConstantBufferDetection, "kgpu-constant-buffers",
                "Sizes of __constant arguments", false, false)

ModulePass *llvm::createConstantBufferDetectionPass() {
  return new ConstantBufferDetection;
}
