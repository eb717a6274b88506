//===- RemainderVersioning.cpp - Skip the division of small dividends -----===//
//
// Wraps indexes around by a subtraction if they are less than twice the
// divisor, and only divides otherwise. Kernels on rings and tori compute all
// indexes with remainders, although only those of the border differ:
//
//   l = (i - 1 + n) % n                  if (i < n) {
//   r = (i + 1) % n                        l = min(i - 1 + n, i - 1)
//                                    =>    r = min(i + 1, i + 1 - n)
//                                        } else {
//                                          l = (i - 1 + n) % n
//                                          r = (i + 1) % n
//                                        }
//
// Only for dividends that contain the divisor or a small constant as an addend:
// others are probably larger. The remainders of a block share a branch.
//
// Without this, simulations with periodic borders run up to twice as long.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include <map>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class RemainderVersioning : public FunctionPass {
public:
  static char ID;
  RemainderVersioning() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
};

/// The dividend of a remainder, as a sum.
struct Dividend {
  explicit Dividend(const BinaryOperator &Remainder);

  Value *Whole, *Divisor;
  /// The dividend without the constant, and without the divisor if that is
  /// added.
  Value *Center = nullptr;
  int64_t Offset = 0;
  bool AddsDivisor = false, IsSigned;
};

/// The remainders of a block that share a branch.
class Versions {
public:
  explicit Versions(BasicBlock &Block);
  bool isEmpty() const { return Remainders.empty(); }
  void create();

private:
  bool canHoist(Value &V, const Instruction &Before, unsigned Depth) const;
  void hoist(Value &V, Instruction &Before);

  SmallSetVector<BinaryOperator *, 8> Remainders;
};
} // namespace

char RemainderVersioning::ID;
INITIALIZE_PASS(RemainderVersioning, "kgpu-remainder-versioning",
                "Skip the division of small dividends", false, false)

FunctionPass *llvm::createRemainderVersioningPass() {
  return new RemainderVersioning;
}

/// Whether \p V is an argument, or the size of the dispatch: its double is
/// computed once for all work-items.
static bool isSameForDispatch(const Value &V) {
  const auto *Call = dyn_cast<CallInst>(&V);
  switch (Call ? KGPU::getIntrinsicID(*Call) : 0) {
  case Intrinsic::opencl_get_global_size:
  case Intrinsic::opencl_get_local_size:
  case Intrinsic::opencl_get_num_groups:
    return true;
  default:
    return isa<Argument>(V);
  }
}

/// Whether \p X is a sum with \p Divisor, or of an index and a small constant.
/// Other values, such as products in a generator of random numbers, are
/// probably large.
static bool isSmallSum(Value *X, const Value &Divisor, unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 3, MaxConstant = 64;
  const APInt *C;
  Value *A, *B;
  if (Depth == MaxDepth)
    return false;
  if (match(X, m_Sub(m_Value(A), m_Value())))
    return isSmallSum(A, Divisor, Depth + 1);
  // Unrolled loops may have a constant first operand.
  if (match(X, m_c_Add(m_APInt(C), m_Value(A))) && C->abs().ule(MaxConstant) &&
      (!isa<BinaryOperator>(A) || match(A, m_Add(m_Value(), m_Value()))))
    return true;
  if (!match(X, m_Add(m_Value(A), m_Value(B))))
    return false;
  return A == &Divisor || B == &Divisor || isSmallSum(A, Divisor, Depth + 1) ||
         isSmallSum(B, Divisor, Depth + 1);
}

static bool isCandidate(const Instruction &I) {
  Value *X, *W;
  return match(&I, m_IRem(m_Value(X), m_Value(W))) &&
         I.getType()->isIntegerTy(32) && isSameForDispatch(*W) &&
         isSmallSum(X, *W) && none_of(X->users(), [&](const User *U) {
           return match(U, m_IDiv(m_Specific(X), m_Specific(W)));
         });
}

