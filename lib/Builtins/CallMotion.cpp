//===- CallMotion.cpp - Hoist calls of math functions out of loops --------===//
//
// Functions such as cos() have dozens of instructions and branches. Once they
// are inlined, LICM can't hoist them any more. So this pass moves their calls
// before that, if the arguments don't change in the loop:
//
//   for (...)                           c = cos(angle);
//     s += x[i] * cos(angle);      =>   for (...)
//                                         s += x[i] * c;
//
// If the arguments only change in an inner loop, computes all its results once,
// before the outer loop:
//
//   for (y = 0; y < 8; y++)             for (x = 0; x < 8; x++)
//     for (x = 0; x < 8; x++)      =>     t[x] = cos(x * a);
//       s += cos(x * a) * p[y];         for (y = 0; y < 8; y++)
//                                         for (x = 0; x < 8; x++)
//                                           s += t[x] * p[y];
//
// Functions of the program are inlined here if a call in them can move only
// then, or if that makes an exponent constant. Sines and cosines of the same
// angle become one call, which reduces the angle once.
//
// Without this, rotations by a fixed angle run 9 times as long, and Lanczos
// resampling 4 times.
//
//===----------------------------------------------------------------------===//

#include "Builtins/CallMotion.h"
#include "Builtins/BuiltinCall.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace {

using Chain = SmallSetVector<Instruction *, 8>;

class CallMotion : public ModulePass {
public:
  static char ID;
  CallMotion() : ModulePass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<TargetLibraryInfoWrapperPass>();
  }
  bool runOnModule(Module &M) override;

private:
  bool visit(Function &F);
  bool isPureCall(const Instruction &I) const;
  bool isPure(const Function &F) const;
  bool isMovable(const Instruction &I) const;
  bool collect(Value *V, const Loop &L, const PHINode *Counter,
               Chain &Found) const;
  bool collect(const CallInst &Call, const Loop &L, const PHINode *Counter,
               Chain &Found) const;
  bool isInvariant(Value *V, const Loop &L) const;
  bool isWorthInlining(const CallInst &Call, const Loop *L) const;
  bool inlineFunctions(Function &F);
  bool expandPowers(Function &F);

  /// Functions whose calls can move.
  SmallPtrSet<const Function *, 16> Pure;
  SmallPtrSet<const Function *, 16> Visited, Finished;

  friend class LoopCalls;
};

/// The loops of a function while calls move out of them.
class LoopCalls {
public:
  LoopCalls(const CallMotion &Pass, Function &F, TargetLibraryInfo &TLI)
      : Pass(Pass), F(F), Tree(F), Loops(Tree), TLI(TLI) {}
  bool run();

private:
  bool isUsuallyExecuted(BasicBlock &Block, const Loop &L) const;
  bool hoist(Loop &L);
  unsigned countIterations(const CallInst &Call, Loop &L, PHINode &Counter,
                           Constant *&Start);
  bool tabulate(CallInst &Call, Loop &Inner);
  bool mergeSineAndCosine();

  const CallMotion &Pass;
  Function &F;
  DominatorTree Tree;
  LoopInfo Loops;
  TargetLibraryInfo &TLI;
};

} // namespace

char CallMotion::ID;
INITIALIZE_PASS_BEGIN(CallMotion, "kgpu-call-motion",
                      "Hoist calls of math functions out of loops", false,
                      false)
INITIALIZE_PASS_DEPENDENCY(TargetLibraryInfoWrapperPass)
INITIALIZE_PASS_END(CallMotion, "kgpu-call-motion",
                    "Hoist calls of math functions out of loops", false, false)

ModulePass *llvm::createCallMotionPass() { return new CallMotion; }

//===----------------------------------------------------------------------===//
// Calls that can move
//===----------------------------------------------------------------------===//

/// Whether \p I calls a library function that only computes. The calls have the
/// attributes for that, since the declarations don't.
static bool callsMathFunction(const Instruction &I) {
  const auto *Call = dyn_cast<CallInst>(&I);
  const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  return Callee && Callee->isDeclaration() && !Callee->isIntrinsic() &&
         Call->getAttributes().hasFnAttr(Attribute::ReadNone);
}

