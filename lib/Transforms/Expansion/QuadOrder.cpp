//===- QuadOrder.cpp - Arrange the lanes of shaders in quads --------------===//
//
// Shaders can require that every four consecutive lanes form a quad, a square
// of work-items, to compute derivatives. This file makes the hardware assign
// work-items to lanes row by row, and exchanges those of two adjacent rows:
//
//   lanes:   0 1 2 3   ->   0 1 4 5
//            4 5 6 7        2 3 6 7
//
// The width and height of the work-group have to be even.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/QuadOrder.h"
#include "Chip/TargetFeatures.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static bool needsQuads(const Module &M) {
  const NamedMDNode *Mark = M.getNamedMetadata(Mark::WorkItemSquares);
  return Mark && Mark->getNumOperands() &&
         !mdconst::extract<ConstantInt>(Mark->getOperand(0)->getOperand(0))
              ->isZero();
}

/// Whether the required work-group size is even in X and Y. The main function
/// has it for all functions that it calls.
static bool hasEvenExtents(const Module &M) {
  const Function *Main = M.getFunction("main");
  const auto Extents = Main ? getRequiredGroupExtents(*Main) : None;
  return Extents && (*Extents)[0] % 2 == 0 && (*Extents)[1] % 2 == 0;
}

namespace {
/// The position of this lane's work-item in its work-group.
struct WorkItemPosition {
  Value *Ids[3], *Width, *Height;

  explicit WorkItemPosition(IRBuilder<> &B) {
    const auto Call = [&](unsigned Query, unsigned Dimension) {
      return B.CreateCall(
          getDeclaration(B.GetInsertBlock()->getModule(), Query),
          B.getInt32(Dimension));
    };
    Width = Call(Intrinsic::opencl_get_local_size, 0);
    Height = Call(Intrinsic::opencl_get_local_size, 1);
    Value *X = Call(Intrinsic::opencl_get_local_id, 0),
          *Y = Call(Intrinsic::opencl_get_local_id, 1);
    // The index of the lane in its pair of rows.
    Value *Lane = B.CreateAdd(B.CreateMul(B.CreateAnd(Y, 1), Width), X);
    Ids[0] =
        B.CreateOr(B.CreateShl(B.CreateLShr(Lane, 2), 1), B.CreateAnd(X, 1));
    Ids[1] =
        B.CreateOr(B.CreateAnd(Y, -2), B.CreateAnd(B.CreateLShr(Lane, 1), 1));
    Ids[2] = Call(Intrinsic::opencl_get_local_id, 2);
  }

  Value *get(IRBuilder<> &B, Value *Dimension) const {
    if (const auto *Number = dyn_cast<ConstantInt>(Dimension))
      return Ids[std::min<uint64_t>(Number->getZExtValue(), 2)];
    return B.CreateSelect(
        B.CreateIsNull(Dimension), Ids[0],
        B.CreateSelect(B.CreateICmpEQ(Dimension, B.getInt32(1)), Ids[1],
                       Ids[2]));
  }

  Value *getLinearId(IRBuilder<> &B) const {
    return B.CreateAdd(
        B.CreateMul(B.CreateAdd(B.CreateMul(Ids[2], Height), Ids[1]), Width),
        Ids[0]);
  }
};
} // namespace

bool KGPU::arrangeInQuads(Function &F) {
  Module &M = *F.getParent();
  if (!needsQuads(M))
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
  if (getTargetFeatureFlag(KF_TILED_WORK_ITEMS))
    M.getOrInsertNamedMetadata(Mark::LinearWorkItems);
  if (!hasEvenExtents(M))
    return true;
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  const WorkItemPosition Position(B);
  for (CallInst *Call : Calls) {
    B.SetInsertPoint(Call);
    Call->replaceAllUsesWith(Call->arg_empty()
                                 ? Position.getLinearId(B)
                                 : Position.get(B, Call->getArgOperand(0)));
    Call->eraseFromParent();
  }
  return true;
}
