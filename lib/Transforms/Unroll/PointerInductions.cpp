//===- PointerInductions.cpp - Induction variables that are pointers ------===//
//
// To move a pointer of 64 bits takes a sum with a carry in each iteration, and
// to compare it takes three steps. An access adds an index of 32 bits to a
// kernel's argument by itself. Shorter pointers are as fast, but only an index
// tells other passes how often the loop runs that it ends:
//
//   %p = phi [ %start ], [ %next ]        %i = phi [ 0 ], [ %k ]
//   load %p                          =>   load (gep %start, %i)
//   %next = gep %p, %step                 %k = add nsw %i, %step
//   icmp ult %next, (gep %start, %n)      icmp slt %k, %n
//
// Without this, real programs with 64-bit pointers take 0.6 % longer, and sums
// of rows up to 1.6 times as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/BufferDistance.h"
#include "IR/AddressSpaces.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;
using KGPU::BufferDistance;

namespace {

/// Elements between two pointers: indexes, each with how often it counts.
struct Distance {
  MapVector<Value *, int64_t> Indexes;
  int64_t Constant;
};

/// Rewrites one pointer that a loop moves on.
class PointerCounter {
public:
  PointerCounter(const Loop &L, PHINode &Phi)
      : L(L), Phi(Phi),
        Start(Phi.getIncomingValueForBlock(L.getLoopPreheader())),
        DL(Phi.getModule()->getDataLayout()) {}
  bool run();

private:
  bool findSteps();
  bool isOnlyAddress(const Value &V) const;
  bool isCounter(const Instruction &Pointer) const;
  bool endsLoop() const;
  Optional<Distance> getDistance(Value &End) const;
  Value *getLimit(Value &End) const;
  void compareIndexes(Instruction &Pointer, Value &Index) const;

  const Loop &L;
  PHINode &Phi;
  Value *Start;
  const DataLayout &DL;
  /// What moves the pointer, from the first step on.
  SmallVector<GetElementPtrInst *, 4> Steps;
};

class PointerInductions : public FunctionPass {
public:
  static char ID;
  PointerInductions() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.setPreservesCFG();
  }
};

} // namespace

char PointerInductions::ID;
INITIALIZE_PASS(PointerInductions, "kgpu-pointer-inductions",
                "Loops that walk by pointer", false, false)

FunctionPass *llvm::createPointerInductionsPass() {
  return new PointerInductions;
}

bool PointerCounter::findSteps() {
  constexpr unsigned MaxSteps = 8;
  for (Value *V = Phi.getIncomingValueForBlock(L.getLoopLatch()); V != &Phi;) {
    auto *Step = dyn_cast<GetElementPtrInst>(V);
    if (!Step || Step->getNumIndices() != 1 || !Step->isInBounds() ||
        !L.contains(Step) || Step->getType() != Phi.getType() ||
        Steps.size() == MaxSteps)
      return false;
    Steps.push_back(Step);
    V = Step->getPointerOperand();
  }
  std::reverse(Steps.begin(), Steps.end());
  return !Steps.empty();
}

/// Whether the loop only reads and writes at \p V, or near it.
bool PointerCounter::isOnlyAddress(const Value &V) const {
  return all_of(V.users(), [&](const User *U) {
    return getLoadStorePointerOperand(U) == &V ||
           (isa<GetElementPtrInst, BitCastInst>(U) && isOnlyAddress(*U));
  });
}

/// How far \p End lies behind the start; none if nobody knows.
Optional<Distance> PointerCounter::getDistance(Value &End) const {
  const int64_t Size =
      DL.getTypeAllocSize(Phi.getType()->getPointerElementType());
  const auto From = BufferDistance::of(*Start, DL),
             To = BufferDistance::of(End, DL);
  if (!Size || !L.isLoopInvariant(&End) || !From || !To ||
      From->Base != To->Base || (To->Constant - From->Constant) % Size)
    return None;
  Distance Result{{}, (To->Constant - From->Constant) / Size};
  for (const auto &[Index, Bytes] : To->Steps)
    Result.Indexes[Index] += Bytes.getSExtValue();
  for (const auto &[Index, Bytes] : From->Steps)
    Result.Indexes[Index] -= Bytes.getSExtValue();
  for (auto &[Index, Count] : Result.Indexes) {
    if (Count % Size)
      return None;
    Count /= Size;
  }
  return Result;
}