Dividend::Dividend(const BinaryOperator &Remainder)
    : Whole(Remainder.getOperand(0)), Divisor(Remainder.getOperand(1)),
      IsSigned(Remainder.getOpcode() == Instruction::SRem) {
  constexpr unsigned MaxTerms = 8;
  SmallVector<Value *, MaxTerms> Terms = {Whole};
  bool IsSimple = true;
  const APInt *C;
  Value *A, *B;
  for (unsigned N = 0; N != Terms.size(); ++N) {
    if (Terms.size() < MaxTerms &&
        match(Terms[N], m_Add(m_Value(A), m_Value(B))))
      Terms.append({A, B});
    else if (match(Terms[N], m_APInt(C)))
      Offset += C->getSExtValue();
    else if (Terms[N] == Divisor && !AddsDivisor)
      AddsDivisor = true;
    else if (!Center)
      Center = Terms[N];
    else
      IsSimple = false;
  }
  if (IsSimple && Center)
    return;
  // Only the last addition is considered if there are several variables.
  Offset = 0;
  AddsDivisor = false;
  if (match(Whole, m_Add(m_Value(Center), m_APInt(C))))
    Offset = C->getSExtValue();
  else
    Center = Whole;
  if (match(Center, m_c_Add(m_Value(A), m_Specific(Divisor)))) {
    AddsDivisor = true;
    Center = A;
  }
}

//===----------------------------------------------------------------------===//
// Dividends
//===----------------------------------------------------------------------===//

/// Whether \p V is available at \p Before, or can be computed there.
bool Versions::canHoist(Value &V, const Instruction &Before,
                        unsigned Depth) const {
  constexpr unsigned MaxDepth = 6;
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || I->getParent() != Before.getParent() || I->comesBefore(&Before))
    return true;
  return Depth != MaxDepth &&
         ((isa<BinaryOperator, CastInst>(I) && !I->isIntDivRem()) ||
          isSameForDispatch(*I)) &&
         all_of(I->operands(), [&](Value *Operand) {
           return canHoist(*Operand, Before, Depth + 1);
         });
}

void Versions::hoist(Value &V, Instruction &Before) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || I->getParent() != Before.getParent() || I->comesBefore(&Before))
    return;
  for (Value *Operand : I->operands())
    hoist(*Operand, Before);
  I->moveBefore(&Before);
}

