//===- LoopAliasChecks.cpp - Loop versioning with run-time alias checks ---===//
//
// Without restrict, each store of a loop may change what its loads return.
// Compares the ranges of addresses before the loop. If they don't overlap, a
// copy of the loop
//
// - keeps sums in registers,
// - loads only once from addresses that don't change,
// - can load the elements of several iterations at once, after unrolling:
//   Mark::CheckedRange tells alias analysis about these.
//
//   for (int i = 0; i < n; i++)          if (c[j] is neither in a nor in b)
//     c[j] += a[i] * b[i * n + j];         for (int i = 0; i < n; i++)
//                                      =>    s += a[i] * b[i * n + j];
//                                          c[j] = s;
//                                        else
//                                          the loop as it was
//
// Loads from addresses that aren't linear, such as x[column[i]], are compared
// with the address of the sum in each iteration instead.
//
// Without this, products of matrices that sum in the result run 2.4 times as
// long, loops that scale a row 2.2 times, and histograms in buffers 2.4 times.
//
//===----------------------------------------------------------------------===//

#include "Analysis/Uniformity.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/Flow/LoopIfConversion.h"
#include "Transforms/Unroll/AccessRange.h"
#include "Transforms/Unroll/SmallTripCounts.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "Transforms/Unroll/UnrollPlan.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/MDBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/SSAUpdater.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::AccessRange;

namespace {
class LoopAliasChecks : public FunctionPass {
public:
  static char ID;
  LoopAliasChecks() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    getLoopAnalysisUsage(AU);
  }
};

/// The accesses of a loop to an invariant address, among them a store.
struct Sum {
  Value *Address;
  SmallVector<Instruction *, 4> Accesses;
  /// Loads from unpredictable addresses, which may be that of the sum.
  SmallVector<LoadInst *, 2> Gathers;
  /// Whether the program stores to the address in any case, so that another
  /// store doesn't write memory that belongs to other work-items.
  bool IsAlwaysStored = false;
};

/// A load from an invariant address to which the loop has no store.
struct Parameter {
  LoadInst *Load;
  LoadInst *Hoisted; ///< The same load before the loop.
};

/// Finds the accesses of a loop that need checks, and adds a copy for them.
class LoopVersioner {
public:
  LoopVersioner(Loop &L, LoopInfo &Loops, DominatorTree &Tree,
                ScalarEvolution &SE, AAResults &Aliases)
      : L(L), Loops(Loops), Tree(Tree), SE(SE), Aliases(Aliases) {}

  bool run();

private:
  bool findAccesses();
  void findSums();
  void hoistParameters();
  void restoreParameters();
  bool findOverlaps();
  void findStreams();
  void markStreams();
  bool addChecks(const Instruction &Own, SmallVectorImpl<LoadInst *> *Gathers,
                 function_ref<bool(const Instruction &)> NeedsCheck);
  bool isAlwaysExecuted(const Instruction &I) const;
  bool isAccessible(const Value &Address) const;
  bool mayDependOnLanes() const;
  Value *createChecks(Instruction &InsertPt);
  Loop &copyLoop();
  void promote(Sum &S);
  void storeLast(const Sum &S, SSAUpdater &SSA, LoadInst &First);

  Loop &L;
  LoopInfo &Loops;
  DominatorTree &Tree;
  ScalarEvolution &SE;
  AAResults &Aliases;
  SmallVector<Instruction *, 16> Accesses;
  SmallVector<Sum, 4> Sums;
  SmallVector<Parameter, 4> Parameters;
  /// Loads from buffers to which the loop doesn't store.
  SmallVector<Instruction *, 4> Streams;
  /// Ranges that must not overlap.
  SmallVector<std::pair<AccessRange, AccessRange>, 4> Checks;
};
} // namespace

char LoopAliasChecks::ID;
INITIALIZE_PASS(LoopAliasChecks, "kgpu-loop-alias-checks",
                "Version loops with alias checks", false, false)

FunctionPass *llvm::createLoopAliasChecksPass() { return new LoopAliasChecks; }

//===----------------------------------------------------------------------===//
// Legality
//===----------------------------------------------------------------------===//

