//===- PrecomputeLoopExpressions.cpp - Tables for counters ----------------===//
//
// What a loop computes from its counter alone is known before the program runs.
// Where that takes divisions, reading the result from a table of constants is
// faster.
//
//   %i = phi [ 1, %entry ], [ %next, %loop ]
//   %q = udiv 100000, %i
//   %r = urem %q, 77
//
// becomes
//
//   %k = sub %i, 1
//   %p = getelementptr @table, 0, %k
//   %r = load i32, %p
//
//===----------------------------------------------------------------------===//

#include "Analysis/CostModel.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Transforms/Unroll/LoopWork.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

static cl::opt<bool> Disable("disable-pcle", cl::Hidden, cl::init(true),
                             cl::desc("Disable Precomputing Loop Expressions"));

namespace {
class PrecomputeLoopExpressions : public FunctionPass {
public:
  static char ID;
  PrecomputeLoopExpressions() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    getLoopAnalysisUsage(AU);
  }
};

/// A header's PHI node that runs through \p Iterations numbers.
struct Counter {
  PHINode *Phi;
  int64_t Start, Step;
  unsigned Iterations;
};

/// All that a loop computes from one counter and constants.
class CounterExpressions {
public:
  explicit CounterExpressions(const Counter &From) : From(From) {}
  void collect(const Loop &L);
  /// Replaces those that take longer than to read them.
  bool tabulate(const DataLayout &Layout);

private:
  bool isKnown(const Value *V) const {
    return V == From.Phi || isa<ConstantInt>(V) ||
           Members.count(const_cast<Value *>(V));
  }
  unsigned getCost(Value *V, SmallPtrSetImpl<Value *> &Seen) const;
  Constant *evaluate(Instruction &Root, int64_t Number,
                     const DataLayout &Layout) const;
  Constant *makeTable(Instruction &Root, const DataLayout &Layout) const;
  void readFromTable(Instruction &Root, Constant &Table) const;

  const Counter &From;
  SmallSetVector<Value *, 16> Members; ///< each behind its operands
};
} // namespace

char PrecomputeLoopExpressions::ID;
INITIALIZE_PASS(PrecomputeLoopExpressions, "precompute-loop-expr",
                "Precomputing Loop Expressions", false, false)

FunctionPass *llvm::createPrecomputeLoopExpressionsPass() {
  return Disable ? nullptr : new PrecomputeLoopExpressions;
}

//===----------------------------------------------------------------------===//
// Expressions
//===----------------------------------------------------------------------===//

void CounterExpressions::collect(const Loop &L) {
  SmallVector<Value *, 16> Worklist{From.Phi};
  while (!Worklist.empty())
    for (User *U : Worklist.pop_back_val()->users()) {
      auto *I = dyn_cast<BinaryOperator>(U);
      if (!I || !L.contains(I) || !I->getType()->isIntegerTy() ||
          I->getType()->getIntegerBitWidth() > 32 ||
          !all_of(I->operands(),
                  [&](const Use &Operand) { return isKnown(Operand); }))
        continue;
      if (Members.insert(I))
        Worklist.push_back(I);
    }
}

/// Measured, in cycles.
static unsigned getCost(unsigned Opcode) {
  switch (Opcode) {
  case Instruction::UDiv:
  case Instruction::SDiv:
    return 14;
  case Instruction::URem:
  case Instruction::SRem:
    return 26;
  default:
    return 1;
  }
}

unsigned CounterExpressions::getCost(Value *V,
                                     SmallPtrSetImpl<Value *> &Seen) const {
  auto *I = dyn_cast<BinaryOperator>(V);
  if (!I || !Seen.insert(I).second)
    return 0;
  return ::getCost(I->getOpcode()) + getCost(I->getOperand(0), Seen) +
         getCost(I->getOperand(1), Seen);
}

Constant *CounterExpressions::evaluate(Instruction &Root, int64_t Number,
                                       const DataLayout &Layout) const {
  DenseMap<const Value *, Constant *> Known;
  Known[From.Phi] = ConstantInt::getSigned(From.Phi->getType(), Number);
  const auto Get = [&](Value *V) {
    auto *C = dyn_cast<Constant>(V);
    return C ? C : Known.lookup(V);
  };
  for (Value *V : Members) {
    auto *I = cast<BinaryOperator>(V);
    Constant *X = Get(I->getOperand(0)), *Y = Get(I->getOperand(1));
    // A division by zero in one expression is no reason against the others.
    Constant *Result =
        X && Y ? ConstantFoldBinaryOpOperands(I->getOpcode(), X, Y, Layout)
               : nullptr;
    Known[I] = Result && isa<ConstantInt>(Result) ? Result : nullptr;
    if (I == &Root)
      break;
  }
  return Known.lookup(&Root);
}

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

