//===- ScalarVectorReassociate.cpp - Shared parts of float sums -----------===//
//
// Neighbouring sums and products begin with the operands that they share, with
// constants, and with what is the same for a whole wave: that part is computed
// once, or before all others start. Only programs that allow another order get
// this, and not beyond the end of a block.
//
//   %x = fadd (fadd %a, %u), %v      %s = fadd %v, %u
//   %y = fadd (fadd %b, %u), %v  =>  %x = fadd %s, %a
//                                    %y = fadd %s, %b
//
//===----------------------------------------------------------------------===//

#include "Analysis/Uniformity.h"
#include "Passes.h"
#include "Transforms/Scalar/FloatTrees.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "Transforms/Scalar/VectorTrees.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> Enable(
    "enable-uniform-reassociate", cl::Hidden,
    cl::desc("Enable uniform reassociation in scalar vector reassociate"));

namespace {

/// A tree that waits for another one with the same operands.
struct WindowInstruction {
  Instruction *Inst;
  FastMathFlags Flags;
  ValueList Operands;
};

/// The sums of a block, or its products.
struct Expressions {
  SmallVector<WindowInstruction, 6> Window; ///< the newest at the end
  OperandPairs Pairs;
};

class ScalarVectorReassociate : public FunctionPass {
public:
  static char ID;
  ScalarVectorReassociate() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }

private:
  /// Those of the same kind.
  Expressions &getExpressions(const Instruction &Root) {
    return Root.getOpcode() == Instruction::FMul ? Products : Sums;
  }
  void visit(Instruction &Root);
  bool joinWithOther(Expressions &Known, WindowInstruction &New);
  void reassociate(WindowInstruction &Tree);
  void release(Expressions &Known, size_t Most);

  FloatRanks *Ranks = nullptr;
  Expressions Sums, Products;
  SmallVector<Instruction *, 16> Dead;
};

} // namespace

char ScalarVectorReassociate::ID;
INITIALIZE_PASS(ScalarVectorReassociate, "scalarvector-reassociate",
                "Reassociate Scalar Vector expression", false, false)

FunctionPass *llvm::createScalarVectorReassociatePass() {
  return Enable ? new ScalarVectorReassociate : nullptr;
}

void ScalarVectorReassociate::reassociate(WindowInstruction &Tree) {
  rebuild(*Tree.Inst, Tree.Flags, Tree.Operands);
  retire(*Tree.Inst, Dead);
}

/// Keeps at most \p Most trees waiting, and gives up on the oldest others, but
/// for those that begin with a pair which somebody else computes.
void ScalarVectorReassociate::release(Expressions &Known, size_t Most) {
  while (Known.Window.size() > Most) {
    WindowInstruction &Oldest = Known.Window.front();
    if (Known.Pairs.match(Oldest.Operands))
      reassociate(Oldest);
    Known.Window.erase(Known.Window.begin());
  }
}

/// Moves the operands that \p A and \p B have in common to the front of both,
/// in the same order. Both are sorted by rank.
static unsigned moveCommonToFront(ValueList &A, ValueList &B) {
  SmallVector<std::pair<size_t, size_t>, 8> Common;
  for (size_t I = 0, J = 0; I != A.size() && J != B.size();) {
    if (A[I] == B[J])
      Common.push_back({I++, J++});
    else if (A[I].Rank > B[J].Rank)
      ++I;
    else
      ++J;
  }
  if (Common.size() >= 2)
    for (size_t N = 0; N != Common.size(); ++N) {
      std::swap(A[N], A[Common[N].first]);
      std::swap(B[N], B[Common[N].second]);
    }
  return Common.size();
}

bool ScalarVectorReassociate::joinWithOther(Expressions &Known,
                                            WindowInstruction &New) {
  for (WindowInstruction &Other : reverse(Known.Window)) {
    if (moveCommonToFront(New.Operands, Other.Operands) < 2)
      continue;
    Known.Pairs.insert(New.Operands);
    reassociate(New);
    reassociate(Other);
    Known.Window.erase(&Other);
    return true;
  }
  return false;
}

/// Whether the tree is better off in the order of ranks whatever others do.
/// \p Collected are its operands in the program's order.
static bool shouldSort(const ValueList &Collected, const ValueList &Sorted) {
  const auto IsUniform = [](const ValueEntry &E) { return E.isUniform(); };
  const auto IsConstant = [](const ValueEntry &E) {
    return isa<Constant>(E.Op);
  };
  const auto FirstUniform = find_if(Collected, IsUniform);
  if (count_if(Collected, IsUniform) >= 2 &&
      !std::all_of(FirstUniform, Collected.end(), IsUniform))
    return true;
  if (count_if(Collected, IsConstant) >= 2)
    return true;
  // Pairs of equal operands share their sum.
  constexpr size_t ManyEqual = 5;
  for (size_t N = ManyEqual - 1; N < Sorted.size(); ++N)
    if (Sorted[N - ManyEqual + 1] == Sorted[N])
      return true;
  return false;
}

void ScalarVectorReassociate::visit(Instruction &Root) {
  WindowInstruction New{&Root, {}, {}};
  New.Flags = collectOperands(Root, New.Operands);
  for (ValueEntry &Entry : New.Operands)
    Entry.Rank = Ranks->get(Entry.Op);
  const ValueList Collected = New.Operands;
  stable_sort(New.Operands, [](const ValueEntry &A, const ValueEntry &B) {
    return A.Rank > B.Rank;
  });

  Expressions &Known = getExpressions(Root);
  if (New.Operands.size() <= 2) {
    Known.Pairs.insert(New.Operands);
  } else if (Known.Pairs.match(New.Operands)) {
    reassociate(New);
  } else if (joinWithOther(Known, New)) {
  } else if (shouldSort(Collected, New.Operands)) {
    Known.Pairs.insert(New.Operands);
    reassociate(New);
  } else {
    constexpr size_t MostWaiting = 5;
    Known.Window.push_back(std::move(New));
    release(Known, MostWaiting);
  }
}

bool ScalarVectorReassociate::runOnFunction(Function &F) {
  if (none_of(instructions(F), isFloatTree))
    return false;
  const Uniformity Values(F);
  FloatRanks R(F, Values);
  Ranks = &R;
  for (BasicBlock &Block : F) {
    VectorTrees Vectors(Block, R);
    for (Instruction &I : make_early_inc_range(Block)) {
      // The rest of a tree comes with its root.
      if (isFloatTree(I) && !I.use_empty() &&
          !(I.hasOneUse() &&
            getInnerNode(*cast<Instruction>(I.user_back()), &I)) &&
          !Vectors.handles(I, getExpressions(I).Pairs, Dead))
        visit(I);
    }
    for (Expressions *Known : {&Products, &Sums}) {
      release(*Known, 0);
      Known->Pairs.clear();
    }
  }
  for (Instruction *I : Dead)
    I->eraseFromParent();
  return !std::exchange(Dead, {}).empty();
}