bool KGPU::callsMathFunctions(const Module &M) {
  return any_of(M, [](const Function &F) {
    return F.isDeclaration() && !F.isIntrinsic() &&
           any_of(F.users(), [](const User *U) {
             return isa<CallInst>(U) && callsMathFunction(*cast<CallInst>(U));
           });
  });
}

bool CallMotion::isPureCall(const Instruction &I) const {
  const auto *Call = dyn_cast<CallInst>(&I);
  return callsMathFunction(I) ||
         (Call && Pure.contains(Call->getCalledFunction()));
}

/// Whether \p I can be executed where its result may be unused.
bool CallMotion::isMovable(const Instruction &I) const {
  if (isPureCall(I))
    return true;
  if (const auto *Call = dyn_cast<CallInst>(&I))
    return isa<IntrinsicInst>(I) && Call->doesNotAccessMemory() &&
           !Call->isConvergent() && !Call->mayHaveSideEffects();
  return !isa<PHINode>(I) && !I.mayReadOrWriteMemory() &&
         isSafeToSpeculativelyExecute(&I);
}

/// Whether \p F only computes its result from its arguments, without loops.
bool CallMotion::isPure(const Function &F) const {
  SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 1> BackEdges;
  FindFunctionBackedges(F, BackEdges);
  return BackEdges.empty() && F.hasExactDefinition() &&
         !F.getReturnType()->isVoidTy() &&
         all_of(instructions(F), [&](const Instruction &I) {
           return isa<PHINode, BranchInst, SwitchInst, ReturnInst>(I) ||
                  isMovable(I);
         });
}

/// Whether \p Load, whose address doesn't change in \p L, returns the same
/// value in all iterations, and can be executed even if there are none: before
/// the first one, the program reads another member of the same structure.
static bool isMovableLoad(const LoadInst &Load, const Loop &L) {
  // An element of an array may not exist, although others do.
  const auto *Member = dyn_cast<GEPOperator>(Load.getPointerOperand());
  if (!Member || !Member->getSourceElementType()->isStructTy() ||
      !Member->hasAllConstantIndices() ||
      !cast<Constant>(*Member->idx_begin())->isNullValue())
    return false;
  const Value *Base = Member->getPointerOperand();
  const auto IsReadBefore = [&](const User *U) {
    return isa<LoadInst>(U) && cast<LoadInst>(U)->getParent() == L.getHeader();
  };
  return Load.isSimple() &&
         (Load.getPointerAddressSpace() == CONSTANT_ADDR_SPACE ||
          none_of(L.blocks(),
                  [](const BasicBlock *Block) {
                    return any_of(*Block, [](const Instruction &I) {
                      return I.mayWriteToMemory();
                    });
                  })) &&
         any_of(Base->users(), [&](const User *U) {
           return IsReadBefore(U) ||
                  (isa<GEPOperator>(U) &&
                   cast<GEPOperator>(U)->hasAllConstantIndices() &&
                   any_of(U->users(), IsReadBefore));
         });
}

/// Adds the instructions in \p L that compute \p V to \p Found, operands first.
/// Returns false if they depend on other values of the loop than \p Counter, or
/// can't move.
bool CallMotion::collect(Value *V, const Loop &L, const PHINode *Counter,
                         Chain &Found) const {
  constexpr unsigned MaxLength = 24;
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !L.contains(I) || I == Counter || Found.contains(I))
    return true;
  const auto *Load = dyn_cast<LoadInst>(I);
  if (!(Load ? isMovableLoad(*Load, L) : isMovable(*I)) ||
      Found.size() >= MaxLength || !all_of(I->operands(), [&](Value *Operand) {
        return collect(Operand, L, Counter, Found);
      }))
    return false;
  Found.insert(I);
  return true;
}

bool CallMotion::collect(const CallInst &Call, const Loop &L,
                         const PHINode *Counter, Chain &Found) const {
  return all_of(Call.args(), [&](Value *Argument) {
    return collect(Argument, L, Counter, Found);
  });
}

bool CallMotion::isInvariant(Value *V, const Loop &L) const {
  Chain Unused;
  return collect(V, L, /*Counter=*/nullptr, Unused);
}

//===----------------------------------------------------------------------===//
// Functions of the program
//===----------------------------------------------------------------------===//

