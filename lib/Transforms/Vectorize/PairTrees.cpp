//===- PairTrees.cpp - Select pairs to merge (SLP vectorisation) ----------===//

#include "Transforms/Vectorize/PairTrees.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> AcrossCalls(
    "bb36-vectorize-across-calls", cl::Hidden,
    cl::desc("Allow instructions to be vectorized even if they span across a "
             "call"));
static cl::opt<bool> LocalMemory(
    "bb36-vectorize-local-memory", cl::Hidden,
    cl::desc("Vectorize local memory accesses if they are very close together "
             "(default is disabled)"));
static cl::opt<bool>
    OnlyPowers("bb36-vectorize-pow2-len-only", cl::Hidden,
               cl::desc("Don't try to form non-2^n-length vectors"));
static cl::opt<unsigned> DistanceDivisor(
    "bb36-distance-penalty-div", cl::Hidden,
    cl::desc("The penalty for the distance an instruction will be moved is "
             "divided by this value. Set to 0 (default) to disable this "
             "penalty. This penalty is always applied to local and constant "
             "memory with divisor 1"));
static cl::opt<bool> NeedsDepth(
    "bb36-vectorize-use-chain-depth", cl::Hidden,
    cl::desc("Use the chain depth requirement with target information"));

// Instructions that are candidates.
static cl::opt<bool> NoInts("bb-vectorize-no-ints", cl::Hidden,
                            cl::desc("Don't try to vectorize integer values"));
static cl::opt<bool>
    NoFloats("bb-vectorize-no-floats", cl::Hidden,
             cl::desc("Don't try to vectorize floating-point values"));
static cl::opt<bool>
    NoCasts("bb-vectorize-no-casts", cl::Hidden,
            cl::desc("Don't try to vectorize casting (conversion) operations"));
static cl::opt<bool>
    NoMath("bb-vectorize-no-math", cl::Hidden,
           cl::desc("Don't try to vectorize floating-point math intrinsics"));
static cl::opt<bool>
    NoFMA("bb-vectorize-no-fma", cl::Hidden,
          cl::desc("Don't try to vectorize the fused-multiply-add intrinsic"));
static cl::opt<bool>
    NoAccesses("bb-vectorize-no-mem-ops", cl::Hidden,
               cl::desc("Don't try to vectorize loads and stores"));
static cl::opt<bool>
    AlignedOnly("bb-vectorize-aligned-only", cl::Hidden,
                cl::desc("Only generate aligned loads and stores"));
static cl::opt<unsigned>
    VectorBits("bb-vectorize-vector-bits", cl::Hidden, cl::init(128),
               cl::desc("The size of the native vector registers"));

// Limits of the search, and the required depth.
static cl::opt<unsigned>
    SearchLimit("bb-vectorize-search-limit", cl::Hidden, cl::init(100),
                cl::desc("The maximum search distance for instruction pairs"));
static cl::opt<bool>
    FastDependences("bb-vectorize-fast-dep", cl::Hidden,
                    cl::desc("Use a fast instruction dependency analysis"));
static cl::opt<bool>
    NoAccessBoost("bb-vectorize-no-mem-op-boost", cl::Hidden,
                  cl::desc("Don't boost the chain-depth contribution of loads "
                           "and stores"));

/// In the widest access.
static constexpr unsigned MaxElements = 4;

//===----------------------------------------------------------------------===//
// Pairs
//===----------------------------------------------------------------------===//

static unsigned getNumElements(const Type *T) {
  const auto *Vector = dyn_cast<FixedVectorType>(T);
  return Vector ? Vector->getNumElements() : 1;
}

FixedVectorType *KGPU::getPairType(Type *Low, Type *High) {
  const unsigned Count = getNumElements(Low) + getNumElements(High);
  Type *Element = Low->getScalarType();
  return Element == High->getScalarType() && Count <= MaxElements &&
                 (Count != 3 || !OnlyPowers) &&
                 (Element->isFloatingPointTy()
                      ? !NoFloats
                      : Element->isIntegerTy() && !Element->isIntegerTy(1) &&
                            !NoInts)
             ? FixedVectorType::get(Element, Count)
             : nullptr;
}