/// Whether the loop is known to be so short that the checks would take longer
/// than its stores.
static bool isShort(const Loop &L, ScalarEvolution &SE) {
  constexpr unsigned MinIterations = 8;
  unsigned Iterations = 1;
  for (const Loop *Inner : L.getLoopsInPreorder()) {
    const unsigned Count = KGPU::getMaxTripCount(*Inner, SE);
    if (!Count || (Iterations *= Count) >= MinIterations)
      return false;
  }
  return true;
}

/// Collects all accesses. Returns false if the loop can't be copied, or other
/// work-items may access its memory in between.
bool LoopVersioner::findAccesses() {
  constexpr unsigned MaxInstrs = 200;
  unsigned NumInstrs = 0;
  for (BasicBlock *Block : L.blocks())
    for (Instruction &I : *Block) {
      const auto *Call = dyn_cast<CallBase>(&I);
      if (++NumInstrs > MaxInstrs ||
          (Call && (Call->isConvergent() || Call->cannotDuplicate())))
        return false;
      if (!I.mayReadOrWriteMemory())
        continue;
      const auto *Load = dyn_cast<LoadInst>(&I);
      const auto *Store = dyn_cast<StoreInst>(&I);
      if (!(Load ? Load->isSimple() : Store && Store->isSimple()))
        return false;
      Accesses.push_back(&I);
    }
  return any_of(Accesses,
                [](const Instruction *I) { return isa<StoreInst>(I); });
}

/// Whether each execution of the loop executes \p I.
bool LoopVersioner::isAlwaysExecuted(const Instruction &I) const {
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  return L.contains(&I) && all_of(Exiting, [&](const BasicBlock *Exit) {
           return Tree.dominates(I.getParent(), Exit);
         });
}

/// Whether the address is valid before the loop.
bool LoopVersioner::isAccessible(const Value &Address) const {
  return any_of(Address.users(), [&](const User *U) {
    const auto *I = dyn_cast<Instruction>(U);
    return I && getLoadStorePointerOperand(I) == &Address &&
           (isAlwaysExecuted(*I) ||
            Tree.dominates(I->getParent(), L.getLoopPreheader()));
  });
}

/// Whether a store to \p Address is executed shortly before \p Block ends, and
/// nothing after it that other work-items may wait for.
static bool isStoredBefore(const BasicBlock *Block, const Value &Address) {
  unsigned Left = 100;
  for (; Block; Block = Block->getSinglePredecessor())
    for (const Instruction &I : reverse(*Block)) {
      const auto *Store = dyn_cast<StoreInst>(&I);
      if (Store && Store->getPointerOperand() == &Address)
        return Store->isSimple();
      if (!--Left ||
          (Store ? !Store->isSimple()
                 : I.mayWriteToMemory() || I.isAtomic() || I.isVolatile()))
        return false;
    }
  return false;
}

/// Whether the last value can be compared with the first.
static bool isComparable(const Type &T) {
  return T.isIntegerTy() || T.isFloatingPointTy() || T.isPointerTy();
}

void LoopVersioner::findSums() {
  SmallMapVector<Value *, Sum, 4> Found;
  for (Instruction *I : Accesses)
    if (Value *Address = getLoadStorePointerOperand(I);
        isa<StoreInst>(I) && L.isLoopInvariant(Address))
      Found[Address].Address = Address;
  for (Instruction *I : Accesses)
    if (const auto S = Found.find(getLoadStorePointerOperand(I));
        S != Found.end())
      S->second.Accesses.push_back(I);
  for (auto &[Address, S] : Found) {
    Type *T = getLoadStoreType(S.Accesses[0]);
    S.IsAlwaysStored =
        any_of(S.Accesses,
               [&](const Instruction *I) {
                 return isa<StoreInst>(I) && isAlwaysExecuted(*I);
               }) ||
        isStoredBefore(L.getLoopPreheader(), *Address);
    if (all_of(S.Accesses,
               [&](Instruction *I) { return getLoadStoreType(I) == T; }) &&
        isAccessible(*Address) && (S.IsAlwaysStored || isComparable(*T)))
      Sums.push_back(std::move(S));
  }
}

