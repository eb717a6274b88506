//===- PrecomputeLoopExpressions.cpp - Tables for induction variables -----===//
//
// Replaces expressions of an induction variable and constants with loads from a
// table of constants, if they cost more than a load, such as a division and a
// remainder. The table has an element for each integer from the lowest to the
// highest value of the induction variable:
//
//   %i = phi [ 1, %entry ], [ %next, %loop ]
//   %q = udiv 100000, %i
//   %r = urem %q, 77
// becomes
//   %k = sub %i, 1
//   %p = getelementptr @table, 0, %k
//   %r = load i32, %p
//
// Only for loops that are too long for full unrolling, which folds such
// expressions, and for short tables. Off by default: -disable-pcle=false
// enables the pass.
//
//===----------------------------------------------------------------------===//

#include "Analysis/CostModel.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
    getLoopAnalysisUsage(AU);
  }
};

/// An induction variable whose start, step and trip count are constant.
struct Induction {
  PHINode *Phi;
  int64_t Start, Step;
  unsigned Iterations;
};

/// The expressions of a loop that contain only one induction variable and
/// constants.
class InductionExpressions {
public:
  explicit InductionExpressions(const Induction &From) : From(From) {}
  void collect(const Loop &L);
  /// Replaces expressions that cost more than a load.
  bool replaceByTables(const DataLayout &Layout);

private:
  bool isKnown(const Value *V) const {
    return V == From.Phi || isa<ConstantInt>(V) ||
           Members.count(const_cast<Value *>(V));
  }
  unsigned getCost(Value *V, SmallPtrSetImpl<Value *> &Seen) const;
  Constant *evaluate(Instruction &Root, int64_t Counter,
                     const DataLayout &Layout) const;
  Constant *makeTable(Instruction &Root, const DataLayout &Layout) const;
  void readFromTable(Instruction &Root, Constant &Table) const;

  const Induction &From;
  SmallSetVector<Value *, 16> Members; ///< Each after its operands.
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

void InductionExpressions::collect(const Loop &L) {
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

/// In cycles, as measured.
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

unsigned InductionExpressions::getCost(Value *V,
                                       SmallPtrSetImpl<Value *> &Seen) const {
  auto *I = dyn_cast<BinaryOperator>(V);
  if (!I || !Seen.insert(I).second)
    return 0;
  return ::getCost(I->getOpcode()) + getCost(I->getOperand(0), Seen) +
         getCost(I->getOperand(1), Seen);
}

Constant *InductionExpressions::evaluate(Instruction &Root, int64_t Counter,
                                         const DataLayout &Layout) const {
  DenseMap<const Value *, Constant *> Known;
  Known[From.Phi] = ConstantInt::getSigned(From.Phi->getType(), Counter);
  const auto Get = [&](Value *V) {
    auto *C = dyn_cast<Constant>(V);
    return C ? C : Known.lookup(V);
  };
  for (Value *V : Members) {
    auto *I = cast<BinaryOperator>(V);
    Constant *X = Get(I->getOperand(0)), *Y = Get(I->getOperand(1));
    // Expressions that divide by zero aren't replaced, but others are.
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

/// Creates a table with an element for each integer from the lowest to the
/// highest value of the induction variable. Returns null if the expression
/// can't be evaluated for one of its values.
Constant *InductionExpressions::makeTable(Instruction &Root,
                                          const DataLayout &Layout) const {
  const int64_t Last = From.Start + From.Step * (From.Iterations - 1);
  const int64_t First = std::min(From.Start, Last);
  SmallVector<Constant *, 64> Elements(std::abs(Last - From.Start) + 1,
                                       Constant::getNullValue(Root.getType()));
  for (unsigned Iteration = 0; Iteration != From.Iterations; ++Iteration) {
    const int64_t Counter = From.Start + From.Step * Iteration;
    Constant *Value = evaluate(Root, Counter, Layout);
    if (!Value)
      return nullptr;
    Elements[Counter - First] = Value;
  }
  return ConstantArray::get(ArrayType::get(Root.getType(), Elements.size()),
                            Elements);
}

void InductionExpressions::readFromTable(Instruction &Root,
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

bool InductionExpressions::replaceByTables(const DataLayout &Layout) {
  constexpr unsigned LoadCost = 28; // With the address.
  SmallVector<WeakTrackingVH, 4> Replaced;
  // Only roots, which other code uses, get a table: their operands are dead
  // then.
  for (Value *V : reverse(Members)) {
    auto &Root = *cast<Instruction>(V);
    const bool IsRoot =
        !all_of(Root.users(), [&](User *U) { return Members.count(U); });
    SmallPtrSet<Value *, 16> Seen;
    if (!IsRoot || getCost(&Root, Seen) <= LoadCost)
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

static Optional<Induction> findInduction(const Loop &L, ScalarEvolution &SE) {
  /// Longer tables would displace others from the constant registers.
  constexpr unsigned MaxElements = 256;
  const unsigned Iterations = SE.getSmallConstantTripCount(&L);
  // The unroller fully unrolls these loops.
  if (!Iterations || uint64_t(Iterations) * KGPU::LoopWork(L).Size <=
                         KGPU::FullUnrollThreshold)
    return None;
  for (PHINode &Phi : L.getHeader()->phis()) {
    if (!Phi.getType()->isIntegerTy() ||
        Phi.getType()->getIntegerBitWidth() > 32)
      continue;
    const auto *AddRec = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(&Phi));
    if (!AddRec || AddRec->getLoop() != &L || !AddRec->isAffine())
      continue;
    const auto *Start = dyn_cast<SCEVConstant>(AddRec->getStart()),
               *Step = dyn_cast<SCEVConstant>(AddRec->getStepRecurrence(SE));
    if (!Start || !Step)
      continue;
    const Induction Result{&Phi, Start->getAPInt().getSExtValue(),
                           Step->getAPInt().getSExtValue(), Iterations};
    if (Result.Step &&
        std::abs(Result.Step) * int64_t(Iterations) <= MaxElements)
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
    if (const Optional<Induction> From = findInduction(*L, SE)) {
      InductionExpressions Expressions(*From);
      Expressions.collect(*L);
      Changed |= Expressions.replaceByTables(F.getParent()->getDataLayout());
    }
  return Changed;
}