/// One element for each number from the first to the last; null where an
/// expression has no value.
Constant *CounterExpressions::makeTable(Instruction &Root,
                                        const DataLayout &Layout) const {
  const int64_t Last = From.Start + From.Step * (From.Iterations - 1);
  const int64_t First = std::min(From.Start, Last);
  SmallVector<Constant *, 64> Elements(std::abs(Last - From.Start) + 1,
                                       Constant::getNullValue(Root.getType()));
  for (unsigned Iteration = 0; Iteration != From.Iterations; ++Iteration) {
    const int64_t Number = From.Start + From.Step * Iteration;
    Constant *Value = evaluate(Root, Number, Layout);
    if (!Value)
      return nullptr;
    Elements[Number - First] = Value;
  }
  return ConstantArray::get(ArrayType::get(Root.getType(), Elements.size()),
                            Elements);
}

void CounterExpressions::readFromTable(Instruction &Root,
                                       Constant &Table) const {
  Module &M = *Root.getModule();
  auto *Global = new GlobalVariable(
      M, Table.getType(), /*isConstant=*/true, GlobalValue::InternalLinkage,
      &Table, "tx", nullptr, GlobalValue::NotThreadLocal, CONSTANT_ADDR_SPACE);
  Global->setUnnamedAddr(GlobalValue::UnnamedAddr::Global);
  const int64_t First =
      std::min(From.Start, From.Start + From.Step * (From.Iterations - 1));
  IRBuilder<> B(&Root);
  Value *Index =
      B.CreateSub(From.Phi, ConstantInt::getSigned(From.Phi->getType(), First));
  Value *Address = B.CreateInBoundsGEP(
      Table.getType(), Global,
      {B.getInt32(0), B.CreateZExtOrTrunc(Index, B.getInt32Ty())}, "txgep");
  Root.replaceAllUsesWith(B.CreateLoad(Root.getType(), Address, "txld"));
}

bool CounterExpressions::tabulate(const DataLayout &Layout) {
  constexpr unsigned ToRead = 28; // and to find the place
  SmallVector<WeakTrackingVH, 4> Replaced;
  // From the end: what only a replaced expression needs goes with it.
  for (Value *V : reverse(Members)) {
    auto &Root = *cast<Instruction>(V);
    const bool IsRoot =
        !all_of(Root.users(), [&](User *U) { return Members.count(U); });
    SmallPtrSet<Value *, 16> Seen;
    if (!IsRoot || getCost(&Root, Seen) <= ToRead)
      continue;
    if (Constant *Table = makeTable(Root, Layout)) {
      readFromTable(Root, *Table);
      Replaced.emplace_back(&Root);
    }
  }
  return RecursivelyDeleteTriviallyDeadInstructionsPermissive(Replaced);
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

static Optional<Counter> findCounter(const Loop &L, ScalarEvolution &SE) {
  /// Longer tables would push others out of the constant registers.
  constexpr unsigned MostElements = 256;
  const unsigned Iterations = SE.getSmallConstantTripCount(&L);
  // The unroller asks the same.
  if (!Iterations || uint64_t(Iterations) * KGPU::LoopWork(L).Size <=
                         KGPU::FullUnrollThreshold)
    return None;
  for (PHINode &Phi : L.getHeader()->phis()) {
    if (!Phi.getType()->isIntegerTy() ||
        Phi.getType()->getIntegerBitWidth() > 32)
      continue;
    const auto *Numbers = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(&Phi));
    if (!Numbers || Numbers->getLoop() != &L || !Numbers->isAffine())
      continue;
    const auto *Start = dyn_cast<SCEVConstant>(Numbers->getStart()),
               *Step = dyn_cast<SCEVConstant>(Numbers->getStepRecurrence(SE));
    if (!Start || !Step)
      continue;
    const Counter Result{&Phi, Start->getAPInt().getSExtValue(),
                         Step->getAPInt().getSExtValue(), Iterations};
    if (Result.Step &&
        std::abs(Result.Step) * int64_t(Iterations) <= MostElements)
      return Result;
  }
  return None;
}

bool PrecomputeLoopExpressions::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  for (const Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (const Optional<Counter> From = findCounter(*L, SE)) {
      CounterExpressions Expressions(*From);
      Expressions.collect(*L);
      Changed |= Expressions.tabulate(F.getParent()->getDataLayout());
    }
  return Changed;
}