/// Adds the parameters on which \p V depends to \p Found. Returns false if it
/// depends on anything else.
static bool findParameters(const Value *V,
                           SmallPtrSetImpl<const Argument *> &Found,
                           unsigned Depth = 6) {
  if (const auto *A = dyn_cast<Argument>(V)) {
    Found.insert(A);
    return true;
  }
  const auto *I = dyn_cast<Instruction>(V);
  return !I || (Depth && !isa<PHINode>(I) && !I->mayReadOrWriteMemory() &&
                all_of(I->operands(), [&](const Use &U) {
                  return isa<BasicBlock, Function>(U) ||
                         findParameters(U, Found, Depth - 1);
                }));
}

/// Whether a math function in the callee of \p Call can leave \p L, or has a
/// constant exponent, in a copy for this call.
bool CallMotion::isWorthInlining(const CallInst &Call, const Loop *L) const {
  constexpr unsigned MaxSize = 200;
  const Function *Callee = Call.getCalledFunction();
  if (!Callee || Callee->isDeclaration() || !Callee->hasExactDefinition() ||
      Callee->hasFnAttribute(Attribute::NoInline) ||
      Callee->getCallingConv() == CallingConv::SPIR_KERNEL ||
      Callee->getInstructionCount() > MaxSize)
    return false;
  return any_of(instructions(*Callee), [&](const Instruction &I) {
    if (!callsMathFunction(I))
      return false;
    const auto &Math = cast<CallInst>(I);
    SmallPtrSet<const Argument *, 4> Parameters;
    const Value *Exponent = KGPU::getExponent(Math);
    if (Exponent && findParameters(Exponent, Parameters) &&
        !Parameters.empty() && all_of(Parameters, [&](const Argument *A) {
          const Value *V = Call.getArgOperand(A->getArgNo());
          return isa<Constant, PHINode>(V) ||
                 (isa<CastInst>(V) &&
                  isa<PHINode>(cast<CastInst>(V)->getOperand(0)));
        }))
      return true;
    Parameters.clear();
    return L &&
           all_of(
               Math.args(),
               [&](const Use &U) { return findParameters(U, Parameters); }) &&
           all_of(Parameters, [&](const Argument *A) {
             return isInvariant(Call.getArgOperand(A->getArgNo()), *L);
           });
  });
}

bool CallMotion::inlineFunctions(Function &F) {
  SmallVector<CallInst *, 8> Calls;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I);
        Call && Finished.contains(Call->getCalledFunction()))
      Calls.push_back(Call);
  if (Calls.empty())
    return false;
  const DominatorTree Tree(F);
  const LoopInfo Loops(Tree);
  llvm::erase_if(Calls, [&](const CallInst *Call) {
    const Loop *L = Loops.getLoopFor(Call->getParent());
    return !isWorthInlining(*Call, L) ||
           // The call itself can move.
           (L && isPureCall(*Call) &&
            all_of(Call->args(), [&](Value *V) { return isInvariant(V, *L); }));
  });
  bool Changed = false;
  for (CallInst *Call : Calls) {
    InlineFunctionInfo Info;
    Changed |= InlineFunction(*Call, Info).isSuccess();
  }
  return Changed;
}

bool CallMotion::expandPowers(Function &F) {
  SmallVector<CallInst *, 8> Powers;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I); Call && KGPU::getExponent(*Call))
      Powers.push_back(Call);
  if (Powers.empty())
    return false;
  DominatorTree Tree(F);
  LoopInfo Loops(Tree);
  AssumptionCache Assumptions(F);
  ScalarEvolution SE(F, getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
                     Assumptions, Tree, Loops);
  bool Changed = false;
  for (CallInst *Call : Powers)
    if (Value *Power = KGPU::expandPower(*Call, SE)) {
      Call->replaceAllUsesWith(Power);
      Call->eraseFromParent();
      Changed = true;
    }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

/// Whether \p Block runs in each iteration, or under conditions that change in
/// the loop. All lanes of a wave wait for those that run it.
bool LoopCalls::isUsuallyExecuted(BasicBlock &Block, const Loop &L) const {
  const BasicBlock *Latch = L.getLoopLatch();
  for (const DomTreeNode *N = Tree.getNode(&Block);
       !Tree.dominates(N->getBlock(), Latch); N = N->getIDom()) {
    const Instruction *End = N->getIDom()->getBlock()->getTerminator();
    if (!isa<BranchInst, SwitchInst>(End) ||
        Pass.isInvariant(End->getOperand(0), L))
      return false;
  }
  return true;
}

