//===- MemoryAccessTranspose.cpp - Elements where they are read together --===//
//
// A work-item that reads a column of an array in local memory needs an access
// for each element. This pass turns arrays around for which the accesses of all
// lanes become cheaper in sum: the dimension that a work-item walks along comes
// first, and the one that neighbours differ in next. Those who join accesses do
// the rest.
//
// In no pipeline: `kclc-opt -run=mat` runs it.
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

/// An array in local memory whose accesses are all known.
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
  /// False if no other order is better.
  bool chooseOrder();
  Optional<unsigned> findWalkedDimension() const;
  Optional<unsigned> findLaneDimension() const;

  bool saves() const;
  unsigned getCost(ArrayRef<unsigned> Group, ArrayRef<uint64_t> Steps) const;
  Optional<int64_t> getDistance(unsigned To, unsigned From,
                                ArrayRef<uint64_t> Steps) const;
  void transpose();

  GlobalVariable &Base;
  Function &F;
  ScalarEvolution &SE;
  const LoopInfo &LI;
  uint64_t ElementSize = 0;
  SmallVector<Instruction *, 16> Accesses;
  /// Neighbouring loads, or stores, by their numbers.
  SmallVector<SmallVector<unsigned, 8>, 8> Groups;
  Optional<Dimensions> Shape;
  SmallVector<unsigned, 4> Order; ///< of dimensions, the innermost first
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

/// Whether everybody who knows \p Pointer is a plain access of one element.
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
    const Optional<Offset> Place = Offset::get(
        SE.removePointerBase(SE.getSCEV(getLoadStorePointerOperand(I))), SE);
    if (!Place)
      return false;
    Offsets.push_back(*Place);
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

/// The one that neighbouring lanes differ in.
Optional<unsigned> MemorySpace::findLaneDimension() const {
  for (const auto &Group : Groups)
    for (const auto &Digit : enumerate(Shape->getDigits(Group[0])))
      if (SCEVExprContains(Digit.value(), isLaneId))
        return Digit.index();
  return None;
}

/// The one that accesses of a work-item differ in that follow each other.
Optional<unsigned> MemorySpace::findWalkedDimension() const {
  for (const auto &Group : Groups) {
    if (Group.size() < 2)
      continue;
    const auto &First = Shape->getDigits(Group[0]),
               &Second = Shape->getDigits(Group[1]);
    for (const unsigned N : seq(0u, Shape->size())) {
      const SCEV *Step = SE.getMinusSCEV(Second[N], First[N]);
      if (isa<SCEVConstant>(Step) && !Step->isZero())
        return N;
    }
  }
  return None;
}

bool MemorySpace::chooseOrder() {
  const Optional<unsigned> Lane = findLaneDimension(),
                           Walked = findWalkedDimension();
  if (Lane == Walked)
    return false;
  const auto Put = [&](unsigned Dimension, unsigned Place) {
    std::swap(Order[Place], *find(Order, Dimension));
  };
  Order = to_vector<4>(seq(0u, Shape->size()));
  if (Walked && Lane)
    Put(*Lane, 1);
  Put(Walked ? *Walked : *Lane, 0);
  return !is_sorted(Order);
}

//===----------------------------------------------------------------------===//
// Cost
//===----------------------------------------------------------------------===//

/// Bytes from one access to another; none where nobody can tell.
Optional<int64_t> MemorySpace::getDistance(unsigned To, unsigned From,
                                           ArrayRef<uint64_t> Steps) const {
  int64_t Distance = 0;
  for (const unsigned N : seq(0u, Shape->size())) {
    const auto *Way = dyn_cast<SCEVConstant>(
        SE.getMinusSCEV(Shape->getDigits(To)[N], Shape->getDigits(From)[N]));
    if (!Way)
      return None;
    Distance += Way->getAPInt().getSExtValue() * int64_t(Steps[N]);
  }
  return Distance;
}