Type *KGPU::getPairedType(const Instruction &I) {
  const auto *Store = dyn_cast<StoreInst>(&I);
  return Store ? Store->getValueOperand()->getType() : I.getType();
}

static bool isAccess(const Instruction &I) {
  return isa<LoadInst, StoreInst>(I);
}

/// Whether \p I works element by element, so that it can be vectorised.
static bool isArithmetic(const Instruction &I) {
  if (isa<BinaryOperator>(I))
    return true;
  if (isa<CastInst>(I))
    return !NoCasts && !I.getType()->isPtrOrPtrVectorTy() &&
           !I.getOperand(0)->getType()->isPtrOrPtrVectorTy() &&
           !isa<BitCastInst>(I);
  switch (getIntrinsicID(I)) {
  case Intrinsic::fma:
  case Intrinsic::fmuladd:
    return !NoFMA;
  case Intrinsic::cos:
  case Intrinsic::exp:
  case Intrinsic::exp2:
  case Intrinsic::fabs:
  case Intrinsic::kgpu_fceil:
  case Intrinsic::kgpu_floor:
  case Intrinsic::kgpu_imad:
  case Intrinsic::kgpu_imax:
  case Intrinsic::kgpu_imin:
  case Intrinsic::kgpu_mad:
  case Intrinsic::kgpu_roundaz:
  case Intrinsic::kgpu_roundne:
  case Intrinsic::kgpu_trunc:
  case Intrinsic::kgpu_umax:
  case Intrinsic::kgpu_umin:
  case Intrinsic::log:
  case Intrinsic::log10:
  case Intrinsic::log2:
  case Intrinsic::pow:
  case Intrinsic::sin:
  case Intrinsic::sqrt:
    return !NoMath;
  default:
    return false;
  }
}

/// Pairs two accesses, the lower address first. Returns none unless they are
/// adjacent and the merged access is legal.
Optional<InstructionPair> PairTrees::pairAccesses(Instruction &A,
                                                  Instruction &B) const {
  const Value *To = getLoadStorePointerOperand(&A),
              *From = getLoadStorePointerOperand(&B);
  const auto IsPlain = [](const Instruction &I) {
    return !I.isAtomic() && !I.isVolatile();
  };
  if (NoAccesses || !IsPlain(A) || !IsPlain(B) ||
      To->getType()->getPointerAddressSpace() !=
          From->getType()->getPointerAddressSpace())
    return None;
  if (To->getType()->getPointerAddressSpace() == LOCAL_ADDR_SPACE &&
      !LocalMemory)
    return None;
  const auto *Distance = dyn_cast<SCEVConstant>(
      SE.getMinusSCEV(SE.getSCEV(const_cast<Value *>(From)),
                      SE.getSCEV(const_cast<Value *>(To))));
  if (!Distance)
    return None;
  const DataLayout &Layout = A.getModule()->getDataLayout();
  const auto GetSize = [&](const Instruction &I) {
    return int64_t(Layout.getTypeStoreSize(getPairedType(I)));
  };
  const int64_t Bytes = Distance->getAPInt().getSExtValue();
  InstructionPair Pair;
  if (Bytes == GetSize(A))
    Pair = {&A, &B};
  else if (-Bytes == GetSize(B))
    Pair = {&B, &A};
  else
    return None;
  FixedVectorType *Both = getPairType(getPairedType(A), getPairedType(B));
  if ((AlignedOnly && Both &&
       getLoadStoreAlignment(Pair.Low) < Layout.getPrefTypeAlign(Both)) ||
      (!Costs && 8 * (GetSize(A) + GetSize(B)) > VectorBits))
    return None;
  const auto IsLegal = [&](const auto &Access) {
    return Costs->isLegalToVectorizeLoadChain(GetSize(A) + GetSize(B),
                                              Access.getAlign(),
                                              Access.getPointerAddressSpace());
  };
  if (Costs && !(isa<LoadInst>(A) ? IsLegal(cast<LoadInst>(*Pair.Low))
                                  : IsLegal(cast<StoreInst>(*Pair.Low))))
    return None;
  return Pair;
}

