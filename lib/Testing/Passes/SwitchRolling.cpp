//===- SwitchRolling.cpp - Merge switch cases that differ in constants ----===//
//
// Merges the cases of a switch if their blocks only differ in integer constants
// that are a linear function of the case value. One block then computes these
// from the condition:
//
//   case 3: f(10);  case 4: f(12);  ...  case 7: f(18);
//   if (3 <= x && x <= 7) f(2 * x + 4);
//
// Needs at least five cases with consecutive values. No pipeline runs this
// pass, only `kclc-opt -run=switchrolling`, and it doesn't change kernels and
// GL shaders.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Testing/Passes/TestingPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {

class SwitchRolling : public FunctionPass {
public:
  static char ID;
  SwitchRolling() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};

/// The cases of a switch. Each is compared with the first one.
class Cases {
public:
  explicit Cases(SwitchInst &Switch)
      : Switch(Switch), First(Switch.case_begin()->getCaseSuccessor()),
        End(First->getSingleSuccessor()) {}

  /// Whether one block can replace those of all cases.
  bool canRoll();
  void roll();

private:
  bool haveConsecutiveValues() const;
  bool compare(BasicBlock &Case, uint64_t CaseNo);
  bool compare(Use &Operand, Use &Other, uint64_t CaseNo);
  bool compareResults(BasicBlock &Case) const;

  SwitchInst &Switch;
  BasicBlock *const First, *const End;
  /// The increment per case of each constant operand that differs. The operands
  /// are those of the first case.
  MapVector<Use *, APInt> Steps;
  /// Maps instructions of the current case to those of the first one.
  DenseMap<const Value *, const Value *> Counterparts;
};

} // namespace

char SwitchRolling::ID;
INITIALIZE_PASS(SwitchRolling, "switchrolling", "Rolling Switch Statement",
                false, false)

/// Whether instruction selection requires a constant for \p Operand.
static bool isConstOnlyArg(const Use &Operand) {
  const auto &I = *cast<Instruction>(Operand.getUser());
  const unsigned N = Operand.getOperandNo();
  if (isa<ExtractElementInst>(I))
    return N == 1;
  if (isa<InsertElementInst>(I))
    return N == 2;
  if (isa<GetElementPtrInst>(I) && N > 0)
    return std::next(gep_type_begin(I), N - 1).isStruct();
  const auto *Call = dyn_cast<CallBase>(&I);
  if (!Call || !Call->isArgOperand(&Operand))
    return false;
  const unsigned Id = KGPU::getIntrinsicID(I);
  switch (Id) {
  case 0:
    return false;
  case Intrinsic::kgpu_atomic_op_uav:
    return N == 0 || N == 1 || N == 3;
  case Intrinsic::kgpu_atomic64_add_oob:
  case Intrinsic::kgpu_atomic64_and_oob:
  case Intrinsic::kgpu_atomic64_imax_oob:
  case Intrinsic::kgpu_atomic64_imin_oob:
  case Intrinsic::kgpu_atomic64_or_oob:
  case Intrinsic::kgpu_atomic64_umax_oob:
  case Intrinsic::kgpu_atomic64_umin_oob:
  case Intrinsic::kgpu_atomic64_xchg_oob:
  case Intrinsic::kgpu_atomic64_xor_oob:
  case Intrinsic::kgpu_atomic_add_oob:
  case Intrinsic::kgpu_atomic_and_oob:
  case Intrinsic::kgpu_atomic_imax_oob:
  case Intrinsic::kgpu_atomic_imin_oob:
  case Intrinsic::kgpu_atomic_or_oob:
  case Intrinsic::kgpu_atomic_umax_oob:
  case Intrinsic::kgpu_atomic_umin_oob:
  case Intrinsic::kgpu_atomic_xchg_oob:
  case Intrinsic::kgpu_atomic_xor_oob:
  case Intrinsic::kgpu_ldck:
  case Intrinsic::kgpu_noptr_ldck:
    return N == 4;
  case Intrinsic::kgpu_atomic64_cmp_xchg_oob:
  case Intrinsic::kgpu_atomic_cmp_xchg_oob:
    return N == 5;
  case Intrinsic::kgpu_atomic64_dec_oob:
  case Intrinsic::kgpu_atomic64_inc_oob:
  case Intrinsic::kgpu_atomic_dec_oob:
  case Intrinsic::kgpu_atomic_inc_oob:
  case Intrinsic::kgpu_fstga:
  case Intrinsic::kgpu_setup_bary_derivatives:
  case Intrinsic::kgpu_stga:
    return N == 3;
  case Intrinsic::kgpu_calc_offset_bary_coords:
    return N == 11;
  case Intrinsic::kgpu_fldga:
  case Intrinsic::kgpu_ildga:
  case Intrinsic::kgpu_uldga:
    return N == 2;
  case Intrinsic::kgpu_fldlw:
  case Intrinsic::kgpu_ldlv:
  case Intrinsic::kgpu_ldlw:
    return N == 1;
  case Intrinsic::kgpu_gl_vk_ldlv:
  case Intrinsic::kgpu_interpAt:
    return N == 0;
  case Intrinsic::kgpu_interp:
    return N <= 2;
  case Intrinsic::kgpu_interpolate:
    return N == 0 || N == 2 || N == 3;
  case Intrinsic::kgpu_load_uav:
  case Intrinsic::kgpu_store_uav:
    return N <= 1;
  default:
    // Constants of other intrinsics may be modes or slots, unless they are
    // plain arithmetic.
    return !KGPU::isCreateMap(Id) && !Call->hasFnAttr(Attribute::Speculatable);
  }
}

