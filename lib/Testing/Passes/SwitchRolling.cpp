//===- SwitchRolling.cpp - Cases that differ in a number ------------------===//
//
// Cases of one switch that do the same with numbers that grow evenly become one
// block, which computes its numbers from the switch's condition:
//
//   case 3: f(10);  case 4: f(12);  ...  case 7: f(18);
//   if (3 <= x && x <= 7) f(2 * x + 4);
//
// In no pipeline: `kclc-opt -run=switchrolling` runs it. Kernels and GL shaders
// are left alone even there.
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

/// The cases of a switch, compared with the first one.
class Cases {
public:
  explicit Cases(SwitchInst &Switch)
      : Switch(Switch), First(Switch.case_begin()->getCaseSuccessor()),
        End(First->getSingleSuccessor()) {}

  /// Whether one block can do the work of all.
  bool areAlike();
  void roll();

private:
  bool haveEvenValues() const;
  bool compare(BasicBlock &Case, uint64_t Number);
  bool compare(Use &Operand, Use &Other, uint64_t Number);
  bool compareResults(BasicBlock &Case) const;

  SwitchInst &Switch;
  BasicBlock *const First, *const End;
  /// How much the number of the first case's operand grows with each case.
  MapVector<Use *, APInt> Steps;
  /// What stands in the first case for an instruction of the current one.
  DenseMap<const Value *, const Value *> Counterparts;
};

} // namespace

char SwitchRolling::ID;
INITIALIZE_PASS(SwitchRolling, "switchrolling", "Rolling Switch Statement",
                false, false)

/// Selection needs a number in place of this operand.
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
    // What isn't plain arithmetic has its numbers for a mode or a slot.
    return !KGPU::isCreateMap(Id) && !Call->hasFnAttr(Attribute::Speculatable);
  }
}

bool Cases::haveEvenValues() const {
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

/// Whether two values that were computed in front of the switch are the same.
static bool isDuplicate(const Value *A, const Value *B, unsigned Depth = 0) {
  constexpr unsigned MostDepth = 8;
  if (A == B || Depth == MostDepth)
    return A == B;
  const auto *I = dyn_cast<Instruction>(A), *J = dyn_cast<Instruction>(B);
  return I && J && !isa<PHINode, AllocaInst>(I) && !I->mayReadOrWriteMemory() &&
         I->isSameOperationAs(J) &&
         all_of(zip(I->operands(), J->operands()), [&](const auto &Pair) {
           return isDuplicate(std::get<0>(Pair), std::get<1>(Pair), Depth + 1);
         });
}

/// \p Number counts the cases from 0; \p Operand belongs to the first one.
bool Cases::compare(Use &Operand, Use &Other, uint64_t Number) {
  const auto Local = Counterparts.find(Other);
  if (Local != Counterparts.end())
    return Local->second == Operand;
  const auto *From = dyn_cast<ConstantInt>(Operand);
  const auto *To = dyn_cast<ConstantInt>(Other);
  if (!From || !To || From->getType() != To->getType())
    return isDuplicate(Operand, Other);
  const APInt Growth = To->getValue() - From->getValue();
  const auto Step = Steps.find(&Operand);
  if (Step != Steps.end())
    return Growth == Step->second * Number;
  if (Growth.isZero())
    return true;
  if (Number != 1 || From->getType() != Switch.getCondition()->getType() ||
      isConstOnlyArg(Operand))
    return false;
  Steps.insert({&Operand, Growth});
  return true;
}

bool Cases::compare(BasicBlock &Case, uint64_t Number) {
  if (Case.size() != First->size())
    return false;
  Counterparts.clear();
  for (auto [I, J] : zip(*First, Case)) {
    if (!I.isSameOperationAs(&J))
      return false;
    for (const unsigned N : seq(0u, I.getNumOperands()))
      if (!compare(I.getOperandUse(N), J.getOperandUse(N), Number))
        return false;
    Counterparts[&J] = &I;
  }
  return compareResults(Case);
}

/// The first case's result must do for this one, too.
bool Cases::compareResults(BasicBlock &Case) const {
  return all_of(End->phis(), [&](const PHINode &Phi) {
    const auto Own = Counterparts.find(Phi.getIncomingValueForBlock(&Case));
    return Own != Counterparts.end() &&
           Own->second == Phi.getIncomingValueForBlock(First);
  });
}

bool Cases::areAlike() {
  if (!End || !haveEvenValues())
    return false;
  uint64_t Number = 0;
  for (const auto &Case : Switch.cases()) {
    BasicBlock *Block = Case.getCaseSuccessor();
    // The first one is compared with itself, which its results have to pass.
    if (Block->getSinglePredecessor() != Switch.getParent() ||
        Block->getSingleSuccessor() != End || !compare(*Block, Number++))
      return false;
  }
  return true;
}

void Cases::roll() {
  Value *Condition = Switch.getCondition();
  const ConstantInt *Least = Switch.case_begin()->getCaseValue(), *Most = Least;
  const APInt Start = Least->getValue();
  SmallVector<BasicBlock *, 8> Others;
  for (const auto &Case : Switch.cases()) {
    const ConstantInt *Value = Case.getCaseValue();
    if (Value->getValue().slt(Least->getValue()))
      Least = Value;
    if (Value->getValue().sgt(Most->getValue()))
      Most = Value;
    if (Case.getCaseSuccessor() != First)
      Others.push_back(Case.getCaseSuccessor());
  }
  const bool Rises = Least->getValue() == Start;

  // An operation promises only what it promises in every case.
  for (Instruction &I : *First)
    I.dropUnknownNonDebugMetadata();
  for (BasicBlock *Other : Others)
    for (auto [I, J] : zip(*First, *Other))
      I.andIRFlags(&J);
  for (const auto &[Operand, Growth] : Steps) {
    IRBuilder<> B(cast<Instruction>(Operand->getUser()));
    const APInt Step = Rises ? Growth : -Growth;
    const APInt &Number = cast<ConstantInt>(*Operand)->getValue();
    Value *Grown = B.CreateMul(B.getInt(Step), Condition);
    Operand->set(B.CreateAdd(Grown, B.getInt(Number - Step * Start)));
  }

  IRBuilder<> B(&Switch);
  B.CreateCondBr(B.CreateAnd(B.CreateICmpSGE(Condition, (Value *)Least),
                             B.CreateICmpSLE(Condition, (Value *)Most)),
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
  constexpr unsigned LeastCases = 5, MostBits = 32;
  SmallVector<SwitchInst *, 4> Switches;
  for (BasicBlock &Block : F) {
    auto *Switch = dyn_cast<SwitchInst>(Block.getTerminator());
    if (Switch && Switch->getNumCases() >= LeastCases &&
        Switch->getCondition()->getType()->getIntegerBitWidth() <= MostBits)
      Switches.push_back(Switch);
  }
  bool Changed = false;
  for (SwitchInst *Switch : Switches)
    if (Cases All(*Switch); All.areAlike()) {
      All.roll();
      Changed = true;
    }
  return Changed;
}