/// Whether an index can do in the loop all that \p Pointer does there.
bool PointerCounter::isCounter(const Instruction &Pointer) const {
  return all_of(Pointer.users(), [&](const User *U) {
    if (!L.contains(cast<Instruction>(U)))
      return true;
    if (const auto *Compare = dyn_cast<ICmpInst>(U))
      return getDistance(
                 *Compare->getOperand(Compare->getOperand(0) == &Pointer))
          .hasValue();
    return U == &Phi || is_contained(Steps, U) ||
           getLoadStorePointerOperand(U) == &Pointer ||
           (isa<GetElementPtrInst, BitCastInst>(U) && isOnlyAddress(*U));
  });
}

/// Whether the loop goes on as long as the pointer is in front of some place.
bool PointerCounter::endsLoop() const {
  const auto IsCompared = [this](const Value *Pointer) {
    return any_of(Pointer->users(), [this](const User *U) {
      return isa<ICmpInst>(U) && L.contains(cast<Instruction>(U));
    });
  };
  return IsCompared(&Phi) || any_of(Steps, IsCompared);
}

Value *PointerCounter::getLimit(Value &End) const {
  const Optional<Distance> D = getDistance(End);
  IRBuilder<> B(L.getLoopPreheader()->getTerminator());
  Value *Limit = B.getInt32(D->Constant);
  for (const auto &[Index, Count] : D->Indexes)
    if (Count)
      Limit = B.CreateAdd(
          Limit, B.CreateMul(B.CreateSExtOrTrunc(Index, B.getInt32Ty()),
                             B.getInt32(Count)));
  return Limit;
}

void PointerCounter::compareIndexes(Instruction &Pointer, Value &Index) const {
  for (User *U : make_early_inc_range(Pointer.users()))
    if (auto *Compare = dyn_cast<ICmpInst>(U); Compare && L.contains(Compare)) {
      const unsigned Side = Compare->getOperand(1) == &Pointer;
      Value *Limit = getLimit(*Compare->getOperand(1 - Side));
      Compare->setOperand(Side, &Index);
      Compare->setOperand(1 - Side, Limit);
      Compare->setPredicate(Compare->getSignedPredicate());
    }
}

bool PointerCounter::run() {
  Type *T = Phi.getType();
  if (!T->isPointerTy() || T->getPointerAddressSpace() != GLOBAL_ADDR_SPACE)
    return false;
  const auto Place = BufferDistance::of(*Start, DL);
  if (!Place || !isa<Argument>(Place->Base) || !findSteps() ||
      !isCounter(Phi) ||
      !all_of(Steps, [this](const auto *Step) { return isCounter(*Step); }) ||
      (DL.getPointerTypeSizeInBits(T) == 32 && !endsLoop()))
    return false;
  IRBuilder<> B(&Phi);
  PHINode *Counter = B.CreatePHI(B.getInt32Ty(), 2, Phi.getName());
  SmallVector<std::pair<Instruction *, Value *>, 4> Indexes = {{&Phi, Counter}};
  for (GetElementPtrInst *Step : Steps) {
    B.SetInsertPoint(Step);
    Indexes.emplace_back(Step,
                         B.CreateNSWAdd(Indexes.back().second,
                                        B.CreateSExtOrTrunc(Step->getOperand(1),
                                                            B.getInt32Ty())));
  }
  Counter->addIncoming(B.getInt32(0), L.getLoopPreheader());
  Counter->addIncoming(Indexes.back().second, L.getLoopLatch());
  for (const auto &[Pointer, Index] : Indexes)
    compareIndexes(*Pointer, *Index);
  for (const auto &[Pointer, Index] : Indexes) {
    B.SetInsertPoint(Pointer == &Phi ? &*Phi.getParent()->getFirstInsertionPt()
                                     : Pointer);
    Pointer->replaceAllUsesWith(
        B.CreateInBoundsGEP(T->getPointerElementType(), Start,
                            B.CreateSExtOrTrunc(Index, DL.getIndexType(T))));
  }
  for (const auto &[Pointer, Index] : reverse(Indexes))
    Pointer->eraseFromParent();
  return true;
}

bool PointerInductions::runOnFunction(Function &F) {
  // What is read or written lies in a buffer of less than 2 GB.
  if (skipFunction(F) || !KGPU::isOpenclKernelFunction(F) ||
      F.getParent()->getNamedMetadata(KGPU::Mark::LargeBuffers))
    return false;
  bool Changed = false;
  // The outer loops first: inner ones may start at their pointers.
  for (const Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (L->isLoopSimplifyForm())
      for (PHINode &Phi : make_early_inc_range(L->getHeader()->phis()))
        Changed |= PointerCounter(*L, Phi).run();
  return Changed;
}