bool Cases::haveConsecutiveValues() const {
  Optional<int64_t> Before, Step;
  for (const auto &Case : Switch.cases()) {
    const int64_t Value = Case.getCaseValue()->getSExtValue();
    if (Before && !Step)
      Step = Value - *Before;
    if (Before && (Value - *Before != *Step || std::abs(*Step) != 1))
      return false;
    Before = Value;
  }
  return true;
}

/// Whether two values from before the switch are equal.
static bool isDuplicate(const Value *A, const Value *B, unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 8;
  if (A == B || Depth == MaxDepth)
    return A == B;
  const auto *I = dyn_cast<Instruction>(A), *J = dyn_cast<Instruction>(B);
  return I && J && !isa<PHINode, AllocaInst>(I) && !I->mayReadOrWriteMemory() &&
         I->isSameOperationAs(J) &&
         all_of(zip(I->operands(), J->operands()), [&](const auto &Pair) {
           return isDuplicate(std::get<0>(Pair), std::get<1>(Pair), Depth + 1);
         });
}

/// Compares \p Other, an operand of case \p CaseNo, with \p Operand, the same
/// operand of the first case, which has number 0.
bool Cases::compare(Use &Operand, Use &Other, uint64_t CaseNo) {
  const auto Local = Counterparts.find(Other);
  if (Local != Counterparts.end())
    return Local->second == Operand;
  const auto *From = dyn_cast<ConstantInt>(Operand);
  const auto *To = dyn_cast<ConstantInt>(Other);
  if (!From || !To || From->getType() != To->getType())
    return isDuplicate(Operand, Other);
  const APInt Increment = To->getValue() - From->getValue();
  const auto Step = Steps.find(&Operand);
  if (Step != Steps.end())
    return Increment == Step->second * CaseNo;
  if (Increment.isZero())
    return true;
  if (CaseNo != 1 || From->getType() != Switch.getCondition()->getType() ||
      isConstOnlyArg(Operand))
    return false;
  Steps.insert({&Operand, Increment});
  return true;
}

bool Cases::compare(BasicBlock &Case, uint64_t CaseNo) {
  if (Case.size() != First->size())
    return false;
  Counterparts.clear();
  for (auto [I, J] : zip(*First, Case)) {
    if (!I.isSameOperationAs(&J))
      return false;
    for (const unsigned N : seq(0u, I.getNumOperands()))
      if (!compare(I.getOperandUse(N), J.getOperandUse(N), CaseNo))
        return false;
    Counterparts[&J] = &I;
  }
  return compareResults(Case);
}