Versions::Versions(BasicBlock &Block) {
  constexpr unsigned MaxRemainders = 32;
  for (Instruction &I : Block)
    if (Remainders.size() != MaxRemainders && isCandidate(I) &&
        (Remainders.empty() || all_of(I.operands(), [&](Value *Operand) {
           return canHoist(*Operand, *Remainders.front(), 0);
         })))
      Remainders.insert(cast<BinaryOperator>(&I));
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

namespace {
/// Dividends of the same divisor that only differ by constants. If they are
/// computed around an index that is less than the divisor, as i - 1 + n and i +
/// 1 are, the condition tests this index.
struct DividendGroup {
  bool IsCentered = false;
  int64_t First = INT64_MAX, Last = INT64_MIN;
  Value *Lowest = nullptr;
};
} // namespace

/// The highest dividend of other groups, in multiples of the divisor.
static unsigned getLimit(const Dividend &X) { return X.AddsDivisor ? 3 : 2; }

/// Emits the bound of the tested value, which is computed once for all
/// work-items.
static Value *createBound(IRBuilder<> &B, const Dividend &X,
                          const DividendGroup &G) {
  constexpr int64_t MaxDistance = 1 << 28;
  const int64_t Distance = G.IsCentered ? std::max(-G.First, G.Last) : 0,
                MinSize = std::max<int64_t>(Distance, 1);
  if (Distance > MaxDistance)
    return B.getInt32(0);
  // Sums with a larger divisor could overflow, and be negative if it is signed.
  const int64_t MaxSize = (X.IsSigned && G.IsCentered ? 1u << 30
                           : X.IsSigned               ? INT32_MAX
                                                      : 1u << 31) -
                          Distance;
  Value *Size = B.CreateSelect(
      B.CreateICmpULE(B.CreateSub(X.Divisor, B.getInt32(MinSize)),
                      B.getInt32(MaxSize - MinSize)),
      X.Divisor, B.getInt32(0));
  if (G.IsCentered)
    return Size;
  Value *Bound = Size;
  for (unsigned N = 1; N != getLimit(X); ++N)
    Bound = B.CreateBinaryIntrinsic(Intrinsic::uadd_sat, Bound, Size);
  // Larger numbers are negative.
  if (X.IsSigned)
    Bound =
        B.CreateBinaryIntrinsic(Intrinsic::umin, Bound, B.getInt32(1u << 31));
  return B.CreateBinaryIntrinsic(Intrinsic::usub_sat, Bound,
                                 B.getInt32(G.Last - G.First));
}

/// Emits the remainder of a small dividend.
static Value *wrap(IRBuilder<> &B, const Dividend &X, bool IsCentered) {
  const auto SelectLower = [&](Value *V, Value *Other) {
    return B.CreateBinaryIntrinsic(Intrinsic::umin, V, Other);
  };
  if (!IsCentered) {
    Value *Result = X.Whole, *Rest = X.Whole;
    for (unsigned N = 1; N != getLimit(X); ++N) {
      Rest = B.CreateSub(Rest, X.Divisor);
      Result = SelectLower(Result, Rest);
    }
    return Result;
  }
  if (!X.Offset)
    return X.Center;
  Value *Sum = B.CreateAdd(X.Center, B.getInt32(X.Offset));
  return SelectLower(Sum, X.Offset < 0 ? B.CreateAdd(Sum, X.Divisor)
                                       : B.CreateSub(Sum, X.Divisor));
}

void Versions::create() {
  Instruction *First = Remainders.front();
  using Key = std::tuple<Value *, Value *, unsigned>;
  SmallVector<Dividend, 8> Dividends;
  MapVector<Key, bool> Centers;
  for (BinaryOperator *I : Remainders) {
    for (Value *Operand : I->operands())
      hoist(*Operand, *First);
    const Dividend X(*I);
    Dividends.push_back(X);
    Centers[{X.Center, X.Divisor, X.IsSigned}] |= X.AddsDivisor && X.Offset;
  }
  const auto IsCentered = [&](const Dividend &X) {
    // Without the divisor, i - 1 may be negative.
    return (X.AddsDivisor || X.Offset >= 0) &&
           Centers[{X.Center, X.Divisor, X.IsSigned}];
  };
  MapVector<Key, std::pair<Dividend *, DividendGroup>> Groups;
  for (Dividend &X : Dividends) {
    auto &[Any, G] = Groups[{X.Center, X.Divisor,
                             4 * (X.AddsDivisor && !IsCentered(X)) +
                                 2 * IsCentered(X) + X.IsSigned}];
    Any = &X;
    G.IsCentered = IsCentered(X);
    if (X.Offset < G.First) {
      G.First = X.Offset;
      G.Lowest = G.IsCentered ? X.Center : X.Whole;
    }
    G.Last = std::max(G.Last, X.Offset);
  }
  IRBuilder<> B(First);
  Value *Test = nullptr;
  for (const auto &[Base, Group] : Groups) {
    const auto &[X, G] = Group;
    Value *IsLarge = B.CreateICmpUGE(G.Lowest, createBound(B, *X, G));
    Test = Test ? B.CreateOr(Test, IsLarge) : IsLarge;
  }
  Instruction *Slow =
      SplitBlockAndInsertIfThen(Test, First, /*Unreachable=*/false);
  BasicBlock *Fast = Slow->getParent()->getSinglePredecessor();
  B.SetInsertPoint(Fast->getTerminator());
  // Copies of an unrolled loop may compute the same remainder.
  std::map<std::tuple<Value *, Value *, int64_t, bool, bool>, PHINode *>
      Results;
  for (const auto &[I, X] : zip(Remainders, Dividends)) {
    PHINode *&Result =
        Results[{X.Center, X.Divisor, X.Offset, X.AddsDivisor, X.IsSigned}];
    if (Result) {
      I->replaceAllUsesWith(Result);
      I->eraseFromParent();
      continue;
    }
    Result =
        PHINode::Create(I->getType(), 2, "", &Slow->getSuccessor(0)->front());
    I->replaceAllUsesWith(Result);
    I->moveBefore(Slow);
    Result->addIncoming(wrap(B, X, IsCentered(X)), Fast);
    Result->addIncoming(I, Slow->getParent());
  }
}

bool RemainderVersioning::runOnFunction(Function &F) {
  if (none_of(instructions(F), isCandidate) || skipFunction(F))
    return false;
  SmallVector<BasicBlock *, 16> Blocks;
  for (BasicBlock &Block : F)
    Blocks.push_back(&Block);
  bool Changed = false;
  for (BasicBlock *Block : Blocks) {
    Versions V(*Block);
    if (V.isEmpty())
      continue;
    V.create();
    Changed = true;
  }
  return Changed;
}
