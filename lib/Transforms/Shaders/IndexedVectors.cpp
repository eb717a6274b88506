//===- IndexedVectors.cpp - Which vector of an array a shader reads -------===//
//
// Where only the running program knows the index of a read, it counts the
// vectors of an array; a constant one counts registers. So whatever finds out
// an index, such as an unrolled loop, would change what it means. Here all
// indexes become numbers of registers, before anybody looks at them.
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
                "Which vector of an array a shader reads", false, false)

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

/// Vectors begin at multiples of a power of two.
static unsigned getLog2Distance(const FixedVectorType &Ty) {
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
    const auto *Sum = dyn_cast<CallInst>(Index);
    // Some drivers have taken the index apart themselves.
    if (isa<ConstantInt>(Index) ||
        (Sum && KGPU::getIntrinsicID(*Sum) == Intrinsic::kgpu_get_offset))
      continue;
    IRBuilder<> B(Read);
    Value *First = B.CreateShl(
        Index, getLog2Distance(*cast<FixedVectorType>(Read->getType())));
    Read->setArgOperand(
        KGPU::global_iget_reg::Index,
        B.CreateCall(KGPU::getDeclaration(&M, Intrinsic::kgpu_get_offset),
                     {First, B.getInt32(0)}));
    Changed = true;
  }
  return Changed;
}