/// Returns the number of iterations of \p L in which \p Call runs if that is a
/// small constant and \p Counter increases by 1. Sets \p Start to its first
/// value. Returns 0 otherwise.
unsigned LoopCalls::countIterations(const CallInst &Call, Loop &L,
                                    PHINode &Counter, Constant *&Start) {
  constexpr unsigned MaxResults = 16;
  AssumptionCache Assumptions(F);
  ScalarEvolution SE(F, TLI, Assumptions, Tree, Loops);
  // The header may only test whether to continue.
  const unsigned Iterations = SE.getSmallConstantTripCount(&L) -
                              (L.getExitingBlock() == L.getHeader() &&
                               Call.getParent() != L.getHeader());
  const auto *Values = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(&Counter));
  if (Iterations < 2 || Iterations > MaxResults || !Values ||
      Values->getLoop() != &L || !isa<SCEVConstant>(Values->getStart()) ||
      !Values->getStepRecurrence(SE)->isOne())
    return 0;
  Start = cast<SCEVConstant>(Values->getStart())->getValue();
  return Iterations;
}

/// Replaces \p Call in \p Inner with a load from a table that a new loop before
/// the parent of \p Inner fills, if that is possible.
bool LoopCalls::tabulate(CallInst &Call, Loop &Inner) {
  Loop *Outer = Inner.getParentLoop();
  BasicBlock *Before = Outer ? Outer->getLoopPredecessor() : nullptr;
  if (!Before || !Before->getUniqueSuccessor() || !Outer->getLoopLatch() ||
      !Tree.dominates(Inner.getHeader(), Outer->getLoopLatch()) ||
      !Tree.dominates(Call.getParent(), Inner.getLoopLatch()))
    return false;
  Chain Copied;
  const auto Phis = Inner.getHeader()->phis();
  const auto Counter = find_if(Phis, [&](const PHINode &Phi) {
    Copied.clear();
    return Phi.getType()->isIntegerTy() &&
           Pass.collect(Call, *Outer, &Phi, Copied);
  });
  Constant *Start = nullptr;
  const unsigned Iterations =
      Counter == Phis.end() ? 0 : countIterations(Call, Inner, *Counter, Start);
  if (!Iterations)
    return false;

  Type *Type = ArrayType::get(Call.getType(), Iterations);
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  Value *Table = B.CreateAlloca(Type);
  const auto CreateAddress = [&](Value *N) {
    return B.CreateInBoundsGEP(Type, Table, {B.getInt32(0), N});
  };

  BasicBlock *Header = Outer->getHeader();
  BasicBlock *Fill = BasicBlock::Create(F.getContext(), "", &F, Header);
  B.SetInsertPoint(Fill);
  PHINode *N = B.CreatePHI(B.getInt32Ty(), 2);
  ValueToValueMapTy Map;
  Map[&*Counter] =
      B.CreateAdd(B.CreateZExtOrTrunc(N, Counter->getType()), Start);
  Copied.insert(&Call);
  for (Instruction *I : Copied) {
    Instruction *Copy = I->clone();
    B.Insert(Copy);
    RemapInstruction(Copy, Map,
                     RF_NoModuleLevelChanges | RF_IgnoreMissingLocals);
    Map[I] = Copy;
  }
  B.CreateStore(Map[&Call], CreateAddress(N));
  Value *Next = B.CreateNUWAdd(N, B.getInt32(1));
  B.CreateCondBr(B.CreateICmpULT(Next, B.getInt32(Iterations)), Fill, Header);
  N->addIncoming(B.getInt32(0), Before);
  N->addIncoming(Next, Fill);
  Before->getTerminator()->replaceSuccessorWith(Header, Fill);
  Header->replacePhiUsesWith(Before, Fill);

  B.SetInsertPoint(&Call);
  Value *Index =
      B.CreateZExtOrTrunc(B.CreateSub(&*Counter, Start), B.getInt32Ty());
  Call.replaceAllUsesWith(B.CreateLoad(Call.getType(), CreateAddress(Index)));
  Call.eraseFromParent();
  Tree.recalculate(F);
  Loops.releaseMemory();
  Loops.analyze(Tree);
  return true;
}