/// Whether both are the same operation, possibly on vectors of different
/// lengths.
bool PairTrees::canPair(Instruction &A, Instruction &B) const {
  if (&A == &B || !isUnpaired(A) || !isUnpaired(B) ||
      A.getOpcode() != B.getOpcode() ||
      !getPairType(getPairedType(A), getPairedType(B)) ||
      getIntrinsicID(A) != getIntrinsicID(B))
    return false;
  if (isAccess(A))
    return true;
  if (!isArithmetic(A))
    return false;
  const auto *Call = dyn_cast<CallBase>(&A);
  return all_of(seq(0u, Call ? Call->arg_size() : A.getNumOperands()),
                [&](unsigned N) {
                  return getPairType(A.getOperand(N)->getType(),
                                     B.getOperand(N)->getType());
                });
}

//===----------------------------------------------------------------------===//
// Trees
//===----------------------------------------------------------------------===//

bool PairTrees::add(Tree &T, InstructionPair Pair) {
  if (!canPair(*Pair.Low, *Pair.High))
    return false;
  if (isAccess(*Pair.Low)) {
    // The addresses determine the order, which the stored values have to match.
    const Optional<InstructionPair> Ordered =
        pairAccesses(*Pair.Low, *Pair.High);
    if (!Ordered || Ordered->Low != Pair.Low)
      return false;
  }
  if (!Order.pair(*Pair.Low, *Pair.High))
    return false;
  T.push_back(Pair);
  return true;
}

/// Adds pairs of users that have \p Pair as the same operand. Of the users of
/// arithmetic, only stores are added: trees begin and end with accesses.
void PairTrees::addUsers(Tree &T, InstructionPair Pair) {
  for (Use &Low : make_early_inc_range(Pair.Low->uses()))
    for (Use &High : Pair.High->uses()) {
      auto *A = cast<Instruction>(Low.getUser()),
           *B = cast<Instruction>(High.getUser());
      const bool IsValue =
          !isAccess(*A) || (isa<StoreInst>(A) && Low.getOperandNo() == 0);
      if (Low.getOperandNo() != High.getOperandNo() || !IsValue ||
          (!isa<LoadInst>(Pair.Low) && !isa<StoreInst>(A)))
        continue;
      if (add(T, {A, B})) {
        if (!isa<StoreInst>(A))
          addUsers(T, {A, B});
        break;
      }
    }
}

void PairTrees::addStoredValues(Tree &T, InstructionPair Stores) {
  auto *Low = dyn_cast<Instruction>(Stores.Low->getOperand(0)),
       *High = dyn_cast<Instruction>(Stores.High->getOperand(0));
  if (Low && High && isArithmetic(*Low))
    add(T, {Low, High});
}

/// Builds the tree that contains \p Root, and selects it if it is profitable.
void PairTrees::addIfProfitable(InstructionPair Root) {
  Tree T;
  if (!add(T, Root))
    return;
  if (isa<LoadInst>(Root.Low))
    addUsers(T, Root);
  else
    addStoredValues(T, Root);
  if (getGain(T) > 0)
    Selected.append(T);
  else
    for (const InstructionPair &Pair : T)
      Order.unpair(*Pair.Low, *Pair.High);
}

//===----------------------------------------------------------------------===//
// Cost
//===----------------------------------------------------------------------===//

static bool isIn(ArrayRef<InstructionPair> Pairs, const Value *Low,
                 const Value *High) {
  return any_of(Pairs, [=](const InstructionPair &Pair) {
    return Pair.Low == Low && Pair.High == High;
  });
}

static int getCostOrMax(InstructionCost Cost) {
  return Cost.isValid() ? int(*Cost.getValue()) : 1000;
}

/// The contribution of \p Pair to the depth of its tree. Accesses count three
/// times.
static unsigned getWeight(const InstructionPair &Pair) {
  return isAccess(*Pair.Low) && !NoAccessBoost ? 3 : 1;
}

