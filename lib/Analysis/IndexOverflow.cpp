//===- IndexOverflow.cpp - Indexes that lead back into an object ----------===//

#include "Analysis/IndexOverflow.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// No element lies further away from where its pointer leads to.
static constexpr uint64_t MaxDistance = uint64_t(1) << 30;

/// Whether \p Variable is the input of a vertex shader that numbers vertices or
/// instances.
static bool isCountingInput(const Value &Variable) {
  const auto *G = dyn_cast<GlobalVariable>(Variable.stripPointerCasts());
  const NamedMDNode *Symbols =
      G && G->getParent()
          ? G->getParent()->getNamedMetadata("kgpu.symbols.input")
          : nullptr;
  return Symbols && any_of(Symbols->operands(), [G](const MDNode *Record) {
           if (KGPUSymbolAllocInfo::getVariable(*Record) != G)
             return false;
           KGPUSymbolAllocInfo Symbol;
           KGPUSymbolAllocInfo::getSymbolMetadata(Record, Symbol);
           const unsigned Usage = SymbolDataType::Usage.get(Symbol.DataType);
           return Usage == Usage_Vertex || Usage == Usage_Instance;
         });
}

bool KGPU::isWorkItemCount(const Value &V) {
  const auto *Call = dyn_cast<CallInst>(&V);
  switch (Call ? KGPU::getIntrinsicID(*Call) : 0) {
  case Intrinsic::opencl_get_global_id:
  case Intrinsic::opencl_get_global_size:
  case Intrinsic::opencl_get_group_id:
  case Intrinsic::opencl_get_num_groups:
  case Intrinsic::opencl_get_local_id:
  case Intrinsic::opencl_get_local_size:
  case Intrinsic::opencl_get_local_linear_id:
    return true;
  case Intrinsic::kgpu_global_iget_reg:
    return isCountingInput(*Call->getArgOperand(0));
  default:
    return false;
  }
}

namespace {
/// How far from 0 numbers can be, if nothing overflows. Whether a store is lost
/// may depend on the answer, so it rests on nothing but what is known: somebody
/// has more work-items, or longer loops, than seems likely.
class ReachAnalysis {
public:
  ReachAnalysis(unsigned Bits, const DataLayout &DL) : MaxBits(Bits), DL(DL) {}
  bool canLeadBack(const Operator &Operation);

private:
  uint64_t get(const Value &V);
  uint64_t getResult(const Operator &Operation);
  uint64_t getChoice(const PHINode &Phi);
  uint64_t getJoined(const Operator &Operation);
  uint64_t getKnown(const Value &V) const;
  bool leadsBack(uint64_t Distance, const Type &T) const;

  static constexpr unsigned MaxVisited = 32;
  unsigned Visited = 0;
  const unsigned MaxBits;
  const DataLayout &DL;
};
} // namespace

static uint64_t getHalf(unsigned Bits) {
  return uint64_t(1) << (std::min(Bits, 64u) - 1);
}

/// Narrow numbers that overflow are always small enough, and half of their
/// range already does: it is the least number.
bool ReachAnalysis::leadsBack(uint64_t Distance, const Type &T) const {
  const uint64_t Half = getHalf(std::min(MaxBits, T.getScalarSizeInBits()));
  return Distance >= Half &&
         Distance - Half >= Half - std::min(Half, MaxDistance);
}

uint64_t ReachAnalysis::getResult(const Operator &Operation) {
  const unsigned Bits = Operation.getType()->getScalarSizeInBits();
  const uint64_t Half = getHalf(Bits), A = get(*Operation.getOperand(0)),
                 B = get(*Operation.getOperand(1));
  uint64_t Result;
  switch (Operation.getOpcode()) {
  case Instruction::Shl:
    Result = SaturatingMultiply(A, B < Bits ? uint64_t(1) << B : UINT64_MAX);
    break;
  case Instruction::Mul:
    Result = SaturatingMultiply(A, B);
    break;
  default:
    Result = SaturatingAdd(A, B);
  }
  // The flag says nothing about what the operands have lost before, nor about
  // an address of fewer bits.
  if (cast<OverflowingBinaryOperator>(Operation).hasNoSignedWrap() &&
      Bits <= MaxBits && std::max(A, B) <= Half)
    Result = std::min(Result, Half - 1);
  return Result;
}

/// Whether \p Phi and \p Next count up from a constant and meet \p Limit.
static bool countsTo(const PHINode &Phi, const Value &Next,
                     const APInt &Limit) {
  const APInt *Start, *Step;
  return Phi.getNumIncomingValues() == 2 &&
         match(&Next, m_Add(m_Specific(&Phi), m_APInt(Step))) &&
         match(Phi.getIncomingValue(Phi.getIncomingValue(0) == &Next),
               m_APInt(Start)) &&
         !Step->isZero() && Start->ult(Limit) &&
         (Limit - *Start).urem(*Step) == 0;
}

