//===- VectorReductions.cpp - Expand vector reductions --------------------===//

#include "CodeGen/Prepare/Legalize/VectorReductions.h"
#include "IR/Rewrite/BalancedTree.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include <numeric>

using namespace llvm;

namespace {
/// How a reduction combines two scalars: with an operator or, if that is 0,
/// with an intrinsic.
struct Operation {
  Intrinsic::ID Reduction;
  unsigned Operator;
  Intrinsic::ID Function;
};
} // namespace

static const Operation *findOperation(const Instruction &I) {
  static constexpr Operation Operations[] = {
      {Intrinsic::vector_reduce_add, Instruction::Add, 0},
      {Intrinsic::vector_reduce_mul, Instruction::Mul, 0},
      {Intrinsic::vector_reduce_and, Instruction::And, 0},
      {Intrinsic::vector_reduce_or, Instruction::Or, 0},
      {Intrinsic::vector_reduce_xor, Instruction::Xor, 0},
      {Intrinsic::vector_reduce_fadd, Instruction::FAdd, 0},
      {Intrinsic::vector_reduce_fmul, Instruction::FMul, 0},
      {Intrinsic::vector_reduce_smax, 0, Intrinsic::smax},
      {Intrinsic::vector_reduce_smin, 0, Intrinsic::smin},
      {Intrinsic::vector_reduce_umax, 0, Intrinsic::umax},
      {Intrinsic::vector_reduce_umin, 0, Intrinsic::umin},
      {Intrinsic::vector_reduce_fmax, 0, Intrinsic::maxnum},
      {Intrinsic::vector_reduce_fmin, 0, Intrinsic::minnum},
  };
  const auto *Call = dyn_cast<IntrinsicInst>(&I);
  if (!Call)
    return nullptr;
  const Operation *Found = find_if(Operations, [Call](const Operation &Each) {
    return Each.Reduction == Call->getIntrinsicID();
  });
  return Found == std::end(Operations) ? nullptr : Found;
}

static Value *expand(IntrinsicInst &Call, const Operation &Op) {
  IRBuilder<> B(&Call);
  if (isa<FPMathOperator>(Call))
    B.setFastMathFlags(Call.getFastMathFlags());
  const auto Combine = [&](Value *X, Value *Y) -> Value * {
    return Op.Operator
               ? B.CreateBinOp(Instruction::BinaryOps(Op.Operator), X, Y)
               : B.CreateBinaryIntrinsic(Op.Function, X, Y);
  };
  // Floating-point additions and multiplications have a start value.
  SmallVector<Value *, 16> Values(Call.arg_begin(), std::prev(Call.arg_end()));
  const bool IsOrdered = !Values.empty() && !Call.hasAllowReassoc();
  Value *Vector = Call.getArgOperand(Values.size());
  for (unsigned N = 0;
       N != cast<FixedVectorType>(Vector->getType())->getNumElements(); ++N)
    Values.push_back(B.CreateExtractElement(Vector, N));
  if (IsOrdered)
    return std::accumulate(Values.begin() + 1, Values.end(), Values[0],
                           Combine);
  return KGPU::combineAsTree(std::move(Values), Combine);
}

void KGPU::expandVectorReductions(Function &F) {
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (const Operation *Op = findOperation(I)) {
      I.replaceAllUsesWith(expand(cast<IntrinsicInst>(I), *Op));
      I.eraseFromParent();
    }
}