/// Finds loads that the program repeats only because a store may change them,
/// and hoists them for the time being. The trip count may depend on them.
void LoopVersioner::hoistParameters() {
  SmallMapVector<Value *, unsigned, 8> Uses;
  for (Instruction *I : Accesses)
    if (Value *Address = getLoadStorePointerOperand(I);
        L.isLoopInvariant(Address))
      ++Uses[Address];
  for (Instruction *I : Accesses) {
    auto *Load = dyn_cast<LoadInst>(I);
    if (!Load || Uses.lookup(Load->getPointerOperand()) != 1 ||
        !isAccessible(*Load->getPointerOperand()))
      continue;
    auto *Hoisted = cast<LoadInst>(Load->clone());
    Hoisted->insertBefore(L.getLoopPreheader()->getTerminator());
    Load->replaceAllUsesWith(Hoisted);
    Parameters.push_back({Load, Hoisted});
  }
  if (!Parameters.empty())
    SE.forgetLoop(&L);
}

void LoopVersioner::restoreParameters() {
  for (const auto &[Load, Hoisted] : Parameters) {
    Hoisted->replaceAllUsesWith(Load);
    Hoisted->eraseFromParent();
  }
  if (!Parameters.empty())
    SE.forgetLoop(&L);
}

static unsigned getAddressSpace(const Instruction &Access) {
  return getLoadStorePointerOperand(&Access)
      ->getType()
      ->getPointerAddressSpace();
}

/// Whether \p I is a load that returns either all bytes of the sum or none.
static bool isGather(const Instruction &I, const Instruction &SumAccess) {
  const DataLayout &Layout = I.getModule()->getDataLayout();
  const auto GetType = [](const Instruction &Access) {
    return getLoadStoreType(const_cast<Instruction *>(&Access));
  };
  const auto IsAligned = [&](const Instruction &Access) {
    return getLoadStoreAlignment(const_cast<Instruction *>(&Access)) >=
           Layout.getTypeStoreSize(GetType(I));
  };
  return isa<LoadInst>(I) &&
         CastInst::isBitOrNoopPointerCastable(GetType(SumAccess), GetType(I),
                                              Layout) &&
         IsAligned(I) && IsAligned(SumAccess);
}

/// Finds the ranges that may overlap with the invariant address of \p Own.
/// Returns false if they can't be checked. Loads from other addresses can be
/// added to \p Gathers.
bool LoopVersioner::addChecks(
    const Instruction &Own, SmallVectorImpl<LoadInst *> *Gathers,
    function_ref<bool(const Instruction &)> NeedsCheck) {
  constexpr unsigned MaxChecks = 6, MaxGathers = 2;
  const auto Location = MemoryLocation::get(&Own);
  SmallVector<AccessRange, 4> Others;
  for (Instruction *I : Accesses) {
    if (!NeedsCheck(*I))
      continue;
    const AliasResult Alias = Aliases.alias(MemoryLocation::get(I), Location);
    if (Alias == AliasResult::NoAlias)
      continue;
    // Private variables may still be promoted to registers.
    if (Alias != AliasResult::MayAlias ||
        getAddressSpace(Own) == PRIVATE_ADDR_SPACE ||
        getAddressSpace(*I) != getAddressSpace(Own))
      return false;
    if (const auto Range = AccessRange::get(*I, L, SE)) {
      if (none_of(Others,
                  [&](AccessRange &Known) { return Known.merge(*Range, SE); }))
        Others.push_back(*Range);
    } else if (Gathers && isGather(*I, Own) && Gathers->size() < MaxGathers) {
      Gathers->push_back(cast<LoadInst>(I));
    } else {
      return false;
    }
  }
  const auto Range = AccessRange::get(Own, L, SE);
  if (!Range || Others.size() > MaxChecks)
    return false;
  for (const AccessRange &Other : Others)
    Checks.push_back({*Range, Other});
  return true;
}

bool LoopVersioner::findOverlaps() {
  SmallPtrSet<const Instruction *, 16> Checked;
  return all_of(Sums,
                [&](Sum &S) {
                  Checked.insert(S.Accesses.begin(), S.Accesses.end());
                  return addChecks(
                      *S.Accesses[0], &S.Gathers,
                      [&](const Instruction &I) { return !Checked.count(&I); });
                }) &&
         all_of(Parameters, [&](const Parameter &P) {
           return addChecks(*P.Load, nullptr, [&](const Instruction &I) {
             return isa<StoreInst>(I) && !Checked.count(&I);
           });
         });
}

