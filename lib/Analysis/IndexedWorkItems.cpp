//===- IndexedWorkItems.cpp - Dimensions that index memory ----------------===//

#include "Analysis/IndexedWorkItems.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static constexpr unsigned NumDimensions = 3,
                          AllDimensions = (1 << NumDimensions) - 1;

namespace {
/// What a number tells of the work-item that computes it, by dimensions.
struct Origin {
  /// It differs for any two that differ in this dimension alone.
  unsigned Counts = 0;
  /// It may change with this dimension.
  unsigned Varies = 0;
  /// All work-items add it, and it may lead far away: ranges can start at large
  /// numbers, too.
  bool IsOffset = false;
};
} // namespace

static constexpr Origin Unknown = {0, AllDimensions, false};

/// Of a sum or a product.
static Origin join(Origin A, Origin B) {
  return {(A.Counts & ~B.Varies) | (B.Counts & ~A.Varies), A.Varies | B.Varies,
          !(A.Counts | B.Counts) && (A.IsOffset || B.IsOffset)};
}

static Origin getDimension(const Value &V) {
  const auto *Call = dyn_cast<CallInst>(&V);
  const auto *Dimension =
      Call && KGPU::getIntrinsicID(*Call) == Intrinsic::opencl_get_global_id
          ? dyn_cast<ConstantInt>(Call->getArgOperand(0))
          : nullptr;
  if (!Dimension || Dimension->getValue().uge(NumDimensions))
    return Unknown;
  const unsigned Bit = 1u << Dimension->getZExtValue();
  return {Bit, Bit, false};
}

/// Whether different operands on one side give different results.
static bool keepsApart(const Operator &Operation, const DataLayout &DL) {
  switch (Operation.getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
    return true;
  case Instruction::Mul:
  case Instruction::Shl:
    return cast<OverflowingBinaryOperator>(Operation).hasNoSignedWrap();
  case Instruction::Or:
    return haveNoCommonBitsSet(Operation.getOperand(0), Operation.getOperand(1),
                               DL);
  default:
    return false;
  }
}

static Origin getOrigin(const Value &V, const DataLayout &DL,
                        unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 6;
  constexpr unsigned SmallBits = 30;
  if (isa<Constant, Argument>(V)) {
    const auto *Number = dyn_cast<ConstantInt>(&V);
    return {0, 0, !Number || !Number->getValue().isSignedIntN(SmallBits)};
  }
  const auto *Operation = dyn_cast<Operator>(&V);
  if (!Operation || Depth == MaxDepth)
    return Unknown;
  if (isa<SExtInst, ZExtInst>(V))
    return getOrigin(*Operation->getOperand(0), DL, Depth + 1);
  if (!keepsApart(*Operation, DL))
    return getDimension(V);
  const Origin A = getOrigin(*Operation->getOperand(0), DL, Depth + 1),
               B = getOrigin(*Operation->getOperand(1), DL, Depth + 1);
  const bool IsProduct = Operation->getOpcode() == Instruction::Mul ||
                         Operation->getOpcode() == Instruction::Shl;
  return IsProduct || !(A.IsOffset || B.IsOffset) ? join(A, B) : Unknown;
}

/// The dimensions that tell where \p Pointer leads to.
static unsigned getDimensions(const Value *Pointer, const DataLayout &DL) {
  Origin All;
  while (const auto *Step = dyn_cast<Operator>(Pointer)) {
    const auto *GEP = dyn_cast<GEPOperator>(Step);
    if (GEP && GEP->isInBounds()) {
      for (const Use &Index : GEP->indices()) {
        const Origin New = getOrigin(*Index, DL);
        All = New.IsOffset ? Unknown : join(All, New);
      }
    } else if (Step->getOpcode() != Instruction::BitCast) {
      return 0;
    }
    Pointer = Step->getOperand(0);
  }
  return isa<Argument, GlobalVariable>(Pointer) ? All.Counts : 0;
}

/// Pixels outside of an image can't be written.
static unsigned getDimensionsOfPixel(const CallInst &Call,
                                     const DataLayout &DL) {
  if (KGPU::getIntrinsicID(Call) != Intrinsic::kgpu_image_store)
    return 0;
  unsigned Dimensions = 0;
  const Value *Rest = Call.getArgOperand(1);
  while (const auto *Insert = dyn_cast<InsertElementInst>(Rest)) {
    Dimensions |= getOrigin(*Insert->getOperand(1), DL).Counts;
    Rest = Insert->getOperand(0);
  }
  return Dimensions;
}

/// The dimensions in which work-items that come through \p Block differ in what
/// they reach.
static unsigned getDimensions(const BasicBlock &Block, const DataLayout &DL) {
  unsigned Dimensions = 0;
  for (const Instruction &I : Block) {
    if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
      const Type *Element =
          Pointer->getType()->getNonOpaquePointerElementType();
      // Only bytes can be so many, where pointers are long.
      if (DL.getPointerSize(GLOBAL_ADDR_SPACE) == 4 || !Element->isIntegerTy(8))
        Dimensions |= getDimensions(Pointer, DL);
    }
    if (const auto *Call = dyn_cast<CallInst>(&I))
      Dimensions |= getDimensionsOfPixel(*Call, DL);
  }
  return Dimensions;
}

/// Whether the least of all numbers of work-items, as a signed one, passes.
static bool isUpperLimit(const Value *Condition) {
  const Value *A, *B;
  if (match(Condition, m_LogicalAnd(m_Value(A), m_Value(B))))
    return isUpperLimit(A) && isUpperLimit(B);
  ICmpInst::Predicate Predicate;
  return match(Condition, m_ICmp(Predicate, m_Value(A), m_Value(B))) &&
         ((Predicate == ICmpInst::ICMP_SLT && getDimension(*A).Counts) ||
          (Predicate == ICmpInst::ICMP_SGT && getDimension(*B).Counts));
}

unsigned KGPU::getIndexedDimensions(const Function &F) {
  // What a function gets may differ by work-item.
  if (!isOpenclKernelFunction(F))
    return 0;
  const DataLayout &DL = F.getParent()->getDataLayout();
  unsigned Indexed = AllDimensions;
  // The dimensions that some way from the entry to a block leaves open.
  DenseMap<const BasicBlock *, unsigned> Open;
  SmallVector<std::pair<const BasicBlock *, unsigned>, 16> Work = {
      {&F.getEntryBlock(), AllDimensions}};
  while (!Work.empty() && Indexed) {
    auto [Block, Left] = Work.pop_back_val();
    unsigned &Known = Open[Block];
    Left &= ~Known;
    Known |= Left;
    if (Left)
      Left &= ~getDimensions(*Block, DL) & Indexed;
    if (!Left)
      continue;
    const Instruction *End = Block->getTerminator();
    if (isa<ReturnInst>(End))
      Indexed &= ~Left;
    const auto *Branch = dyn_cast<BranchInst>(End);
    if (Branch && Branch->isConditional() &&
        isUpperLimit(Branch->getCondition()))
      Work.emplace_back(Branch->getSuccessor(0), Left);
    else
      for (const BasicBlock *Next : successors(Block))
        Work.emplace_back(Next, Left);
  }
  return Indexed;
}
