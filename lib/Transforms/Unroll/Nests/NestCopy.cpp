//===- NestCopy.cpp - Copy all iterations of a loop nest ------------------===//

#include "Transforms/Unroll/Nests/NestCopy.h"
#include "Arith/ConstantFolding.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Transforms/Arrays/SelectedIndexes.h"
#include "Transforms/Unroll/LoopWork.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopIterator.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

/// Whether \p I may occur in a loop that is copied.
static bool canCopy(const Instruction &I) {
  // Invokes are refused, and so are calls that are convergent or marked as not duplicable.
  if (const auto *Call = dyn_cast<CallBase>(&I))
    // Other calls may be inlined after linking, by an unknown size.
    return isa<CallInst>(Call) && !Call->isConvergent() &&
           !Call->cannotDuplicate() &&
           (KGPU::getIntrinsicID(*Call) || isa<IntrinsicInst>(Call));
  // An alloca is refused too, as each copy would be a variable of its own. Of the terminators,
  // copyTerminator only handles branches and switches.
  return !isa<AllocaInst>(I) &&
         (!I.isTerminator() || isa<BranchInst, SwitchInst>(I));
}

KGPU::NestCopy::NestCopy(Loop &L, LoopInfo &Loops, bool IfConverts,
                         const RedundantEnd &End)
    : L(L), Loops(Loops), IfConverts(IfConverts), End(End),
      Query(L.getHeader()->getModule()->getDataLayout()) {}

KGPU::NestCopy::~NestCopy() {
  // Created still has blocks here unless replaceLoop has cleared it, so a failed run leaves no
  // copies in the function. The blocks can use each other's values, so all references have to go
  // before the first block is erased.
  for (BasicBlock *Block : Created)
    Block->dropAllReferences();
  for (BasicBlock *Block : Created)
    Block->eraseFromParent();
}

// Copies holds the value of the latest iteration. Constants and values from outside the nest have
// no entry and stand for themselves.
Value *KGPU::NestCopy::get(Value *V) const {
  const auto Copy = Copies.find(V);
  return Copy == Copies.end() ? V : Copy->second;
}

//===----------------------------------------------------------------------===//
// Control flow
//===----------------------------------------------------------------------===//

/// Adds an edge for that from \p Source to \p To. \p From is the copy of
/// \p Source.
void KGPU::NestCopy::addEdge(BasicBlock &From, Optional<unsigned> Successor,
                             const BasicBlock &Source, BasicBlock &To) {
  Edge E{&From, Successor, {}};
  // The values are looked up now, not when the edge is connected: by then, Copies may already
  // describe a later iteration.
  for (PHINode &Phi : To.phis())
    E.Values.push_back(get(Phi.getIncomingValueForBlock(&Source)));
  Pending[&To].push_back(std::move(E));
}

void KGPU::NestCopy::connect(const Edge &E, BasicBlock &To) {
  // With a number, the source ends in a cloned terminator that still names the original block
  // there. Without one, it has no terminator yet and gets a plain branch.
  if (E.Successor)
    E.From->getTerminator()->setSuccessor(*E.Successor, &To);
  else
    BranchInst::Create(&To, E.From);
}

/// Returns the block for the next copy of \p Block, with its PHIs.
BasicBlock &KGPU::NestCopy::enter(BasicBlock &Block) {
  // Needs at least one pending edge. The list is emptied before the block is copied, as a back
  // edge found meanwhile must count for the next iteration only.
  const SmallVector<Edge, 4> Edges = std::move(Pending[&Block]);
  Pending[&Block].clear();
  BasicBlock *Copy = Edges[0].From;
  // A single unconditional edge needs no new block: the copy continues at the end of its source. A
  // sequence of iterations with known branches thus becomes one block.
  if (Edges.size() > 1 || Edges[0].Successor) {
    Copy = BasicBlock::Create(Block.getContext(), "", Block.getParent(),
                              L.getHeader());
    Created.push_back(Copy);
    for (const Edge &E : Edges)
      connect(E, *Copy);
  }
  for (const auto &Phi : enumerate(Block.phis())) {
    const auto GetValue = [&](const Edge &E) { return E.Values[Phi.index()]; };
    Value *Common = GetValue(Edges[0]);
    // A PHI is only created where the edges disagree. If all bring the same value, it is used
    // directly, and constants such as the next index can fold further.
    if (!all_of(Edges, [&](const Edge &E) { return GetValue(E) == Common; })) {
      auto *New =
          PHINode::Create(Phi.value().getType(), Edges.size(), "", Copy);
      New->setDebugLoc(Phi.value().getDebugLoc());
      for (const Edge &E : Edges)
        New->addIncoming(GetValue(E), E.From);
      Common = New;
    }
    // The edges hold values that were looked up before, so this can't change what the next PHI of
    // the block receives.
    Copies[&Phi.value()] = Common;
  }
  return *Copy;
}