/// Moves calls out of \p L, or replaces one with a table. That changes the
/// loops, so that the caller has to start again.
bool LoopCalls::hoist(Loop &L) {
  BasicBlock *Before = L.getLoopPredecessor();
  if (!Before || !L.getLoopLatch())
    return false;
  for (BasicBlock *Block : L.blocks()) {
    if (Loops.getLoopFor(Block) != &L)
      continue;
    for (Instruction &I : make_early_inc_range(*Block)) {
      Chain Moved;
      if (!Pass.isPureCall(I))
        continue;
      if (!Pass.collect(cast<CallInst>(I), L, /*Counter=*/nullptr, Moved)) {
        if (tabulate(cast<CallInst>(I), L))
          return true;
        continue;
      }
      if (!isUsuallyExecuted(*Block, L))
        continue;
      Moved.insert(&I);
      for (Instruction *Next : Moved) {
        Next->moveBefore(Before->getTerminator());
        Next->dropPoisonGeneratingFlags();
      }
    }
  }
  return false;
}

/// Replaces one pair of sin(x) and cos(x) with sincos(x).
bool LoopCalls::mergeSineAndCosine() {
  Module &M = *F.getParent();
  const Function *Sine = M.getFunction("_Z8__cl_sinf"),
                 *Cosine = M.getFunction("_Z8__cl_cosf");
  if (!Sine || !Cosine)
    return false;
  for (Instruction &I : instructions(F)) {
    auto *Call = dyn_cast<CallInst>(&I);
    if (!Call || Call->getCalledFunction() != Sine ||
        isa<Constant>(Call->getArgOperand(0)))
      continue;
    Value *X = Call->getArgOperand(0);
    const auto Found = find_if(X->users(), [&](const User *U) {
      const auto *Other = dyn_cast<CallInst>(U);
      return Other && Other->getCalledFunction() == Cosine &&
             (Tree.dominates(Other, Call) || Tree.dominates(Call, Other));
    });
    if (Found == X->user_end())
      continue;
    auto *Other = cast<CallInst>(*Found);
    IRBuilder<> B(Tree.dominates(Call, Other) ? Call : Other);
    CallInst *Both = B.CreateCall(
        M.getOrInsertFunction("_Z8__sincosf",
                              FixedVectorType::get(B.getFloatTy(), 2),
                              B.getFloatTy()),
        X);
    for (const Attribute::AttrKind Kind :
         {Attribute::ReadNone, Attribute::NoUnwind, Attribute::WillReturn})
      Both->addFnAttr(Kind);
    Call->replaceAllUsesWith(B.CreateExtractElement(Both, uint64_t(0)));
    Other->replaceAllUsesWith(B.CreateExtractElement(Both, 1));
    Call->eraseFromParent();
    Other->eraseFromParent();
    return true;
  }
  return false;
}

bool LoopCalls::run() {
  bool Changed = false;
  const auto HoistAll = [&] {
    // Inner loops first, so that calls can leave all loops.
    const SmallVector<Loop *, 4> OutermostFirst = Loops.getLoopsInPreorder();
    return any_of(reverse(OutermostFirst), [&](Loop *L) { return hoist(*L); });
  };
  while (HoistAll())
    Changed = true;
  while (mergeSineAndCosine())
    Changed = true;
  return Changed;
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

/// Visits the functions that \p F calls first.
bool CallMotion::visit(Function &F) {
  if (F.isDeclaration() || !Visited.insert(&F).second)
    return false;
  bool Changed = false;
  SmallSetVector<Function *, 8> Callees;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I); Call && Call->getCalledFunction())
      Callees.insert(Call->getCalledFunction());
  for (Function *Callee : Callees)
    Changed |= visit(*Callee);
  if (F.hasOptNone())
    return Changed;
  Changed |= inlineFunctions(F);
  Changed |= expandPowers(F);
  if (any_of(instructions(F),
             [&](const Instruction &I) { return isPureCall(I); }))
    Changed |= LoopCalls(*this, F,
                         getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F))
                   .run();
  if (isPure(F))
    Pure.insert(&F);
  Finished.insert(&F);
  return Changed;
}

bool CallMotion::runOnModule(Module &M) {
  Pure.clear();
  Visited.clear();
  Finished.clear();
  bool Changed = false;
  for (Function &F : M)
    Changed |= visit(F);
  return Changed;
}
