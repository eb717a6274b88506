//===- ConstantBufferDetection.cpp - How far kernels read constants -------===//
//
// Data behind a __constant argument can move into registers before the kernel
// starts, when its size is known. Programs may say it with an attribute; this
// finds it where every access has a constant offset.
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

/// The bytes behind \p Pointer up to the end of the rows that \p Copy puts
/// there.
static Optional<int64_t> findCopyRange(const CallInst &Copy,
                                       const Value &Pointer) {
  const auto Rows = KGPU::CopiedRows::of(Copy);
  // The other pointer is the source, of whose size a copy says nothing.
  if (!Rows || Copy.getArgOperand(Rows->Data) != &Pointer)
    return None;
  auto *First = dyn_cast<ConstantInt>(Copy.getArgOperand(Rows->First));
  auto *Count = dyn_cast<ConstantInt>(Copy.getArgOperand(Rows->Count));
  if (!First || !Count)
    return None;
  return KGPU::RowCopy::BytesPerRow *
         (First->getZExtValue() + Count->getZExtValue());
}

/// The bytes that are read behind \p Pointer, or nothing where that depends on
/// the run.
static Optional<int64_t> findAccessRange(const Value &Pointer,
                                         const DataLayout &DL) {
  int64_t End = 0;
  for (const User *U : Pointer.users()) {
    Optional<int64_t> Range;
    int64_t Offset = 0;
    if (isa<LoadInst>(U)) {
      Range = DL.getTypeAllocSize(U->getType()).getFixedSize();
    } else if (const auto *Address = dyn_cast<GEPOperator>(U)) {
      APInt Bytes(DL.getIndexTypeSizeInBits(Address->getType()), 0);
      if (!Address->accumulateConstantOffset(DL, Bytes) || Bytes.isNegative())
        return None;
      Offset = Bytes.getSExtValue();
      Range = findAccessRange(*U, DL);
    } else if (isa<BitCastOperator>(U)) {
      Range = findAccessRange(*U, DL);
    } else if (const auto *Call = dyn_cast<CallInst>(U)) {
      Range = findCopyRange(*Call, Pointer);
    }
    if (!Range)
      return None;
    End = std::max(End, Offset + *Range);
  }
  return End;
}

bool ConstantBufferDetection::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : M) {
    // Whoever starts a kernel puts the constants into registers. For blocks
    // that other kernels start, that is nobody.
    if (F.isDeclaration() || !KGPU::isOpenclKernelFunction(F) ||
        KGPU::hasMaxConstantSizes(F) ||
        KGPU::getAttributeWord(F).has(KGPU::AttrBlockInvoker))
      continue;
    SmallVector<KGPU::MaxConstantSize, 4> Sizes;
    for (const Argument &A : F.args()) {
      const auto *Pointer = dyn_cast<PointerType>(A.getType());
      if (!Pointer || Pointer->getAddressSpace() != CONSTANT_ADDR_SPACE)
        continue;
      const auto Range = findAccessRange(A, M.getDataLayout());
      if (Range && *Range && isInt<32>(*Range))
        Sizes.push_back({A.getArgNo(), uint32_t(*Range)});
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
                "How far kernels read constants", false, false)

ModulePass *llvm::createConstantBufferDetectionPass() {
  return new ConstantBufferDetection;
}