/// Whether \p Condition or one of the conditions that it combines is constant
/// in the current iteration.
bool KGPU::NestCopy::isPartlyKnown(const Value &Condition,
                                   unsigned Depth) const {
  constexpr unsigned MaxDepth = 4;
  if (isa<ConstantInt>(get(const_cast<Value *>(&Condition))))
    return true;
  const auto *I = dyn_cast<Instruction>(&Condition);
  // In k > 0 && a[k - 1] > x, the first half is constant in each iteration if k is, although the
  // whole condition isn't. This is enough to bound the loop.
  return I && Depth < MaxDepth && L.contains(I) &&
         (I->isBitwiseLogicOp() || isa<SelectInst>(I)) &&
         any_of(I->operands(), [&](const Value *Operand) {
           // Constant operands of the original don't count. Otherwise, the false in select(c, d,
           // false) would make every such condition look known.
           return isa<Instruction>(Operand) &&
                  isPartlyKnown(*Operand, Depth + 1);
         });
}

/// Whether \p Block may be executed although its condition is false, if its
/// stores have no effect then.
static bool canIfConvert(const BasicBlock &Block) {
  constexpr unsigned MaxSize = 16;
  // Loads and stores must be simple and access an alloca. All else must be speculatable, except
  // the terminator, which isn't copied.
  const auto IsPrivate = [](const Instruction &Access) {
    return isa<AllocaInst>(
        getUnderlyingObject(getLoadStorePointerOperand(&Access)));
  };
  return Block.size() <= MaxSize && all_of(Block, [&](const Instruction &I) {
           if (const auto *Load = dyn_cast<LoadInst>(&I))
             return Load->isSimple() && IsPrivate(I);
           if (const auto *Store = dyn_cast<StoreInst>(&I))
             return Store->isSimple() && IsPrivate(I);
           return I.isTerminator() || isSafeToSpeculativelyExecute(&I);
         });
}

/// Appends a conditional successor of \p Block to \p Copy, if it only stores to
/// private variables, as in an exchange of elements.
bool KGPU::NestCopy::ifConvert(BasicBlock &Block, BasicBlock &Copy) {
  const auto *Branch = cast<BranchInst>(Block.getTerminator());
  for (const bool IsTrue : {true, false}) {
    // Tries both directions: the conditional block can follow the true or the false edge, and the
    // other edge has to lead to where it continues. In the second case, the condition is negated.
    BasicBlock *Then = Branch->getSuccessor(!IsTrue),
               *Join = Branch->getSuccessor(IsTrue);
    if (Then->getSinglePredecessor() != &Block ||
        Then->getSingleSuccessor() != Join ||
        Loops.getLoopFor(Then) != Loops.getLoopFor(&Block) ||
        !canIfConvert(*Then))
      continue;
    // The builder inserts at the end of the copy, where copyInstruction appends too, so the
    // selects below come after the instructions they use.
    IRBuilder<> B(&Copy);
    Value *Condition = get(Branch->getCondition());
    if (!IsTrue)
      Condition = B.CreateNot(Condition);
    for (Instruction &I : *Then)
      if (!I.isTerminator())
        copyInstruction(I, Copy, Condition);
    // This one edge replaces both paths, so each PHI of the join gets a single value: a select, or
    // the common value if both paths agree.
    Edge E{&Copy, None, {}};
    for (PHINode &Phi : Join->phis()) {
      Value *Yes = get(Phi.getIncomingValueForBlock(Then)),
            *No = get(Phi.getIncomingValueForBlock(&Block));
      E.Values.push_back(Yes == No ? Yes : B.CreateSelect(Condition, Yes, No));
      Size += Yes != No;
    }
    Pending[Join].push_back(std::move(E));
    HasIfConverted = true;
    return true;
  }
  return false;
}

