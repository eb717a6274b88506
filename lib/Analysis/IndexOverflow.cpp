//===- IndexOverflow.cpp - Indexes that lead back into an object ----------===//

#include "Analysis/IndexOverflow.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// No element lies further away from where its pointer leads to.
static constexpr uint64_t MaxDistance = uint64_t(1) << 30;

/// What work-items and the turns of loops count up to. There may be more of
/// them, but then their multiples leave the object on the way: only a kernel
/// that wants numbers to overflow has larger factors than any row.
static constexpr uint64_t MaxCount = uint64_t(1) << 16;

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
/// How far from 0 a number can be, if nothing overflows.
struct Reach {
  uint64_t Distance;
  /// Whether it is made of what is counted. A row times their number is a count
  /// again: the places in all rows.
  bool Counts = false;

  bool isSmall() const { return Counts || Distance <= MaxCount; }
  /// Whether it is still made of what is counted together with \p Other.
  bool countsWith(const Reach &Other) const {
    return (Counts || Other.Counts) && isSmall() && Other.isSmall();
  }
};

class ReachAnalysis {
public:
  ReachAnalysis(unsigned Bits, const DataLayout &DL) : MaxBits(Bits), DL(DL) {}
  bool canLeadBack(const Operator &Operation) {
    return leadsBack(getResult(Operation).Distance, *Operation.getType());
  }

private:
  Reach get(const Value &V);
  Reach getResult(const Operator &Operation);
  Reach getProduct(Reach A, Reach B) const;
  Reach getChoice(const PHINode &Phi);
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

/// Narrow numbers that overflow are always small enough.
bool ReachAnalysis::leadsBack(uint64_t Distance, const Type &T) const {
  const uint64_t Half = getHalf(std::min(MaxBits, T.getScalarSizeInBits()));
  return Distance > Half &&
         Distance - Half >= Half - std::min(Half, MaxDistance);
}

Reach ReachAnalysis::getProduct(Reach A, Reach B) const {
  const uint64_t Distance = SaturatingMultiply(A.Distance, B.Distance);
  if (A.Counts && B.Counts)
    return {std::max(Distance / MaxCount, MaxCount), true};
  return {Distance, A.countsWith(B)};
}

Reach ReachAnalysis::getResult(const Operator &Operation) {
  const unsigned Bits = Operation.getType()->getScalarSizeInBits();
  const uint64_t Half = getHalf(Bits);
  const Reach A = get(*Operation.getOperand(0));
  Reach B = get(*Operation.getOperand(1)), Result;
  switch (Operation.getOpcode()) {
  case Instruction::Shl:
    B = {B.Distance < Bits ? uint64_t(1) << B.Distance : UINT64_MAX};
    LLVM_FALLTHROUGH;
  case Instruction::Mul:
    Result = getProduct(A, B);
    break;
  default:
    Result = {SaturatingAdd(A.Distance, B.Distance), A.countsWith(B)};
  }
  // The flag says nothing about what the operands have lost before, nor about
  // an address of fewer bits.
  if (cast<OverflowingBinaryOperator>(Operation).hasNoSignedWrap() &&
      Bits <= MaxBits && std::max(A.Distance, B.Distance) <= Half)
    Result.Distance = std::min(Result.Distance, Half);
  return Result;
}

/// A loop doesn't get far if its steps are small.
Reach ReachAnalysis::getChoice(const PHINode &Phi) {
  // Thousands of indexes may depend on one that is chosen in as many places.
  constexpr unsigned MostPlaces = 256;
  if (Phi.getNumIncomingValues() > MostPlaces)
    return {UINT64_MAX};
  Reach Result{0};
  for (const Value *V : Phi.incoming_values()) {
    const Value *Step;
    const bool IsCounter = match(V, m_c_Add(m_Specific(&Phi), m_Value(Step))) ||
                           match(V, m_Sub(m_Specific(&Phi), m_Value(Step)));
    Reach Next = get(IsCounter ? *Step : *V);
    if (IsCounter && Next.Distance <= MaxCount)
      Next = {MaxCount, true};
    Result = {std::max(Result.Distance, Next.Distance),
              Result.countsWith(Next)};
  }
  return Result;
}

Reach ReachAnalysis::get(const Value &V) {
  const APInt *C;
  if (match(&V, m_APInt(C)))
    return {C->abs().getLimitedValue()};
  const uint64_t Half = getHalf(V.getType()->getScalarSizeInBits());
  if (++Visited > MaxVisited)
    return {Half};
  if (KGPU::isWorkItemCount(V))
    return {std::min(Half, MaxCount), true};
  const auto *Operation = dyn_cast<Operator>(&V);
  Reach Result{Half};
  switch (Operation ? Operation->getOpcode() : 0) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Mul:
  case Instruction::Shl:
    Result = getResult(*Operation);
    // Nobody takes this apart, so it counts as it is.
    if (leadsBack(Result.Distance, *V.getType()))
      return {Half};
    return Result;
  case Instruction::PHI:
    Result = getChoice(cast<PHINode>(V));
    break;
  case Instruction::SExt:
  case Instruction::Trunc:
    Result = get(*Operation->getOperand(0));
    break;
  case Instruction::ZExt:
  case Instruction::LShr:
  case Instruction::UDiv:
  case Instruction::URem:
    Result = get(*Operation->getOperand(0));
    if (!Result.Counts)
      Result = {Half >> (ComputeNumSignBits(&V, DL) - 1)};
    break;
  default:
    Result = {Half >> (ComputeNumSignBits(&V, DL) - 1)};
  }
  return {std::min(Result.Distance, Half), Result.Counts};
}

bool KGPU::canLeadBack(const Value &V, unsigned Bits, const DataLayout &DL) {
  return isa<OverflowingBinaryOperator>(V) &&
         ReachAnalysis(Bits, DL).canLeadBack(cast<Operator>(V));
}
