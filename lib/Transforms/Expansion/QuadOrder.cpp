//===- QuadOrder.cpp - Work-items in squares ------------------------------===//
//
// Shaders may want each four lanes to be a square of work-items, so that they
// can compare neighbours. The hardware counts along the rows; the lanes of two
// rows trade their work-items.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/QuadOrder.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static bool asksForSquares(const Module &M) {
  const NamedMDNode *Mark = M.getNamedMetadata(Mark::WorkItemSquares);
  return Mark && Mark->getNumOperands() &&
         !mdconst::extract<ConstantInt>(Mark->getOperand(0)->getOperand(0))
              ->isZero();
}

/// The main function states the size for those that it calls, too.
static bool hasEvenSides(const Module &M) {
  const Function *Main = M.getFunction("main");
  const auto Extents = Main ? getRequiredGroupExtents(*Main) : None;
  return Extents && (*Extents)[0] % 2 == 0 && (*Extents)[1] % 2 == 0;
}

namespace {
/// Where the work-item of this lane is in its group.
struct Place {
  Value *Ids[3], *Width, *Height;

  explicit Place(IRBuilder<> &B) {
    const auto Ask = [&](unsigned Query, unsigned Dimension) {
      return B.CreateCall(
          getDeclaration(B.GetInsertBlock()->getModule(), Query),
          B.getInt32(Dimension));
    };
    Width = Ask(Intrinsic::opencl_get_local_size, 0);
    Height = Ask(Intrinsic::opencl_get_local_size, 1);
    Value *X = Ask(Intrinsic::opencl_get_local_id, 0),
          *Y = Ask(Intrinsic::opencl_get_local_id, 1);
    // In its pair of rows.
    Value *Lane = B.CreateAdd(B.CreateMul(B.CreateAnd(Y, 1), Width), X);
    Ids[0] =
        B.CreateOr(B.CreateShl(B.CreateLShr(Lane, 2), 1), B.CreateAnd(X, 1));
    Ids[1] =
        B.CreateOr(B.CreateAnd(Y, -2), B.CreateAnd(B.CreateLShr(Lane, 1), 1));
    Ids[2] = Ask(Intrinsic::opencl_get_local_id, 2);
  }

  Value *get(IRBuilder<> &B, Value *Dimension) const {
    if (const auto *Number = dyn_cast<ConstantInt>(Dimension))
      return Ids[std::min<uint64_t>(Number->getZExtValue(), 2)];
    return B.CreateSelect(
        B.CreateIsNull(Dimension), Ids[0],
        B.CreateSelect(B.CreateICmpEQ(Dimension, B.getInt32(1)), Ids[1],
                       Ids[2]));
  }

  Value *getNumber(IRBuilder<> &B) const {
    return B.CreateAdd(
        B.CreateMul(B.CreateAdd(B.CreateMul(Ids[2], Height), Ids[1]), Width),
        Ids[0]);
  }
};
} // namespace

bool KGPU::orderInSquares(Function &F) {
  Module &M = *F.getParent();
  if (!asksForSquares(M))
    return false;
  SmallVector<CallInst *, 8> Calls;
  for (Instruction &I : instructions(F))
    switch (getIntrinsicID(I)) {
    case Intrinsic::opencl_get_local_id:
    case Intrinsic::kgpu_get_packed_local_id:
    case Intrinsic::opencl_get_local_linear_id:
      Calls.push_back(cast<CallInst>(&I));
    }
  if (Calls.empty())
    return false;
  M.getOrInsertNamedMetadata(Mark::LinearWorkItems);
  if (!hasEvenSides(M))
    return true;
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  const Place Item(B);
  for (CallInst *Call : Calls) {
    B.SetInsertPoint(Call);
    Call->replaceAllUsesWith(Call->arg_empty()
                                 ? Item.getNumber(B)
                                 : Item.get(B, Call->getArgOperand(0)));
    Call->eraseFromParent();
  }
  return true;
}
