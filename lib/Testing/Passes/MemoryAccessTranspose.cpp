//===- MemoryAccessTranspose.cpp - Transpose arrays in local memory -------===//
//
// Changes the order of dimensions of arrays in local memory. A work-item that
// reads a column of an array needs a load for each element. If the dimension in
// which its consecutive accesses differ is the innermost one, they are
// adjacent, and later passes can vectorise them. The dimension that depends on
// the lane is the next one. An array is only transposed if that doesn't raise
// the cost of accesses, weighted by the trip counts of their loops.
//
// No pipeline runs this pass, only `kclc-opt -run=mat`.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Testing/Passes/ArrayDimensions.h"
#include "Testing/Passes/TestingPasses.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/InitializePasses.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

class MemoryAccessTranspose : public FunctionPass {
public:
  static char ID;
  MemoryAccessTranspose() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
  }
};

/// An array in local memory. It is only transposed if all accesses are plain
/// loads and stores of one element in \p F.
class MemorySpace {
public:
  MemorySpace(GlobalVariable &Base, Function &F, ScalarEvolution &SE,
              const LoopInfo &LI)
      : Base(Base), F(F), SE(SE), LI(LI) {}
  bool transform();

private:
  bool collect(Value &Pointer);
  bool findDimensions();
  void findGroups();
  /// Returns false if the order is already the best one.
  bool selectOrder();
  Optional<unsigned> findAccessDimension() const;
  Optional<unsigned> findLaneDimension() const;

  bool isProfitable() const;
  unsigned getCost(ArrayRef<unsigned> Group, ArrayRef<uint64_t> Strides) const;
  Optional<int64_t> getOffset(unsigned To, unsigned From,
                              ArrayRef<uint64_t> Strides) const;
  void transpose();

  GlobalVariable &Base;
  Function &F;
  ScalarEvolution &SE;
  const LoopInfo &LI;
  uint64_t ElementSize = 0;
  SmallVector<Instruction *, 16> Accesses;
  /// Indexes of consecutive loads, or consecutive stores.
  SmallVector<SmallVector<unsigned, 8>, 8> Groups;
  Optional<Dimensions> Shape;
  SmallVector<unsigned, 4> Order; ///< New order, the innermost first.
};

} // namespace

char MemoryAccessTranspose::ID;
INITIALIZE_PASS_BEGIN(MemoryAccessTranspose, "mat",
                      "Memory access transpose pass", false, false)
