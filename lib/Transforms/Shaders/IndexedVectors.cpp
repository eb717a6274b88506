//===- IndexedVectors.cpp - Convert vector indexes to register indexes ----===//
//
// Shaders read vectors from arrays in registers. The index of such a read
// counts registers if it is a constant, but vectors if it is computed. If a
// pass folded a computed index to a constant, for example after unrolling, it
// would change its meaning. This pass converts all computed indexes to register
// indexes first, and marks them with kgpu_get_offset.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace {
class IndexedVectors : public ModulePass {
public:
  static char ID;
  IndexedVectors() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char IndexedVectors::ID;
INITIALIZE_PASS(IndexedVectors, "indexed-vectors",
                "Convert vector indexes to register indexes", false, false)

ModulePass *llvm::createIndexedVectorsPass() { return new IndexedVectors; }

static bool readsVectors(const Function &F) {
  switch (KGPU::getIntrinsicID(F)) {
  case Intrinsic::kgpu_global_fget_reg:
  case Intrinsic::kgpu_global_iget_reg:
  case Intrinsic::kgpu_global_vec_get_reg:
    return F.getReturnType()->isVectorTy();
  default:
    return false;
  }
}

/// The stride of the array in registers is rounded up to a power of two.
static unsigned getLog2Stride(const FixedVectorType &Ty) {
  const unsigned PerElement = Ty.getScalarSizeInBits() == 64 ? 2 : 1;
  return Log2_32_Ceil(PerElement * Ty.getNumElements());
}

bool IndexedVectors::runOnModule(Module &M) {
  SmallVector<CallInst *, 8> Reads;
  for (Function &F : M)
    if (readsVectors(F))
      for (User *U : F.users())
        if (auto *Read = dyn_cast<CallInst>(U))
          Reads.push_back(Read);
  bool Changed = false;
  for (CallInst *Read : Reads) {
    Value *Index = Read->getArgOperand(KGPU::global_iget_reg::Index);
    const auto *Call = dyn_cast<CallInst>(Index);
    // Some drivers split the index into base and offset already.
    if (isa<ConstantInt>(Index) ||
        (Call && KGPU::getIntrinsicID(*Call) == Intrinsic::kgpu_get_offset))
      continue;
    IRBuilder<> B(Read);
    Value *Register = B.CreateShl(
        Index, getLog2Stride(*cast<FixedVectorType>(Read->getType())));
    Read->setArgOperand(
        KGPU::global_iget_reg::Index,
        B.CreateCall(KGPU::getDeclaration(&M, Intrinsic::kgpu_get_offset),
                     {Register, B.getInt32(0)}));
    Changed = true;
  }
  return Changed;
}