int PairTrees::getSaving(const InstructionPair &Pair) const {
  const auto Kind = TargetTransformInfo::TCK_RecipThroughput;
  Type *Low = getPairedType(*Pair.Low), *High = getPairedType(*Pair.High),
       *Both = getPairType(Low, High);
  const unsigned Opcode = Pair.Low->getOpcode();
  const auto GetCost = [&](Type *T) {
    if (isAccess(*Pair.Low))
      return getCostOrMax(Costs->getMemoryOpCost(
          Opcode, T, getLoadStoreAlignment(Pair.Low),
          // Private memory costs as much as global memory.
          std::max<unsigned>(getLoadStoreAddressSpace(Pair.Low),
                             GLOBAL_ADDR_SPACE),
          Kind));
    return isa<BinaryOperator>(Pair.Low)
               ? getCostOrMax(Costs->getArithmeticInstrCost(Opcode, T, Kind))
               : int(getNumElements(T));
  };
  return GetCost(Low) + GetCost(High) - GetCost(Both);
}

int PairTrees::getInputCost(const Tree &T, const InstructionPair &Pair) const {
  if (isa<LoadInst>(Pair.Low))
    return 0;
  const auto *Call = dyn_cast<CallBase>(Pair.Low);
  const unsigned Count = isa<StoreInst>(Pair.Low) ? 1
                         : Call                   ? Call->arg_size()
                                                  : Pair.Low->getNumOperands();
  int Cost = 0;
  for (const unsigned N : seq(0u, Count)) {
    const Value *Low = Pair.Low->getOperand(N),
                *High = Pair.High->getOperand(N);
    if ((isa<Constant>(Low) && isa<Constant>(High)) || isIn(T, Low, High) ||
        isIn(Selected, Low, High))
      continue;
    FixedVectorType *Both = getPairType(Low->getType(), High->getType());
    for (const unsigned Element : seq(0u, Both->getNumElements()))
      Cost += getCostOrMax(
          Costs->getVectorInstrCost(Instruction::InsertElement, Both, Element));
  }
  return Cost;
}

int PairTrees::getOutputCost(const Tree &T, const InstructionPair &Pair) const {
  Type *Both = getPairType(getPairedType(*Pair.Low), getPairedType(*Pair.High));
  int Cost = 0;
  for (const Instruction *I : {Pair.Low, Pair.High})
    if (any_of(I->users(), [&](const User *U) {
          return none_of(T, [=](const InstructionPair &Other) {
            return Other.Low == U || Other.High == U;
          });
        }))
      Cost += getCostOrMax(
          Costs->getVectorInstrCost(Instruction::ExtractElement, Both, 0));
  return Cost;
}

int PairTrees::getGain(const Tree &T) const {
  unsigned Depth = 0;
  for (const InstructionPair &Pair : T)
    Depth += getWeight(Pair);
  constexpr unsigned MinDepth = 6;
  if (Depth < MinDepth && (!Costs || NeedsDepth))
    return 0;
  if (!Costs)
    return Depth;
  int Gain = 0;
  for (const InstructionPair &Pair : T) {
    Gain += getSaving(Pair) - getInputCost(T, Pair) - getOutputCost(T, Pair);
    const int Distance = Order.getDistance(*Pair.Low, *Pair.High);
    const bool IsNear = isAccess(*Pair.Low) &&
                        getLoadStoreAddressSpace(Pair.Low) != GLOBAL_ADDR_SPACE;
    if (IsNear)
      Gain -= Distance;
    else if (DistanceDivisor)
      Gain -= Distance / int(DistanceDivisor);
  }
  return Gain;
}

SmallVector<InstructionPair, 8> PairTrees::selectPairs() {
  // Trees from loads first: they may include the stores.
  for (const unsigned Opcode : {Instruction::Load, Instruction::Store})
    for (size_t N = 0; N != Range.size(); ++N) {
      Instruction &A = *Range[N];
      if (A.getOpcode() != Opcode)
        continue;
      for (Instruction *B : Range.drop_front(N + 1).take_front(SearchLimit)) {
        const auto *Call = dyn_cast<CallBase>(B);
        if (!isUnpaired(A) || (Call && !AcrossCalls && !getIntrinsicID(*B)) ||
            (FastDependences && Order.dependsOn(*B, A)))
          break;
        if (B->getOpcode() != Opcode || !canPair(A, *B))
          continue;
        if (const Optional<InstructionPair> Pair = pairAccesses(A, *B))
          addIfProfitable(*Pair);
      }
    }
  if (!Selected.empty())
    Order.reorder();
  return std::move(Selected);
}
