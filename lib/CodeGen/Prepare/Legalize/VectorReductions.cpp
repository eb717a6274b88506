//===- VectorReductions.cpp - One value of all elements -------------------===//

#include "CodeGen/Prepare/Legalize/VectorReductions.h"
#include "IR/Rewrite/BalancedTree.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include <numeric>

using namespace llvm;

namespace {
/// How two values become one: an operator or, if that is 0, an intrinsic.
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

static Value *joinElements(IntrinsicInst &Call, const Operation &Op) {
  IRBuilder<> B(&Call);
  if (isa<FPMathOperator>(Call))
    B.setFastMathFlags(Call.getFastMathFlags());
  const auto JoinTwo = [&](Value *X, Value *Y) -> Value * {
    return Op.Operator
               ? B.CreateBinOp(Instruction::BinaryOps(Op.Operator), X, Y)
               : B.CreateBinaryIntrinsic(Op.Function, X, Y);
  };
  // Sums and products of floats begin with an operand.
  SmallVector<Value *, 16> Parts(Call.arg_begin(), std::prev(Call.arg_end()));
  const bool IsOrdered = !Parts.empty() && !Call.hasAllowReassoc();
  Value *Vector = Call.getArgOperand(Parts.size());
  for (unsigned N = 0;
       N != cast<FixedVectorType>(Vector->getType())->getNumElements(); ++N)
    Parts.push_back(B.CreateExtractElement(Vector, N));
  if (IsOrdered)
    return std::accumulate(Parts.begin() + 1, Parts.end(), Parts[0], JoinTwo);
  return KGPU::combineAsTree(std::move(Parts), JoinTwo);
}

void KGPU::expandVectorReductions(Function &F) {
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (const Operation *Op = findOperation(I)) {
      I.replaceAllUsesWith(joinElements(cast<IntrinsicInst>(I), *Op));
      I.eraseFromParent();
    }
}
