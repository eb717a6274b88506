//===- ScalarVectorReassociate.cpp - Reassociate float sums and products --===//
//
// Reassociates floating-point sums and products so that they begin with the
// operands that several of them share, which CSE then merges:
//
//   %x = fadd (fadd %a, %u), %v      %s = fadd %v, %u
//   %y = fadd (fadd %b, %u), %v  =>  %x = fadd %s, %a
//                                    %y = fadd %s, %b
//
// Before that, the operands are sorted: uniform loads first, since they can be
// combined in the preamble, and constants last, where they fold. The elements
// of a vector are usually reassociated alike (VectorTrees.h).
//
// Only compares expressions of the same basic block. All of their operations
// need the fast-math flag `reassoc`. Off by default (ScalarPasses.h).
//
//===----------------------------------------------------------------------===//

#include "Analysis/Uniformity.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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

/// A tree that hasn't been reassociated, since no other tree shares two of its
/// operands so far.
struct WindowInstruction {
  Instruction *Inst;
  FastMathFlags Flags;
  ValueList Operands;
};

/// The sums of a block, or its products.
struct Expressions {
  SmallVector<WindowInstruction, 6> Window; ///< The newest tree is the last.
  OperandPairs Pairs;
};

class ScalarVectorReassociate : public FunctionPass {
public:
  static char ID;
  ScalarVectorReassociate() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }

private:
  Expressions &getExpressions(const Instruction &Root) {
    return Root.getOpcode() == Instruction::FMul ? Products : Sums;
  }
  void visit(Instruction &Root);
  bool matchWindow(Expressions &Known, WindowInstruction &New);
  void reassociate(WindowInstruction &Tree);
  void shrinkWindow(Expressions &Known, size_t MaxSize);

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

/// Removes the oldest trees from the window until at most \p MaxSize remain.
/// Reassociates those that contain a pair of operands that another tree begins
/// with.
void ScalarVectorReassociate::shrinkWindow(Expressions &Known, size_t MaxSize) {
  while (Known.Window.size() > MaxSize) {
    WindowInstruction &Oldest = Known.Window.front();
    if (Known.Pairs.match(Oldest.Operands))
      reassociate(Oldest);
    Known.Window.erase(Known.Window.begin());
  }
}

/// Moves the operands that \p A and \p B share to the front of both, in the
/// same order, if there are at least two. Both are sorted by rank. Returns the
/// number of shared operands.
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

/// Reassociates \p New and the newest tree in the window that shares at least
/// two of its operands. Returns false if there is none.
bool ScalarVectorReassociate::matchWindow(Expressions &Known,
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

/// Whether sorting the tree by rank is profitable by itself. \p Collected are
/// its operands in the original order, outermost first.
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
  // Equal operands are added in pairs, which are computed once.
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
  } else if (matchWindow(Known, New)) {
  } else if (shouldSort(Collected, New.Operands)) {
    Known.Pairs.insert(New.Operands);
    reassociate(New);
  } else {
    constexpr size_t MaxWaiting = 5;
    Known.Window.push_back(std::move(New));
    shrinkWindow(Known, MaxWaiting);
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
      // The inner nodes of a tree are visited with its root.
      if (isFloatTree(I) && !I.use_empty() &&
          !(I.hasOneUse() &&
            getInnerNode(*cast<Instruction>(I.user_back()), &I)) &&
          !Vectors.visit(I, getExpressions(I).Pairs, Dead))
        visit(I);
    }
    for (Expressions *Known : {&Products, &Sums}) {
      shrinkWindow(*Known, 0);
      Known->Pairs.clear();
    }
  }
  for (Instruction *I : Dead)
    I->eraseFromParent();
  return !std::exchange(Dead, {}).empty();
}
