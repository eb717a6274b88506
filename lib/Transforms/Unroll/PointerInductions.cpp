//===- PointerInductions.cpp - Replace pointer induction variables --------===//
//
// Replaces induction variables that are pointers with 32-bit indexes, for
// buffers that are arguments of a kernel. Incrementing a 64-bit pointer takes
// an add with carry, and comparing it several instructions, while an access
// can add an index to an argument for free:
//
//   %p = phi [ %start ], [ %next ]        %i = phi [ 0 ], [ %k ]
//   load %p                          =>   load (gep %start, %i)
//   %next = gep %p, %step                 %k = add nsw %i, %step
//   icmp ult %next, (gep %start, %n)      icmp slt %k, %n
//
// Bytes may be 2 GB or more from the start, which a signed 32-bit index can't
// express. Their index is
//   - signed if the loop compares the pointer with a limit that is known to be
//     nearer,
//   - unsigned if the loop compares nothing and no step is negative,
//   - otherwise a 64-bit integer. NarrowInductions decides if 32 bits suffice.
//
// 32-bit pointers are as fast as indexes. They are only replaced if the loop
// compares them, since indexes are easier to analyse. Programs that enable
// large buffers, which need 64-bit indexes, are skipped.
//
// Without this, real programs with 64-bit pointers run 0.6 % longer, and sums
// of rows run up to 1.6 times as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IndexSigns.h"
#include "Analysis/PointerOffset.h"
#include "IR/AddressSpaces.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils.h"

using namespace llvm;
using KGPU::PointerOffset;

namespace {

/// The difference of two pointers in elements: a constant and indexes, each
/// with its factor.
struct Difference {
  MapVector<Value *, int64_t> Indexes;
  int64_t Constant;
};

/// Replaces one pointer induction variable.
class PointerInduction {
public:
  PointerInduction(const Loop &L, PHINode &Phi)
      : L(L), Phi(Phi),
        Start(Phi.getIncomingValueForBlock(L.getLoopPreheader())),
        DL(Phi.getModule()->getDataLayout()) {}
  bool run();

private:
  bool findSteps();
  bool isOnlyUsedAsAddress(const Value &V) const;
  bool isReplaceable(const Instruction &Pointer) const;
  SmallVector<Value *, 2> getEnds() const;
  Optional<Difference> getDifference(Value &End) const;
  bool isLargeBuffer() const;
  bool isFar(Value &End) const;
  void chooseIndex(ArrayRef<Value *> Ends);
  Value *getLimit(Value &End) const;
  void compareIndexes(Instruction &Pointer, Value &Index) const;

  const Loop &L;
  PHINode &Phi;
  Value *Start;
  const DataLayout &DL;
  /// The GEPs that increment the pointer, in order.
  SmallVector<GetElementPtrInst *, 4> Steps;
  IntegerType *IndexType = Type::getInt32Ty(Phi.getContext());
  bool IsUnsigned = false;
};

class PointerInductions : public FunctionPass {
public:
  static char ID;
  PointerInductions() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequiredID(LoopSimplifyID); // Unswitching leaves other loops.
    KGPU::setPreservesCFG(AU);
  }
};

} // namespace

char PointerInductions::ID;
INITIALIZE_PASS(PointerInductions, "kgpu-pointer-inductions",
                "Replace pointer induction variables", false, false)

FunctionPass *llvm::createPointerInductionsPass() {
  return new PointerInductions;
}