void KGPU::NestCopy::copyTerminator(BasicBlock &Block, BasicBlock &Copy) {
  Instruction &Last = *Block.getTerminator();
  if (Last.getNumSuccessors() == 1)
    return addEdge(Copy, None, Block, *Last.getSuccessor(0));
  Value *Condition = Last.getOperand(0);
  if (const auto *Branch = dyn_cast<BranchInst>(&Last))
    Condition = Branch->getCondition();
  // Notes every loop that a successor leaves, from the innermost outwards. A branch that leaves
  // two loops at once decides both. copyIterations gives up on loops that continue without such a
  // branch.
  if (isPartlyKnown(*Condition))
    for (const BasicBlock *To : successors(&Block))
      for (const Loop *Left = Loops.getLoopFor(&Block);
           Left && !Left->contains(To); Left = Left->getParentLoop())
        Decided.insert(Left);
  // Only the successor that is taken gets an edge. Blocks that no edge reaches are skipped, so
  // dead paths are never copied. A switch without a matching case goes to its default.
  if (const auto *Known = dyn_cast<ConstantInt>(get(Condition))) {
    auto *Switch = dyn_cast<SwitchInst>(&Last);
    BasicBlock *To = Switch ? Switch->findCaseValue(Known)->getCaseSuccessor()
                            : Last.getSuccessor(Known->isZero());
    return addEdge(Copy, None, Block, *To);
  }
  if (IfConverts && isa<BranchInst>(Last) && ifConvert(Block, Copy))
    return;
  // The clone names the original successors until enter or replaceLoop connects the edges added
  // below.
  Instruction *New = Last.clone();
  New->replaceUsesOfWith(Condition, get(Condition));
  // The copies only branch forward, so metadata of a loop doesn't apply to them.
  New->setMetadata(LLVMContext::MD_loop, nullptr);
  Copy.getInstList().push_back(New);
  ++Size;
  for (unsigned N = 0; N != Last.getNumSuccessors(); ++N)
    addEdge(Copy, N, Block, *Last.getSuccessor(N));
}