INITIALIZE_PASS_DEPENDENCY(ScalarEvolutionWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(MemoryAccessTranspose, "mat",
                    "Memory access transpose pass", false, false)

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

/// Collects the accesses by \p Pointer. Returns false if any user isn't a plain
/// access of one element.
bool MemorySpace::collect(Value &Pointer) {
  const DataLayout &Layout = F.getParent()->getDataLayout();
  for (User *U : Pointer.users()) {
    auto *I = dyn_cast<Instruction>(U);
    if (!I || I->getFunction() != &F)
      return false;
    if (isa<GetElementPtrInst, BitCastInst>(I)) {
      if (!collect(*I))
        return false;
      continue;
    }
    if (getLoadStorePointerOperand(I) != &Pointer || I->isVolatile() ||
        I->isAtomic() ||
        Layout.getTypeStoreSize(getLoadStoreType(I)) != ElementSize)
      return false;
    Accesses.push_back(I);
  }
  return true;
}

bool MemorySpace::findDimensions() {
  SmallVector<Offset, 16> Offsets;
  for (Instruction *I : Accesses) {
    const Optional<Offset> Bytes = Offset::get(
        SE.removePointerBase(SE.getSCEV(getLoadStorePointerOperand(I))), SE);
    if (!Bytes)
      return false;
    Offsets.push_back(*Bytes);
  }
  Shape = Dimensions::get(
      Offsets, ElementSize,
      F.getParent()->getDataLayout().getTypeAllocSize(Base.getValueType()), SE);
  return Shape && Shape->size() >= 2;
}

static bool isBarrier(const Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kstr_barrier ||
         Id == Intrinsic::kgpu_sub_group_barrier;
}

void MemorySpace::findGroups() {
  DenseMap<const Instruction *, unsigned> Numbers;
  for (const auto &Access : enumerate(Accesses))
    Numbers[Access.value()] = Access.index();
  for (const BasicBlock &Block : F) {
    const Instruction *Before = nullptr;
    for (const Instruction &I : Block)
      if (isBarrier(I)) {
        Before = nullptr;
      } else if (const auto Number = Numbers.find(&I);
                 Number != Numbers.end()) {
        if (!Before || Before->getOpcode() != I.getOpcode())
          Groups.emplace_back();
        Groups.back().push_back(Number->second);
        Before = &I;
      }
  }
}

//===----------------------------------------------------------------------===//
// Order of dimensions
//===----------------------------------------------------------------------===//

static bool isLaneId(const SCEV *S) {
  const auto *Unknown = dyn_cast<SCEVUnknown>(S);
  const auto *Call =
      Unknown ? dyn_cast<CallInst>(Unknown->getValue()) : nullptr;
  if (!Call)
    return false;
  const unsigned Id = getIntrinsicID(*Call);
  const auto *Dimension = (Id == Intrinsic::opencl_get_local_id ||
                           Id == Intrinsic::kgpu_get_packed_local_id)
                              ? dyn_cast<ConstantInt>(Call->getArgOperand(0))
                              : nullptr;
  return Dimension && Dimension->isZero();
}

/// Returns the dimension whose index depends on the lane.
Optional<unsigned> MemorySpace::findLaneDimension() const {
  for (const auto &Group : Groups)
    for (const auto &Index : enumerate(Shape->getIndexes(Group[0])))
      if (SCEVExprContains(Index.value(), isLaneId))
        return Index.index();
  return None;
}

/// Returns the dimension in which consecutive accesses of a work-item differ.
Optional<unsigned> MemorySpace::findAccessDimension() const {
  for (const auto &Group : Groups) {
    if (Group.size() < 2)
      continue;
    const auto &First = Shape->getIndexes(Group[0]),
               &Second = Shape->getIndexes(Group[1]);
    for (const unsigned N : seq(0u, Shape->size())) {
      const SCEV *Step = SE.getMinusSCEV(Second[N], First[N]);
      if (isa<SCEVConstant>(Step) && !Step->isZero())
        return N;
    }
  }
  return None;
}

bool MemorySpace::selectOrder() {
  const Optional<unsigned> Lane = findLaneDimension(),
                           Accessed = findAccessDimension();
  if (Lane == Accessed)
    return false;
  const auto Put = [&](unsigned Dimension, unsigned Position) {
    std::swap(Order[Position], *find(Order, Dimension));
  };
  Order = to_vector<4>(seq(0u, Shape->size()));
  if (Accessed && Lane)
    Put(*Lane, 1);
  Put(Accessed ? *Accessed : *Lane, 0);
  return !is_sorted(Order);
}

//===----------------------------------------------------------------------===//
// Cost
//===----------------------------------------------------------------------===//

/// Returns the offset in bytes between two accesses, if it is constant.
Optional<int64_t> MemorySpace::getOffset(unsigned To, unsigned From,
                                         ArrayRef<uint64_t> Strides) const {
  int64_t Sum = 0;
  for (const unsigned N : seq(0u, Shape->size())) {
    const auto *Difference = dyn_cast<SCEVConstant>(
        SE.getMinusSCEV(Shape->getIndexes(To)[N], Shape->getIndexes(From)[N]));
    if (!Difference)
      return None;
    Sum += Difference->getAPInt().getSExtValue() * int64_t(Strides[N]);
  }
  return Sum;
}

/// Estimates the cost of \p Group. A memory transaction handles as many lanes
/// as access the same few bytes, and one instruction accesses a vector of
/// adjacent elements.
unsigned MemorySpace::getCost(ArrayRef<unsigned> Group,
                              ArrayRef<uint64_t> Strides) const {
  unsigned Lanes = getTargetFeatureValue(KV_MEM_TRANSACTION_LANES);
  const unsigned Bytes = getTargetFeatureValue(KV_MEM_TRANSACTION_BYTES);
  for (const auto &Index : enumerate(Shape->getIndexes(Group[0])))
    if (SCEVExprContains(Index.value(), isLaneId)) {
      Lanes = std::min<uint64_t>(
          Lanes, (Bytes - ElementSize) / Strides[Index.index()] + 1);
      break;
    }
  const unsigned Transactions =
      (getTargetFeatureValue(KV_MEM_COST_LANES) - 1) / Lanes + 1;
  if (Group.size() == 1)
    return std::max(2u, Transactions);
  unsigned Cost = 0, Length = 1;
  const auto Finish = [&] { Cost += std::max(Length + 1, Transactions); };
  for (unsigned N = 1; N != Group.size(); ++N)
    if (getOffset(Group[N], Group[N - 1], Strides) == int64_t(ElementSize) &&
        Length < unsigned(getTargetFeatureValue(KV_MEM_VECTOR_WIDTH))) {
      ++Length;
    } else {
      Finish();
      Length = 1;
    }
  Finish();
  return Cost;
}

bool MemorySpace::isProfitable() const {
  const auto Current = to_vector<4>(seq(0u, Shape->size()));
  const auto Before = Shape->getStrides(Current),
             After = Shape->getStrides(Order);
  bool Helps = false, Harms = false, IsKnown = true;
  int64_t Sum = 0;
  for (const auto &Group : Groups) {
    const int64_t Change =
        int64_t(getCost(Group, After)) - getCost(Group, Before);
    if (!Change)
      continue;
    (Change > 0 ? Harms : Helps) = true;
    int64_t TripCount = 1;
    for (const Loop *L = LI.getLoopFor(Accesses[Group[0]]->getParent()); L;
         L = L->getParentLoop())
      TripCount *= SE.getSmallConstantTripCount(L);
    IsKnown &= TripCount != 0;
    Sum += Change * TripCount;
  }
  return Helps && (!Harms || (IsKnown && Sum <= 0));
}

//===----------------------------------------------------------------------===//
// Transposition
//===----------------------------------------------------------------------===//

void MemorySpace::transpose() {
  const auto Strides = Shape->getStrides(Order);
  const DataLayout &Layout = F.getParent()->getDataLayout();
  SCEVExpander Expander(SE, Layout, "transposed");
  for (const auto &Access : enumerate(Accesses)) {
    Instruction &I = *Access.value();
    SmallVector<const SCEV *, 4> Parts;
    for (const auto &Index : enumerate(Shape->getIndexes(Access.index())))
      Parts.push_back(SE.getMulExpr(
          Index.value(), SE.getConstant(Index.value()->getType(),
                                        Strides[Index.index()] / ElementSize)));
    Value *Index = Expander.expandCodeFor(SE.getAddExpr(Parts), nullptr, &I);
    IRBuilder<> B(&I);
    Type *Element = getLoadStoreType(&I);
    Value *Address = B.CreateInBoundsGEP(
        Element,
        B.CreateBitCast(&Base, Element->getPointerTo(LOCAL_ADDR_SPACE)), Index);
    // The element may have had a higher alignment before.
    const Align Alignment = Layout.getABITypeAlign(Element);
    if (auto *Load = dyn_cast<LoadInst>(&I)) {
      Load->setOperand(LoadInst::getPointerOperandIndex(), Address);
      Load->setAlignment(Alignment);
    } else {
      I.setOperand(StoreInst::getPointerOperandIndex(), Address);
      cast<StoreInst>(I).setAlignment(Alignment);
    }
  }
}

bool MemorySpace::transform() {
  const Type *Element = Base.getValueType();
  while (Element->isArrayTy())
    Element = Element->getArrayElementType();
  const unsigned Bits = Element->getPrimitiveSizeInBits();
  if (Element == Base.getValueType() || Element->isVectorTy() ||
      (Bits != 8 && Bits != 16 && Bits != 32) ||
      !isa<UndefValue>(Base.getInitializer()))
    return false;
  ElementSize = Bits / 8;
  if (!collect(Base) || Accesses.empty() || !findDimensions())
    return false;
  findGroups();
  if (!selectOrder() || !isProfitable())
    return false;
  transpose();
  return true;
}

bool MemoryAccessTranspose::runOnFunction(Function &F) {
  Module &M = *F.getParent();
  // One transaction can handle all lanes of smaller work-groups.
  constexpr unsigned MinItems = 16;
  if (!getTargetFeatureFlag(KF_ENABLE_MEMORY_TRANSPOSE) ||
      !ProgramKind(M).isCompute() ||
      getRequiredGroupSize(F).getValueOr(MinItems) < MinItems)
    return false;
  bool Changed = false;
  for (GlobalVariable &G : M.globals())
    if (G.getAddressSpace() == LOCAL_ADDR_SPACE && G.hasInitializer())
      Changed |=
          MemorySpace(G, F, getAnalysis<ScalarEvolutionWrapperPass>().getSE(),
                      getAnalysis<LoopInfoWrapperPass>().getLoopInfo())
              .transform();
  return Changed;
}