/// Whether the accesses of consecutive iterations are adjacent, and can be
/// merged after unrolling.
static bool isContiguous(const Instruction &Access, const Loop &L,
                         ScalarEvolution &SE) {
  const auto *Address = dyn_cast<SCEVAddRecExpr>(
      SE.getSCEV(const_cast<Value *>(getLoadStorePointerOperand(&Access))));
  const auto *Step =
      Address && Address->getLoop() == &L
          ? dyn_cast<SCEVConstant>(Address->getStepRecurrence(SE))
          : nullptr;
  constexpr unsigned MaxStep = 8;
  return Step && Step->getAPInt().abs().ule(MaxStep);
}

/// Whether \p Load and \p Store never access the same memory, also in different
/// iterations of \p L. Alias analysis compares those of the same iteration.
static bool areSeparate(const Instruction &Load, const Instruction &Store,
                        const Loop &L, ScalarEvolution &SE,
                        AAResults &Aliases) {
  Value *From = const_cast<Value *>(getLoadStorePointerOperand(&Load)),
        *To = const_cast<Value *>(getLoadStorePointerOperand(&Store));
  const Value *Source = getUnderlyingObject(From),
              *Target = getUnderlyingObject(To);
  if (Source != Target)
    return L.isLoopInvariant(Source) && L.isLoopInvariant(Target) &&
           Aliases.isNoAlias(
               MemoryLocation::getBeforeOrAfter(Source, Load.getAAMetadata()),
               MemoryLocation::getBeforeOrAfter(Target, Store.getAAMetadata()));
  // Different members of the elements of an array.
  const auto *Address = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(From));
  const auto *Step =
      Address && Address->getLoop() == &L
          ? dyn_cast<SCEVConstant>(Address->getStepRecurrence(SE))
          : nullptr;
  const auto *Distance =
      Step ? dyn_cast<SCEVConstant>(SE.getMinusSCEV(SE.getSCEV(To), Address))
           : nullptr;
  if (!Distance || Step->isZero())
    return false;
  const DataLayout &DL = Load.getModule()->getDataLayout();
  const int64_t Stride = std::abs(Step->getAPInt().getSExtValue()),
                Rest = Distance->getAPInt().getSExtValue() % Stride,
                Offset = Rest < 0 ? Rest + Stride : Rest;
  const auto GetSize = [&](const Instruction &Access) -> int64_t {
    return DL.getTypeStoreSize(
        getLoadStoreType(const_cast<Instruction *>(&Access)));
  };
  return Offset >= GetSize(Load) && Offset + GetSize(Store) <= Stride;
}

/// Finds loads that can move across the stores of the loop after checks, so
/// that those of several iterations can be merged.
void LoopVersioner::findStreams() {
  constexpr unsigned MaxInstrs = 60, MaxChecks = 3;
  // Loops with several limits often have a single iteration.
  if (L.getNumBlocks() > 1 || L.getHeader()->size() > MaxInstrs ||
      KGPU::hasSeveralLimits(L, SE) || KGPU::isOneOfMany(L, SE) ||
      none_of(Accesses, [&](const Instruction *I) {
        return isa<LoadInst>(I) && isContiguous(*I, L, SE);
      }))
    return;
  SmallVector<std::pair<AccessRange, AccessRange>, 4> Needed;
  const auto Precedes = [&](const Instruction &Load, const Instruction &Store) {
    const Value *From = getLoadStorePointerOperand(&Load),
                *To = getLoadStorePointerOperand(&Store);
    if (areSeparate(Load, Store, L, SE, Aliases))
      return true;
    const auto Range = AccessRange::get(Load, L, SE),
               Stored = AccessRange::get(Store, L, SE);
    if (!Range || !Stored || getAddressSpace(Load) != getAddressSpace(Store) ||
        getAddressSpace(Load) == PRIVATE_ADDR_SPACE ||
        getUnderlyingObject(From) == getUnderlyingObject(To))
      return false;
    if (none_of(Needed, [&](auto &Known) {
          return Known.first == *Stored && Known.second.merge(*Range, SE);
        }))
      Needed.push_back({*Stored, *Range});
    return true;
  };
  for (Instruction *Load : Accesses) {
    const size_t NumNeeded = Needed.size();
    if (!isa<LoadInst>(Load) ||
        L.isLoopInvariant(getLoadStorePointerOperand(Load)))
      continue;
    if (all_of(Accesses, [&](const Instruction *Store) {
          return isa<LoadInst>(Store) ||
                 L.isLoopInvariant(getLoadStorePointerOperand(Store)) ||
                 Precedes(*Load, *Store);
        }))
      Streams.push_back(Load);
    else
      Needed.truncate(NumNeeded);
  }
  if (Needed.empty() || Needed.size() > MaxChecks)
    Streams.clear();
  else
    Checks.append(Needed.begin(), Needed.end());
}