/// Copies the iterations of \p Inner that follow the pending edges to its
/// header.
bool KGPU::NestCopy::copyIterations(const Loop &Inner, unsigned MaxIterations) {
  // If the first of many iterations is the longest, the others have a third of
  // its size on average, even with three levels of loops.
  constexpr unsigned Shrinking = 3;
  const unsigned Before = Size;
  const BasicBlock *OnlyExit = Inner.getExitingBlock();
  // Each round copies one iteration. It ends when no copied branch leads back to the header, which
  // also covers loops that may leave early at run time.
  for (unsigned Count = 0; !Pending[Inner.getHeader()].empty(); ++Count) {
    // For example, with a MaxSize of 1000 and 32 iterations, a first iteration of size 100 gives
    // 3200, more than 3000, and the copy stops here. One of size 90 gives 2880 and continues.
    if (Count == 1 && &Inner == &L &&
        uint64_t(Size - Before) * MaxIterations > MaxSize * Shrinking)
      return false;
    // Each iteration has to decide its exit anew.
    Decided.erase(&Inner);
    // Sets the result of the comparison before the blocks are copied; copyInstruction then skips
    // it. If Rounds is 4, it equals IfChanged for counts 0 to 2 and the opposite for count 3. If
    // Rounds is 0, it is IfChanged in all iterations.
    if (End.Comparison && &Inner == &L)
      Copies[End.Comparison] = ConstantInt::getBool(
          L.getHeader()->getContext(),
          End.IfChanged == (!End.Rounds || Count + 1 < End.Rounds));
    // The list is in reverse post-order, so all forward edges to a block are pending when its turn
    // comes. The header of a nested loop stands for that whole loop.
    for (BasicBlock *Block : Blocks[&Inner]) {
      if (Pending[Block].empty())
        continue;
      const Loop *Next = Loops.getLoopFor(Block);
      if (Next == &Inner ? !copyBlock(*Block) : !copyIterations(*Next, 0))
        return false;
      // The trip count is unknown.
      if (Block == OnlyExit && !Decided.count(&Inner))
        return false;
    }
    // Otherwise, another exit is unknown, or a cycle has two entries.
    if ((!Decided.count(&Inner) && !Pending[Inner.getHeader()].empty()) ||
        !all_of(drop_begin(Blocks[&Inner]),
                [&](BasicBlock *Block) { return Pending[Block].empty(); }))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

/// Returns the value of \p I if it folds, otherwise null.
Value *KGPU::NestCopy::simplify(Instruction &I) const {
  if (I.getType()->isVoidTy() || I.mayHaveSideEffects())
    return nullptr;
  // The instruction is already a clone with the operands of this iteration, which is why it can
  // fold here although the original can't.
  if (Value *V = SimplifyInstruction(&I, Query))
    return V;
  if (isa<LoadInst>(I)) // From a constant table.
    return isa<Constant>(I.getOperand(0))
               ? ConstantFoldInstruction(&I, Query.DL)
               : nullptr;
  // Calls fold only if all arguments are constant. The first other argument ends the search.
  const auto *Call = dyn_cast<CallInst>(&I);
  SmallVector<Constant *, 4> Operands;
  if (!Call || !Call->getCalledFunction() ||
      !all_of(Call->args(), [&](Value *V) {
        Operands.push_back(dyn_cast<Constant>(V));
        return Operands.back();
      }))
    return nullptr;
  return ConstantFoldCall(*Call, Operands);
}

void KGPU::NestCopy::count(const Instruction &I) {
  const Value *Pointer = getLoadStorePointerOperand(&I);
  const auto *Variable =
      Pointer ? dyn_cast<AllocaInst>(getUnderlyingObject(Pointer)) : nullptr;
  if (!Variable) {
    Size += !isFree(I) && !isa<GetElementPtrInst>(I);
    return;
  }
  // Accesses to private variables are counted apart from Size, which only grows by the choices of
  // their indexes.
  ++PrivateAccesses;
  for (const Value *Base = Pointer; Base != Variable;) {
    const auto *Address = dyn_cast<Operator>(Base);
    // An address that passes through anything else, such as a PHI, can't be followed to its
    // variable, so this counts as indexed.
    if (!Address || !isa<GEPOperator, BitCastOperator>(Address)) {
      Indexed.insert(Variable);
      return;
    }
    for (const Use &Index : drop_begin(Address->operands()))
      if (!isa<Constant>(Index)) {
        // Selects replace such accesses (SelectedIndexes.h).
        const unsigned Choices = countSelectedConstants(*Index);
        Size += Choices;
        if (!Choices)
          Indexed.insert(Variable);
      }
    Base = Address->getOperand(0);
  }
}

/// Copies \p I to the end of \p Copy. A store only takes effect if \p Condition
/// is null or true.
void KGPU::NestCopy::copyInstruction(Instruction &I, BasicBlock &Copy,
                                     Value *Condition) {
  if (&I == End.Comparison)
    return;
  Instruction *New = I.clone();
  Copy.getInstList().push_back(New);
  for (Use &Operand : New->operands())
    Operand = get(Operand);
  // Folded instructions leave no code behind and add nothing to Size. Their users get the result
  // through Copies.
  if (Value *Simple = simplify(*New)) {
    New->eraseFromParent();
    Copies[&I] = Simple;
    return;
  }
  Copies[&I] = New;
  // The scope declarations aren't copied, and their promises only hold within one iteration. If
  // the metadata stayed, accesses of different iterations could be taken for independent.
  if (HasScopes) {
    New->setMetadata(LLVMContext::MD_noalias, nullptr);
    New->setMetadata(LLVMContext::MD_alias_scope, nullptr);
  }
  count(*New);
  // If the condition is false, the store writes back what it has just loaded from the same place.
  // The select adds to Size and the load to PrivateAccesses.
  if (auto *Store = dyn_cast<StoreInst>(New); Store && Condition) {
    IRBuilder<> B(Store);
    Value *Stored = Store->getValueOperand();
    Store->setOperand(
        0, B.CreateSelect(Condition, Stored,
                          B.CreateAlignedLoad(Stored->getType(),
                                              Store->getPointerOperand(),
                                              Store->getAlign())));
    ++Size;
    ++PrivateAccesses;
  }
}

bool KGPU::NestCopy::copyBlock(BasicBlock &Block) {
  constexpr unsigned MaxVisited = 40000;
  BasicBlock &Copy = enter(Block);
  // Visited also counts what folds or is skipped. Without this limit, a loop whose copies fold to
  // nothing could run on without ever reaching MaxSize.
  Visited += Block.size();
  for (Instruction &I : Block)
    if (!isa<PHINode, DbgInfoIntrinsic, NoAliasScopeDeclInst>(I) &&
        !I.isTerminator())
      copyInstruction(I, Copy);
  copyTerminator(Block, Copy);
  return Size <= MaxSize && Visited <= MaxVisited;
}

//===----------------------------------------------------------------------===//
// Nest
//===----------------------------------------------------------------------===//

bool KGPU::NestCopy::run(unsigned MaxIterations, unsigned Max) {
  MaxSize = Max;
  // Checks the whole nest before the first block is created.
  for (const BasicBlock *Block : L.blocks())
    for (const Instruction &I : *Block) {
      if (!canCopy(I))
        return false;
      HasScopes |= isa<NoAliasScopeDeclInst>(I);
    }
  LoopBlocksDFS Order(&L);
  Order.perform(&Loops);
  for (BasicBlock *Block : make_range(Order.beginRPO(), Order.endRPO())) {
    const Loop *Inner = Loops.getLoopFor(Block);
    // The header of a nested loop is listed twice: in the parent, to mark where the loop is
    // copied, and as the first block of its own loop.
    if (Inner != &L && Block == Inner->getHeader())
      Blocks[Inner->getParentLoop()].push_back(Block);
    Blocks[Inner].push_back(Block);
  }
  BasicBlock *Header = L.getHeader();
  // This empty block stands in for the preheader as the source of the first edge. The first
  // iteration is appended to it, and replaceLoop later makes the preheader branch to it.
  Created.push_back(BasicBlock::Create(Header->getContext(), "",
                                       Header->getParent(), Header));
  addEdge(*Created[0], None, *L.getLoopPreheader(), *Header);
  if (!copyIterations(L, MaxIterations))
    return false;
  // An exit that no iteration takes would become unreachable.
  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  // The edges to the exits stay pending until replaceLoop, which may only follow a successful run.
  return all_of(Exits,
                [&](BasicBlock *Exit) { return !Pending[Exit].empty(); });
}

bool KGPU::NestCopy::replaceLoop(ScalarEvolution &SE, DominatorTree &DT,
                                 AssumptionCache &Assumptions) {
  SE.forgetAllLoops();
  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  for (BasicBlock *Exit : Exits)
    for (const Edge &E : Pending[Exit]) {
      connect(E, *Exit);
      // The exits now have entries for both the old blocks and the copies. Those of the old blocks
      // go when these are deleted below.
      for (const auto &Phi : enumerate(Exit->phis()))
        Phi.value().addIncoming(E.Values[Phi.index()], E.From);
    }
  BasicBlock *Before = L.getLoopPreheader();
  Before->getTerminator()->replaceUsesOfWith(L.getHeader(), Created[0]);

  Loop *Parent = L.getParentLoop();
  bool LeavesParent = false;
  // Their successors first: iterations that are known to end the loops around
  // the nest aren't part of these any more.
  for (BasicBlock *Block : reverse(Created)) {
    // Blocks are created after the sources of their edges, so in reverse order, the loops of all
    // successors are known. The innermost of these loops is the one that the block belongs to.
    Loop *Around = nullptr;
    for (const BasicBlock *To : successors(Block))
      if (Loop *Next = Loops.getLoopFor(To);
          Next && (!Around || Around->contains(Next)))
        Around = Next;
    if (Around)
      Around->addBasicBlockToLoop(Block, Loops);
    LeavesParent |= Around != Parent;
    for (Instruction &I : *Block)
      if (auto *Assume = dyn_cast<AssumeInst>(&I))
        Assumptions.registerAssumption(Assume);
  }
  // The function keeps the blocks from here on, and the destructor must not erase them.
  Created.clear();
  // A copy of the list, as removeBlock changes the one in the loop, and the blocks are still
  // needed after the loop is destroyed.
  const SmallVector<BasicBlock *, 16> Old(L.blocks());
  for (BasicBlock *Block : Old)
    Loops.removeBlock(Block);
  // The loop has to be unlinked from its parent, or from the top level, before it is destroyed. L
  // must not be used after that.
  if (Parent)
    Parent->removeChildLoop(find(*Parent, &L));
  else
    Loops.removeLoop(find(Loops, &L));
  Loops.destroy(&L);
  // PHIs with one input are kept, so exits still have their PHIs for values that leave the loop.
  // No updater is passed, so the dominator tree is recalculated afterwards.
  DeleteDeadBlocks(Old, /*DTU=*/nullptr, /*KeepOneInputPHIs=*/true);
  DT.recalculate(*Before->getParent());
  return LeavesParent;
}