/// What \p Phi can get from its \p N-th block, if that compares it with a
/// constant to get there.
static ConstantRange getLimits(const PHINode &Phi, unsigned N) {
  const Value &V = *Phi.getIncomingValue(N);
  const auto *Branch =
      dyn_cast<BranchInst>(Phi.getIncomingBlock(N)->getTerminator());
  ICmpInst::Predicate Relation;
  const APInt *Limit;
  if (!Branch || Branch->isUnconditional() ||
      Branch->getSuccessor(0) == Branch->getSuccessor(1) ||
      !match(Branch->getCondition(),
             m_ICmp(Relation, m_Specific(&V), m_APInt(Limit))))
    return ConstantRange::getFull(V.getType()->getScalarSizeInBits());
  if (Branch->getSuccessor(0) != Phi.getParent())
    Relation = ICmpInst::getInversePredicate(Relation);
  if (Relation == ICmpInst::ICMP_NE && countsTo(Phi, V, *Limit))
    Relation = ICmpInst::ICMP_ULT;
  return ConstantRange::makeExactICmpRegion(Relation, *Limit);
}

uint64_t ReachAnalysis::getChoice(const PHINode &Phi) {
  // Thousands of indexes may depend on one that is chosen in as many places.
  constexpr unsigned MostPlaces = 256;
  const uint64_t Half = getHalf(Phi.getType()->getScalarSizeInBits());
  if (Phi.getNumIncomingValues() > MostPlaces)
    return Half;
  uint64_t Result = 0;
  for (unsigned N = 0; N != Phi.getNumIncomingValues(); ++N) {
    const Value &V = *Phi.getIncomingValue(N);
    const ConstantRange Limits = getLimits(Phi, N);
    // Without a limit, what a loop counts can be anything.
    if (!Limits.isFullSet())
      Result = std::max({Result, Limits.getSignedMin().abs().getLimitedValue(),
                         Limits.getSignedMax().abs().getLimitedValue()});
    else if (match(&V, m_c_Add(m_Specific(&Phi), m_Value())) ||
             match(&V, m_Sub(m_Specific(&Phi), m_Value())))
      Result = std::max(Result, Half);
    else
      Result = std::max(Result, get(V));
  }
  return Result;
}

/// What is known of the bits of \p V.
uint64_t ReachAnalysis::getKnown(const Value &V) const {
  const uint64_t Distance = getHalf(V.getType()->getScalarSizeInBits()) >>
                            (ComputeNumSignBits(&V, DL) - 1);
  // Products of two words just fit into 64 bits.
  return isKnownNonNegative(&V, DL) ? Distance - 1 : Distance;
}

static bool isMinimum(const Value &V) {
  const unsigned Id = KGPU::getIntrinsicID(cast<CallInst>(V));
  return Id == Intrinsic::smin || Id == Intrinsic::kgpu_imin;
}

/// What hands on an operand, or most of its bits, also hands on how far that
/// has overflowed: the next sum may lead back.
uint64_t ReachAnalysis::getJoined(const Operator &Operation) {
  uint64_t Result = getKnown(Operation);
  const uint64_t Half = getHalf(Operation.getType()->getScalarSizeInBits());
  if (Result >= Half)
    for (const Value *Operand : Operation.operand_values())
      if (Operand->getType() == Operation.getType())
        if (const uint64_t Reach = get(*Operand); Reach > Half)
          Result = std::max(Result, Reach);
  return Result;
}

uint64_t ReachAnalysis::get(const Value &V) {
  const APInt *C;
  if (match(&V, m_APInt(C)))
    return C->abs().getLimitedValue();
  const uint64_t Half = getHalf(V.getType()->getScalarSizeInBits());
  if (++Visited > MaxVisited)
    return Half;
  const auto *Operation = dyn_cast<Operator>(&V);
  switch (Operation ? Operation->getOpcode() : 0) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Mul:
  case Instruction::Shl: {
    const uint64_t Result = getResult(*Operation);
    // Nobody takes this apart, so it counts as it is.
    return leadsBack(Result, *V.getType()) ? Half : Result;
  }
  case Instruction::PHI:
    return getChoice(cast<PHINode>(V));
  case Instruction::SExt: {
    const Value &Narrow = *Operation->getOperand(0);
    const uint64_t NarrowHalf =
                       getHalf(Narrow.getType()->getScalarSizeInBits()),
                   Reach = get(Narrow);
    // What has overflowed is as far from its way back as before.
    return Reach > NarrowHalf ? 2 * Half - (2 * NarrowHalf - Reach) : Reach;
  }
  case Instruction::Trunc:
    return std::min(get(*Operation->getOperand(0)), Half);
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
  case Instruction::Select:
    return getJoined(*Operation);
  case Instruction::Call:
    return isMinimum(V) ? getJoined(*Operation) : getKnown(V);
  default:
    return getKnown(V);
  }
}

/// Whether \p Sum counts in steps that lead around soon, and back to elements
/// that exist: not each iteration has to access one.
static bool isLongStep(const Operator &Sum) {
  constexpr unsigned ShortBits = 20;
  const Value *X;
  const APInt *Step;
  if (!match(&Sum, m_Add(m_Value(X), m_APInt(Step))) ||
      Step->isSignedIntN(ShortBits))
    return false;
  const auto *Phi = dyn_cast<PHINode>(X);
  return Phi && is_contained(Phi->incoming_values(), &Sum);
}

bool ReachAnalysis::canLeadBack(const Operator &Operation) {
  const Type &T = *Operation.getType();
  const uint64_t Distance = getResult(Operation);
  return leadsBack(Distance, T) ||
         (Distance >= getHalf(T.getScalarSizeInBits()) &&
          isLongStep(Operation));
}

bool KGPU::canLeadBack(const Value &V, unsigned Bits, const DataLayout &DL) {
  return isa<OverflowingBinaryOperator>(V) &&
         ReachAnalysis(Bits, DL).canLeadBack(cast<Operator>(V));
}