/// Whether several lanes store to the same address, but not in the same
/// iterations. The last iteration determines the result then, and would no
/// longer do so if all lanes stored after the loop.
bool LoopVersioner::mayDependOnLanes() const {
  if (Sums.empty())
    return false;
  const KGPU::Uniformity Lanes(*L.getHeader()->getParent());
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  const bool EndTogether = all_of(Exiting, [&](const BasicBlock *Block) {
    return Lanes.isUniform(Block->getTerminator()->getOperandUse(0));
  });
  return any_of(Sums, [&](const Sum &S) {
    return any_of(S.Accesses, [&](const Instruction *I) {
      return isa<StoreInst>(I) &&
             Lanes.isUniform(
                 I->getOperandUse(StoreInst::getPointerOperandIndex())) &&
             !(EndTogether && isAlwaysExecuted(*I));
    });
  });
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Emits a condition that is true if any sum may be accessed otherwise.
Value *LoopVersioner::createChecks(Instruction &InsertPt) {
  SCEVExpander Expander(SE, InsertPt.getModule()->getDataLayout(), "range");
  Value *Any = nullptr;
  for (const auto &[A, B] : Checks) {
    Value *Overlap = A.createOverlap(B, Expander, InsertPt, SE);
    Any = Any ? IRBuilder<>(&InsertPt).CreateOr(Any, Overlap) : Overlap;
  }
  return Any;
}

/// Adds and returns a copy of the loop, which runs if the checks fail.
Loop &LoopVersioner::copyLoop() {
  BasicBlock *Before = L.getLoopPreheader();
  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  Value *Overlap = createChecks(*Before->getTerminator());
  BasicBlock *Preheader =
      SplitBlock(Before, Before->getTerminator(), &Tree, &Loops);
  ValueToValueMapTy Copies;
  SmallVector<BasicBlock *, 8> Blocks;
  Loop *Copy = cloneLoopWithPreheader(Preheader, Before, &L, Copies, ".shared",
                                      &Loops, &Tree, Blocks);
  for (const auto &[Load, Hoisted] : Parameters)
    Copies[Hoisted] = Copies[Load];
  remapInstructionsInBlocks(Blocks, Copies);
  for (BasicBlock *Exit : Exits)
    for (PHINode &Phi : Exit->phis())
      for (unsigned I = 0, E = Phi.getNumIncomingValues(); I != E; ++I) {
        Value *V = Phi.getIncomingValue(I), *Mapped = Copies.lookup(V);
        Phi.addIncoming(Mapped ? Mapped : V,
                        cast<BasicBlock>(Copies[Phi.getIncomingBlock(I)]));
      }
  Instruction *Jump = Before->getTerminator();
  BranchInst::Create(Copy->getLoopPreheader(), Preheader, Overlap, Jump);
  Jump->eraseFromParent();
  Tree.recalculate(*Before->getParent());
  formDedicatedExitBlocks(&L, &Tree, &Loops, nullptr, /*PreserveLCSSA=*/true);
  formDedicatedExitBlocks(Copy, &Tree, &Loops, nullptr, /*PreserveLCSSA=*/true);
  return *Copy;
}

/// Marks the loads as independent of the stores.
void LoopVersioner::markStreams() {
  if (Streams.empty())
    return;
  LLVMContext &Context = L.getHeader()->getContext();
  MDBuilder B(Context);
  MDNode *Scopes = MDNode::get(
      Context, B.createAnonymousAliasScope(B.createAnonymousAliasScopeDomain(
                   KGPU::Mark::CheckedRange)));
  // The next execution may load what this one stores. The declaration lets the
  // unroller give each copy of the loop a scope of its own.
  if (L.getParentLoop())
    IRBuilder<>(L.getLoopPreheader()->getTerminator())
        .CreateNoAliasScopeDeclaration(Scopes);
  const auto Add = [&](Instruction &I, unsigned Kind) {
    I.setMetadata(Kind, MDNode::concatenate(I.getMetadata(Kind), Scopes));
  };
  for (Instruction *Load : Streams)
    Add(*Load, LLVMContext::MD_alias_scope);
  for (Instruction *I : Accesses)
    if (isa<StoreInst>(I))
      Add(*I, LLVMContext::MD_noalias);
}

namespace {
/// Stores the last value after the loop.
class ExitStores : public LoadAndStorePromoter {
public:
  ExitStores(ArrayRef<const Instruction *> Accesses, SSAUpdater &SSA,
             function_ref<void()> Store)
      : LoadAndStorePromoter(Accesses, SSA), Store(Store) {}
  void doExtraRewritesBeforeFinalDeletion() override { Store(); }

private:
  function_ref<void()> Store;
};
} // namespace

/// Stores the last value after the loop, if it can have changed.
void LoopVersioner::storeLast(const Sum &S, SSAUpdater &SSA, LoadInst &First) {
  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  for (BasicBlock *Exit : Exits) {
    Value *Last = SSA.GetValueInMiddleOfBlock(Exit);
    Instruction *InsertPt = &*Exit->getFirstInsertionPt();
    IRBuilder<> B(InsertPt);
    if (!S.IsAlwaysStored) {
      Type *T = First.getType();
      if (T->isFloatingPointTy())
        T = B.getIntNTy(T->getPrimitiveSizeInBits());
      Value *HasChanged =
          B.CreateICmpNE(B.CreateBitCast(Last, T), B.CreateBitCast(&First, T));
      B.SetInsertPoint(SplitBlockAndInsertIfThen(HasChanged, InsertPt,
                                                 /*Unreachable=*/false, nullptr,
                                                 &Tree, &Loops));
    }
    B.CreateAlignedStore(Last, S.Address, First.getAlign())
        ->setAAMetadata(First.getAAMetadata());
  }
}

/// Emits a condition that is true if \p Gather accesses \p Address. Compares
/// the index with a value from before the loop if possible, which takes a
/// single instruction even with 64-bit pointers.
static Value *createIsEqual(const LoadInst &Gather, Value &Address,
                            Instruction &Before, IRBuilder<> &B) {
  Value *From = const_cast<Value *>(Gather.getPointerOperand());
  const Module &M = *Gather.getModule();
  const DataLayout &Layout = M.getDataLayout();
  const uint64_t Size = Layout.getTypeAllocSize(Gather.getType());
  const auto *GEP = dyn_cast<GetElementPtrInst>(From);
  const auto *Start =
      GEP ? dyn_cast<Instruction>(GEP->getPointerOperand()) : nullptr;
  if (!GEP || GEP->getNumIndices() != 1 || !GEP->isInBounds() || Start ||
      Layout.getTypeAllocSize(GEP->getSourceElementType()) != Size ||
      !isPowerOf2_64(Size))
    return B.CreateICmpEQ(From, B.CreateBitCast(&Address, From->getType()));
  IRBuilder<> Early(&Before);
  Type *T = Layout.getIntPtrType(From->getType());
  Value *Distance = Early.CreateSub(
            Early.CreatePtrToInt(&Address, T),
            Early.CreatePtrToInt(const_cast<Value *>(GEP->getPointerOperand()),
                                 T)),
        *Index = GEP->getOperand(1);
  Value *Narrow;
  // The index of an access is less than 2^31: a buffer has at most 4 GB.
  if (Size >= 2 && match(Index, m_ZExtOrSExt(m_Value(Narrow))) &&
      Narrow->getType()->isIntegerTy(32) && T->isIntegerTy(64) &&
      !M.getNamedMetadata(KGPU::Mark::LargeBuffers)) {
    Value *Wide = Early.CreateAShr(Distance, Log2_64(Size)),
          *Expected = Early.CreateTrunc(Wide, Narrow->getType()),
          *Fits = Early.CreateICmpEQ(
              Early.CreateIntCast(Expected, T, isa<SExtInst>(Index)), Wide);
    return B.CreateICmpEQ(
        Narrow, Early.CreateSelect(Fits, Expected,
                                   Early.getInt32(uint32_t(INT32_MIN))));
  }
  return B.CreateICmpEQ(
      B.CreateShl(B.CreateSExtOrTrunc(Index, T), Log2_64(Size)), Distance);
}

/// Replaces the result of \p Gather with that of a new access to the sum if
/// both have the same address.
static void forwardSum(LoadInst &Gather, Sum &S, Instruction &Before) {
  IRBuilder<> B(Gather.getNextNode());
  LoadInst *Current = B.CreateAlignedLoad(getLoadStoreType(S.Accesses[0]),
                                          S.Address, Gather.getAlign());
  auto *Result = cast<Instruction>(
      B.CreateSelect(createIsEqual(Gather, *S.Address, Before, B),
                     B.CreateBitOrPointerCast(Current, Gather.getType()),
                     UndefValue::get(Gather.getType())));
  Gather.replaceAllUsesWith(Result);
  Result->setOperand(2, &Gather);
  S.Accesses.push_back(Current);
}

void LoopVersioner::promote(Sum &S) {
  Align Alignment = getLoadStoreAlignment(S.Accesses[0]);
  AAMDNodes Metadata = S.Accesses[0]->getAAMetadata();
  for (Instruction *I : makeArrayRef(S.Accesses).drop_front()) {
    Alignment = std::min(Alignment, getLoadStoreAlignment(I));
    Metadata = Metadata.merge(I->getAAMetadata());
  }
  BasicBlock *Preheader = L.getLoopPreheader();
  LoadInst *First = IRBuilder<>(Preheader->getTerminator())
                        .CreateAlignedLoad(getLoadStoreType(S.Accesses[0]),
                                           S.Address, Alignment, "sum");
  First->setAAMetadata(Metadata);
  for (LoadInst *Gather : S.Gathers)
    forwardSum(*Gather, S, *Preheader->getTerminator());
  SSAUpdater SSA;
  const auto Store = [&] { storeLast(S, SSA, *First); };
  ExitStores Promoter(S.Accesses, SSA, Store);
  SSA.AddAvailableValue(Preheader, First);
  Promoter.run(S.Accesses);
}

bool LoopVersioner::run() {
  if (!findAccesses() || isShort(L, SE))
    return false;
  findSums();
  hoistParameters();
  if (!findOverlaps() || mayDependOnLanes()) {
    restoreParameters();
    return false;
  }
  findStreams();
  if (Sums.empty() && Parameters.empty() && Streams.empty())
    return false;
  if (!Checks.empty()) {
    Loop &Copy = copyLoop();
    // Each iteration waits for the store of the one before.
    if (!Sums.empty())
      addStringMetadataToLoop(&Copy, "llvm.loop.unroll.disable");
  }
  markStreams();
  for (const Parameter &P : Parameters)
    P.Load->eraseFromParent();
  for (Sum &S : Sums)
    promote(S);
  // A conditional sum is a select now, which the unroller prefers to a branch.
  for (const Loop *Inner : L.getLoopsInPreorder())
    if (Inner->isInnermost())
      KGPU::convertBranches(*Inner, Tree, Loops);
  SE.forgetAllLoops();
  formLCSSARecursively(L, Tree, &Loops, &SE);
  return true;
}

bool LoopAliasChecks::runOnFunction(Function &F) {
  // Callers may know trip counts and buffers.
  if (skipFunction(F) || KGPU::willBeInlined(F))
    return false;
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  auto &Aliases = getAnalysis<AAResultsWrapperPass>().getAAResults();
  SmallPtrSet<const Loop *, 4> Done;
  bool Changed = false;
  for (Loop *L : Loops.getLoopsInPreorder()) {
    if (Done.count(L->getParentLoop())) {
      Done.insert(L);
      continue;
    }
    if (L->isLoopSimplifyForm() &&
        LoopVersioner(*L, Loops, Tree, SE, Aliases).run()) {
      Done.insert(L);
      Changed = true;
    }
  }
  return Changed;
}