/// One transaction serves so many lanes as lie close enough together, and one
/// access a whole vector of neighbours.
unsigned MemorySpace::getCost(ArrayRef<unsigned> Group,
                              ArrayRef<uint64_t> Steps) const {
  unsigned Lanes = getTargetFeatureValue(KV_MEM_TRANSACTION_LANES);
  const unsigned Bytes = getTargetFeatureValue(KV_MEM_TRANSACTION_BYTES);
  for (const auto &Digit : enumerate(Shape->getDigits(Group[0])))
    if (SCEVExprContains(Digit.value(), isLaneId)) {
      Lanes = std::min<uint64_t>(
          Lanes, (Bytes - ElementSize) / Steps[Digit.index()] + 1);
      break;
    }
  const unsigned Transactions =
      (getTargetFeatureValue(KV_MEM_COST_LANES) - 1) / Lanes + 1;
  if (Group.size() == 1)
    return std::max(2u, Transactions);
  unsigned Cost = 0, Length = 1;
  const auto Finish = [&] { Cost += std::max(Length + 1, Transactions); };
  for (unsigned N = 1; N != Group.size(); ++N)
    if (getDistance(Group[N], Group[N - 1], Steps) == int64_t(ElementSize) &&
        Length < unsigned(getTargetFeatureValue(KV_MEM_VECTOR_WIDTH))) {
      ++Length;
    } else {
      Finish();
      Length = 1;
    }
  Finish();
  return Cost;
}

bool MemorySpace::saves() const {
  const auto Current = to_vector<4>(seq(0u, Shape->size()));
  const auto Before = Shape->getSteps(Current), After = Shape->getSteps(Order);
  bool Helps = false, Harms = false, IsKnown = true;
  int64_t Sum = 0;
  for (const auto &Group : Groups) {
    const int64_t Change =
        int64_t(getCost(Group, After)) - getCost(Group, Before);
    if (!Change)
      continue;
    (Change > 0 ? Harms : Helps) = true;
    int64_t Rounds = 1;
    for (const Loop *L = LI.getLoopFor(Accesses[Group[0]]->getParent()); L;
         L = L->getParentLoop())
      Rounds *= SE.getSmallConstantTripCount(L);
    IsKnown &= Rounds != 0;
    Sum += Change * Rounds;
  }
  return Helps && (!Harms || (IsKnown && Sum <= 0));
}

//===----------------------------------------------------------------------===//
// The new place of each element
//===----------------------------------------------------------------------===//

void MemorySpace::transpose() {
  const auto Steps = Shape->getSteps(Order);
  const DataLayout &Layout = F.getParent()->getDataLayout();
  SCEVExpander Expander(SE, Layout, "transposed");
  for (const auto &Access : enumerate(Accesses)) {
    Instruction &I = *Access.value();
    SmallVector<const SCEV *, 4> Parts;
    for (const auto &Digit : enumerate(Shape->getDigits(Access.index())))
      Parts.push_back(SE.getMulExpr(
          Digit.value(), SE.getConstant(Digit.value()->getType(),
                                        Steps[Digit.index()] / ElementSize)));
    Value *Index = Expander.expandCodeFor(SE.getAddExpr(Parts), nullptr, &I);
    IRBuilder<> B(&I);
    Type *Element = getLoadStoreType(&I);
    Value *Place = B.CreateInBoundsGEP(
        Element,
        B.CreateBitCast(&Base, Element->getPointerTo(LOCAL_ADDR_SPACE)), Index);
    // What stands there now may have been aligned further.
    const Align Alignment = Layout.getABITypeAlign(Element);
    if (auto *Load = dyn_cast<LoadInst>(&I)) {
      Load->setOperand(LoadInst::getPointerOperandIndex(), Place);
      Load->setAlignment(Alignment);
    } else {
      I.setOperand(StoreInst::getPointerOperandIndex(), Place);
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
  if (!chooseOrder() || !saves())
    return false;
  transpose();
  return true;
}

bool MemoryAccessTranspose::runOnFunction(Function &F) {
  Module &M = *F.getParent();
  // Smaller groups are served at once anyway.
  constexpr unsigned LeastItems = 16;
  if (!getTargetFeatureFlag(KF_ENABLE_MEMORY_TRANSPOSE) ||
      !ProgramKind(M).isCompute() ||
      getRequiredGroupSize(F).getValueOr(LeastItems) < LeastItems)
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