/// Whether PHIs at the end of the switch use the same results of both cases.
bool Cases::compareResults(BasicBlock &Case) const {
  return all_of(End->phis(), [&](const PHINode &Phi) {
    const auto Own = Counterparts.find(Phi.getIncomingValueForBlock(&Case));
    return Own != Counterparts.end() &&
           Own->second == Phi.getIncomingValueForBlock(First);
  });
}

bool Cases::canRoll() {
  if (!End || !haveConsecutiveValues())
    return false;
  uint64_t CaseNo = 0;
  for (const auto &Case : Switch.cases()) {
    BasicBlock *Block = Case.getCaseSuccessor();
    // Also compares the first case with itself: its PHI operands have to be
    // instructions of the block.
    if (Block->getSinglePredecessor() != Switch.getParent() ||
        Block->getSingleSuccessor() != End || !compare(*Block, CaseNo++))
      return false;
  }
  return true;
}

void Cases::roll() {
  Value *Condition = Switch.getCondition();
  const ConstantInt *Min = Switch.case_begin()->getCaseValue(), *Max = Min;
  const APInt Start = Min->getValue();
  SmallVector<BasicBlock *, 8> Others;
  for (const auto &Case : Switch.cases()) {
    const ConstantInt *Value = Case.getCaseValue();
    if (Value->getValue().slt(Min->getValue()))
      Min = Value;
    if (Value->getValue().sgt(Max->getValue()))
      Max = Value;
    if (Case.getCaseSuccessor() != First)
      Others.push_back(Case.getCaseSuccessor());
  }
  const bool IsAscending = Min->getValue() == Start;

  // Keeps only the flags that instructions have in all cases.
  for (Instruction &I : *First)
    I.dropUnknownNonDebugMetadata();
  for (BasicBlock *Other : Others)
    for (auto [I, J] : zip(*First, *Other))
      I.andIRFlags(&J);
  for (const auto &[Operand, Increment] : Steps) {
    IRBuilder<> B(cast<Instruction>(Operand->getUser()));
    const APInt Step = IsAscending ? Increment : -Increment;
    const APInt &Initial = cast<ConstantInt>(*Operand)->getValue();
    Value *Scaled = B.CreateMul(B.getInt(Step), Condition);
    Operand->set(B.CreateAdd(Scaled, B.getInt(Initial - Step * Start)));
  }

  IRBuilder<> B(&Switch);
  B.CreateCondBr(B.CreateAnd(B.CreateICmpSGE(Condition, (Value *)Min),
                             B.CreateICmpSLE(Condition, (Value *)Max)),
                 First, Switch.getDefaultDest());
  Switch.eraseFromParent();
  for (BasicBlock *Other : Others) {
    End->removePredecessor(Other, /*KeepOneInputPHIs=*/true);
    Other->dropAllReferences();
  }
  for (BasicBlock *Other : Others)
    Other->eraseFromParent();
}

bool SwitchRolling::runOnFunction(Function &F) {
  if (F.getParent()->getNamedMetadata("opencl.kernels") ||
      ProgramKind(*F.getParent()).isGL())
    return false;
  constexpr unsigned MinCases = 5, MaxBits = 32;
  SmallVector<SwitchInst *, 4> Switches;
  for (BasicBlock &Block : F) {
    auto *Switch = dyn_cast<SwitchInst>(Block.getTerminator());
    if (Switch && Switch->getNumCases() >= MinCases &&
        Switch->getCondition()->getType()->getIntegerBitWidth() <= MaxBits)
      Switches.push_back(Switch);
  }
  bool Changed = false;
  for (SwitchInst *Switch : Switches)
    if (Cases All(*Switch); All.canRoll()) {
      All.roll();
      Changed = true;
    }
  return Changed;
}