bool PointerInduction::findSteps() {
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

/// Whether \p V is only used as the address of accesses, or to compute such
/// addresses.
bool PointerInduction::isOnlyUsedAsAddress(const Value &V) const {
  return all_of(V.users(), [&](const User *U) {
    return getLoadStorePointerOperand(U) == &V ||
           (isa<GetElementPtrInst, BitCastInst>(U) && isOnlyUsedAsAddress(*U));
  });
}

/// The difference between \p End and the start; none if unknown.
Optional<Difference> PointerInduction::getDifference(Value &End) const {
  const int64_t Size =
      DL.getTypeAllocSize(Phi.getType()->getPointerElementType());
  const auto From = PointerOffset::of(*Start, DL),
             To = PointerOffset::of(End, DL);
  if (!Size || !L.isLoopInvariant(&End) || !From || !To ||
      From->Base != To->Base || (To->Constant - From->Constant) % Size)
    return None;
  Difference Result{{}, (To->Constant - From->Constant) / Size};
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

/// Whether an index can replace \p Pointer in all its uses in the loop.
bool PointerInduction::isReplaceable(const Instruction &Pointer) const {
  return all_of(Pointer.users(), [&](const User *U) {
    if (!L.contains(cast<Instruction>(U)))
      return true;
    if (const auto *Compare = dyn_cast<ICmpInst>(U))
      return getDifference(
                 *Compare->getOperand(Compare->getOperand(0) == &Pointer))
          .hasValue();
    return U == &Phi || is_contained(Steps, U) ||
           getLoadStorePointerOperand(U) == &Pointer ||
           (isa<GetElementPtrInst, BitCastInst>(U) && isOnlyUsedAsAddress(*U));
  });
}

/// The values that the loop compares the pointer with, as its exit condition
/// would.
SmallVector<Value *, 2> PointerInduction::getEnds() const {
  SmallVector<Value *, 2> Ends;
  const auto AddEnds = [&](const Value &Pointer) {
    for (const User *U : Pointer.users())
      if (const auto *Compare = dyn_cast<ICmpInst>(U);
          Compare && L.contains(Compare))
        Ends.push_back(Compare->getOperand(Compare->getOperand(0) == &Pointer));
  };
  AddEnds(Phi);
  for (const GetElementPtrInst *Step : Steps)
    AddEnds(*Step);
  return Ends;
}

/// Whether the buffer may have 2^31 elements or more: only 64-bit pointers to
/// bytes can address so many.
bool PointerInduction::isLargeBuffer() const {
  Type *T = Phi.getType();
  return DL.getPointerTypeSizeInBits(T) == 64 &&
         DL.getTypeAllocSize(T->getPointerElementType()) == 1;
}

/// Whether \p End may be 2^31 elements or more away from the start of a large
/// buffer. The difference of two 32-bit indexes is less, since they are hardly
/// ever negative.
bool PointerInduction::isFar(Value &End) const {
  const Optional<Difference> D = getDifference(End);
  int64_t Added = 0, Subtracted = 0;
  for (const auto &[Index, Count] : D->Indexes) {
    if (Count && ComputeNumSignBits(Index, DL) + 32 <=
                     Index->getType()->getIntegerBitWidth())
      return true;
    (Count > 0 ? Added : Subtracted) += std::abs(Count);
  }
  return Added > 1 || Subtracted > 1;
}

/// Chooses the type of the index, given the values that the loop compares the
/// pointer with.
void PointerInduction::chooseIndex(ArrayRef<Value *> Ends) {
  if (!isLargeBuffer())
    return;
  // All pointers are within the buffer. If none is before the start, their
  // indexes fit into an unsigned integer.
  IsUnsigned = Ends.empty() && all_of(Steps, [this](const auto *Step) {
                 return KGPU::isNonNegativeIndex(*Step->getOperand(1), DL);
               });
  if (!IsUnsigned && (Ends.empty() ||
                      any_of(Ends, [this](Value *End) { return isFar(*End); })))
    IndexType = Type::getInt64Ty(Phi.getContext());
}

Value *PointerInduction::getLimit(Value &End) const {
  const Optional<Difference> D = getDifference(End);
  IRBuilder<> B(L.getLoopPreheader()->getTerminator());
  Value *Limit = ConstantInt::getSigned(IndexType, D->Constant);
  for (const auto &[Index, Count] : D->Indexes)
    if (Count)
      Limit = B.CreateAdd(
          Limit, B.CreateMul(B.CreateSExtOrTrunc(Index, IndexType),
                             ConstantInt::getSigned(IndexType, Count)));
  return Limit;
}

void PointerInduction::compareIndexes(Instruction &Pointer,
                                      Value &Index) const {
  for (User *U : make_early_inc_range(Pointer.users()))
    if (auto *Compare = dyn_cast<ICmpInst>(U); Compare && L.contains(Compare)) {
      const unsigned Side = Compare->getOperand(1) == &Pointer;
      Value *Limit = getLimit(*Compare->getOperand(1 - Side));
      Compare->setOperand(Side, &Index);
      Compare->setOperand(1 - Side, Limit);
      Compare->setPredicate(Compare->getSignedPredicate());
    }
}

bool PointerInduction::run() {
  Type *T = Phi.getType();
  if (!T->isPointerTy() || T->getPointerAddressSpace() != GLOBAL_ADDR_SPACE)
    return false;
  const auto Origin = PointerOffset::of(*Start, DL);
  if (!Origin || !isa<Argument>(Origin->Base) || !findSteps() ||
      !isReplaceable(Phi) ||
      !all_of(Steps, [this](const auto *Step) { return isReplaceable(*Step); }))
    return false;
  const SmallVector<Value *, 2> Ends = getEnds();
  if (DL.getPointerTypeSizeInBits(T) == 32 && Ends.empty())
    return false;
  IRBuilder<> B(&Phi);
  chooseIndex(Ends);
  PHINode *Counter = B.CreatePHI(IndexType, 2, Phi.getName());
  SmallVector<std::pair<Instruction *, Value *>, 4> Indexes = {{&Phi, Counter}};
  for (GetElementPtrInst *Step : Steps) {
    B.SetInsertPoint(Step);
    Indexes.emplace_back(
        Step,
        B.CreateAdd(Indexes.back().second,
                    B.CreateSExtOrTrunc(Step->getOperand(1), IndexType), "",
                    /*HasNUW=*/IsUnsigned, /*HasNSW=*/!IsUnsigned));
  }
  Counter->addIncoming(ConstantInt::get(IndexType, 0), L.getLoopPreheader());
  Counter->addIncoming(Indexes.back().second, L.getLoopLatch());
  for (const auto &[Pointer, Index] : Indexes)
    compareIndexes(*Pointer, *Index);
  for (const auto &[Pointer, Index] : Indexes) {
    B.SetInsertPoint(Pointer == &Phi ? &*Phi.getParent()->getFirstInsertionPt()
                                     : Pointer);
    Pointer->replaceAllUsesWith(
        B.CreateInBoundsGEP(T->getPointerElementType(), Start,
                            B.CreateIntCast(Index, DL.getIndexType(T),
                                            /*isSigned=*/!IsUnsigned)));
  }
  for (const auto &[Pointer, Index] : reverse(Indexes))
    Pointer->eraseFromParent();
  return true;
}

bool PointerInductions::runOnFunction(Function &F) {
  // Accessed buffers have at most 4 GB unless the module is marked.
  if (skipFunction(F) || !KGPU::isOpenclKernelFunction(F) ||
      F.getParent()->getNamedMetadata(KGPU::Mark::LargeBuffers))
    return false;
  bool Changed = false;
  // Outer loops first: inner ones may start at their pointers.
  for (const Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (L->isLoopSimplifyForm())
      for (PHINode &Phi : make_early_inc_range(L->getHeader()->phis()))
        Changed |= PointerInduction(*L, Phi).run();
  return Changed;
}
