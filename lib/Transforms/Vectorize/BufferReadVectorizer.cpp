//===- BufferReadVectorizer.cpp - One sample for neighbouring elements ----===//
//
// Shaders read some buffers through the texture unit, which returns up to four
// elements at once, from the one that the coordinate names. All reads of a
// function that lie as close together become one, where the first of them was.
//
// A program that chooses one component by a number reads too much, too: the
// number belongs into the address.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IndexSigns.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Vectorize/Vectorizers.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::KGPU;
using namespace llvm::PatternMatch;

namespace {

/// One sample returns up to these.
constexpr int MaxElements = 4;

/// A sample of a buffer.
struct Read {
  static Optional<Read> get(Instruction &I);

  /// Whether both sample one buffer in one way: their elements are as far apart
  /// as their places.
  bool hasSameBuffer(const Read &Other) const;
  Value *getPlace() const { return findCoordinate(Component); }
  FixedVectorType *getType() const {
    return cast<FixedVectorType>(Call->getType());
  }
  /// Which elements the program uses, a bit each.
  unsigned getUsedElements() const;
  /// The same sample, but of \p Count elements from \p Place.
  CallInst *createAt(IRBuilder<> &B, Value *Place, unsigned Count) const;

  Value *getCoordinates() const {
    return Call->getArgOperand(isample::Coordinates);
  }
  /// Null for one that nobody knows.
  Value *findCoordinate(unsigned N) const;

  CallInst *Call;
  /// Which coordinate counts elements: in structures, the one behind the number
  /// of the structure.
  unsigned Component;
};

/// Reads that one sample can do.
class ReadGroup {
public:
  explicit ReadGroup(const Read &First) { add(First, 0); }
  /// Takes \p R in if it is close enough to the others.
  bool accept(const Read &R, ScalarEvolution &SE, const DominatorTree &DT);
  bool hasSeveral() const { return Members.size() > 1; }
  void join() const;

private:
  const Read &first() const { return Members[0].first; }
  void add(const Read &R, int Distance);
  /// Whether none of the places lies in front of the buffer: a sample from
  /// there returns nothing, whatever follows.
  bool beginsInside(const DominatorTree &DT) const;

  /// With the distance from the first.
  SmallVector<std::pair<Read, int>, MaxElements> Members;
  /// The elements in use, counted from the place of the first read.
  int Begin = MaxElements, End = 0;
};

class BufferReadVectorizer : public FunctionPass {
public:
  static char ID;
  BufferReadVectorizer() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.setPreservesCFG();
  }
};

} // namespace

//===----------------------------------------------------------------------===//
// One read
//===----------------------------------------------------------------------===//

Optional<Read> Read::get(Instruction &I) {
  if (getIntrinsicID(I) != Intrinsic::kgpu_isample)
    return None;
  auto &Call = cast<CallInst>(I);
  const auto *Word =
      dyn_cast<ConstantInt>(Call.getArgOperand(isample::Attributes));
  const auto *Mode = dyn_cast<ConstantInt>(Call.getArgOperand(isample::Mode));
  if (!Word || !Mode || !Mode->equalsInt(PlainFetch) ||
      Call.getType()->getScalarSizeInBits() != 32)
    return None;
  const uint64_t Attributes = Word->getZExtValue();
  // One answer for several elements is none.
  if (TextureAttributes::ChecksResidency.get(Attributes) ||
      TextureAttributes::LowLevelFeedback.get(Attributes))
    return None;
  const unsigned Kind = TextureAttributes::Buffer.get(Attributes);
  if (Kind != RawBuffer && Kind != StructuredBuffer)
    return None;
  const Read Result{&Call, Kind == StructuredBuffer};
  return Result.getPlace() ? Optional<Read>(Result) : None;
}

Value *Read::findCoordinate(unsigned N) const {
  Value *All = getCoordinates();
  const auto *Type = dyn_cast<FixedVectorType>(All->getType());
  if (!Type)
    return N ? nullptr : All;
  return N < Type->getNumElements() ? findScalarElement(All, N) : nullptr;
}

bool Read::hasSameBuffer(const Read &Other) const {
  for (unsigned N = 0; N != Call->arg_size(); ++N)
    if (N != isample::Coordinates &&
        Call->getArgOperand(N) != Other.Call->getArgOperand(N))
      return false;
  return getType()->getElementType() == Other.getType()->getElementType() &&
         getCoordinates()->getType() == Other.getCoordinates()->getType() &&
         (!Component ||
          (findCoordinate(0) && findCoordinate(0) == Other.findCoordinate(0)));
}

unsigned Read::getUsedElements() const {
  const unsigned Count = getType()->getNumElements(), All = (1u << Count) - 1;
  unsigned Used = 0;
  for (const User *U : Call->users()) {
    ConstantInt *Index;
    if (match(U, m_ExtractElt(m_Value(), m_ConstantInt(Index))) &&
        Index->getValue().ult(Count)) {
      Used |= 1u << Index->getZExtValue();
    } else if (const auto *Shuffle = dyn_cast<ShuffleVectorInst>(U)) {
      for (const int Lane : Shuffle->getShuffleMask())
        if (Lane >= 0 && Shuffle->getOperand(Lane / Count) == Call)
          Used |= 1u << Lane % Count;
    } else {
      return All;
    }
  }
  return Used;
}

CallInst *Read::createAt(IRBuilder<> &B, Value *Place, unsigned Count) const {
  SmallVector<Value *, 8> Arguments(Call->args());
  Value *&At = Arguments[isample::Coordinates];
  At = At->getType()->isVectorTy() ? B.CreateInsertElement(At, Place, Component)
                                   : Place;
  Type *Result = FixedVectorType::get(getType()->getElementType(), Count);
  CallInst *New =
      B.CreateCall(KGPU::getDeclaration(
                       Call->getModule(), Intrinsic::kgpu_isample,
                       {Result, Arguments[isample::IDs]->getType(),
                        At->getType(), Arguments[isample::Operand]->getType()}),
                   Arguments);
  New->copyMetadata(*Call);
  return New;
}

/// How many elements \p To lies behind \p From, if that is known.
static Optional<int64_t> getDistance(const Read &From, const Read &To,
                                     ScalarEvolution &SE) {
  const auto *Distance = dyn_cast<SCEVConstant>(
      SE.getMinusSCEV(SE.getSCEV(To.getPlace()), SE.getSCEV(From.getPlace())));
  if (!Distance || Distance->getAPInt().getMinSignedBits() > 32)
    return None;
  return Distance->getAPInt().getSExtValue();
}

//===----------------------------------------------------------------------===//
// Components that a number chooses
//===----------------------------------------------------------------------===//

/// An element of what a read returns.
struct Element {
  /// Element \p N of \p Vector, if nothing else needs the vectors that it came
  /// through.
  static Optional<Element> find(Instruction &Vector, unsigned N);
  Value *createPlace(IRBuilder<> &B) const {
    Value *First = From.getPlace();
    return B.CreateAdd(First, ConstantInt::get(First->getType(), Number));
  }

  Read From;
  unsigned Number;
};

Optional<Element> Element::find(Instruction &Vector, unsigned N) {
  const BasicBlock *Block = Vector.getParent();
  for (auto *I = &Vector; I && I->hasOneUse() && I->getParent() == Block;) {
    if (const Optional<Read> R = Read::get(*I))
      return Element{*R, N};
    Value *Next = nullptr;
    ConstantInt *Index;
    if (const auto *Shuffle = dyn_cast<ShuffleVectorInst>(I)) {
      const int Lane = Shuffle->getMaskValue(N);
      if (Lane < 0)
        return None;
      const unsigned Width =
          cast<FixedVectorType>(Shuffle->getOperand(0)->getType())
              ->getNumElements();
      Next = Shuffle->getOperand(Lane / Width);
      N = Lane % Width;
    } else if (match(I,
                     m_InsertElt(m_Value(), m_Value(), m_ConstantInt(Index)))) {
      Next = I->getOperand(Index->equalsInt(N));
    } else if (match(I, m_ExtractElt(m_Value(Next), m_ConstantInt(Index)))) {
      N = Index->getZExtValue();
    }
    I = dyn_cast_or_null<Instruction>(Next);
  }
  return None;
}

/// Finds the elements of one buffer that fill \p Vector.
static bool findElements(Instruction &Vector, SmallVectorImpl<Element> &All) {
  const auto *Type = cast<FixedVectorType>(Vector.getType());
  for (unsigned N = 0; N != Type->getNumElements(); ++N) {
    const Optional<Element> E = Element::find(Vector, N);
    if (!E || (N && !E->From.hasSameBuffer(All[0].From)))
      return false;
    All.push_back(*E);
  }
  return true;
}

/// The place that \p Index chooses from those of \p All.
static Value *choosePlace(IRBuilder<> &B, ArrayRef<Element> All, Value *Index,
                          ScalarEvolution &SE) {
  const auto isNeighbour = [&](const auto &E) {
    const Optional<int64_t> Distance =
        getDistance(All[0].From, E.value().From, SE);
    return Distance &&
           *Distance + E.value().Number == int64_t(All[0].Number + E.index());
  };
  Value *First = All[0].createPlace(B);
  if (all_of(enumerate(All), isNeighbour))
    return B.CreateAdd(First, B.CreateZExtOrTrunc(Index, First->getType()));
  Value *Places =
      UndefValue::get(FixedVectorType::get(First->getType(), All.size()));
  for (const auto &E : enumerate(All))
    Places = B.CreateInsertElement(Places, E.value().createPlace(B), E.index());
  return B.CreateExtractElement(Places, Index);
}

/// Reads nothing but the element that \p Pick takes.
static bool readPicked(ExtractElementInst &Pick, ScalarEvolution &SE) {
  Value *Index = Pick.getIndexOperand();
  auto *Vector = dyn_cast<Instruction>(Pick.getVectorOperand());
  if (isa<Constant>(Index) || !Vector ||
      Vector->getParent() != Pick.getParent())
    return false;
  SmallVector<Element, MaxElements> All;
  if (!findElements(*Vector, All))
    return false;
  IRBuilder<> B(&Pick);
  Value *Place = choosePlace(B, All, Index, SE);
  Pick.replaceAllUsesWith(B.CreateExtractElement(
      All[0].From.createAt(B, Place, /*Count=*/1), uint64_t(0)));
  RecursivelyDeleteTriviallyDeadInstructions(&Pick);
  return true;
}

//===----------------------------------------------------------------------===//
// Neighbours
//===----------------------------------------------------------------------===//

bool ReadGroup::accept(const Read &R, ScalarEvolution &SE,
                       const DominatorTree &DT) {
  if (!first().hasSameBuffer(R) || !DT.dominates(first().Call, R.Call))
    return false;
  const Optional<int64_t> Distance = getDistance(first(), R, SE);
  if (!Distance || std::abs(*Distance) >= MaxElements)
    return false;
  const ReadGroup Before = *this;
  add(R, *Distance);
  if (End - Begin <= MaxElements && beginsInside(DT))
    return true;
  *this = Before;
  return false;
}

void ReadGroup::add(const Read &R, int Distance) {
  const unsigned Used = R.getUsedElements();
  Begin = std::min<int>(Begin, Distance + countTrailingZeros(Used));
  End = std::max<int>(End, Distance + Log2_32(Used) + 1);
  Members.emplace_back(R, Distance);
}

bool ReadGroup::beginsInside(const DominatorTree &DT) const {
  const BasicBlock &Block = *first().Call->getParent();
  int Lowest = 0;
  for (const auto &Member : Members)
    Lowest = std::min(Lowest, Member.second);
  return any_of(Members, [&](const auto &Member) {
    const auto &[R, Distance] = Member;
    return isIndexAtLeast(*R.getPlace(), Distance - Lowest,
                          Block.getModule()->getDataLayout(), Block, DT);
  });
}

void ReadGroup::join() const {
  IRBuilder<> B(first().Call);
  Value *Place = first().getPlace();
  if (Begin)
    Place = B.CreateAdd(Place, ConstantInt::getSigned(Place->getType(), Begin));
  Value *Whole = first().createAt(B, Place, End - Begin);
  for (const auto &[R, Distance] : Members) {
    B.SetInsertPoint(R.Call);
    Value *Part = UndefValue::get(R.getType());
    const unsigned Used = R.getUsedElements();
    for (unsigned N = 0; Used >> N; ++N)
      if (Used >> N & 1)
        Part = B.CreateInsertElement(
            Part, B.CreateExtractElement(Whole, Distance + N - Begin), N);
    R.Call->replaceAllUsesWith(Part);
    R.Call->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

char BufferReadVectorizer::ID;
INITIALIZE_PASS(BufferReadVectorizer, "buffer-read-vectorizer",
                "One sample for neighbouring elements of a buffer", false,
                false)

FunctionPass *llvm::createBufferReadVectorizerPass() {
  return new BufferReadVectorizer;
}

static bool readPickedElements(Function &F, ScalarEvolution &SE) {
  SmallVector<WeakTrackingVH, 8> Picks;
  for (Instruction &I : instructions(F))
    if (isa<ExtractElementInst>(I))
      Picks.push_back(&I);
  bool Changed = false;
  for (const WeakTrackingVH &Pick : Picks)
    if (auto *I = dyn_cast_or_null<ExtractElementInst>(Pick))
      Changed |= readPicked(*I, SE);
  return Changed;
}

static bool joinNeighbours(Function &F, ScalarEvolution &SE,
                           const DominatorTree &DT) {
  std::vector<ReadGroup> Groups;
  // What dominates others comes first.
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : *Block) {
      const Optional<Read> R = Read::get(I);
      if (!R || !R->getUsedElements() || any_of(Groups, [&](ReadGroup &Group) {
            return Group.accept(*R, SE, DT);
          }))
        continue;
      Groups.emplace_back(*R);
    }
  bool Changed = false;
  for (const ReadGroup &Group : Groups)
    if (Group.hasSeveral()) {
      Group.join();
      Changed = true;
    }
  return Changed;
}

bool BufferReadVectorizer::runOnFunction(Function &F) {
  if (none_of(instructions(F), [](const Instruction &I) {
        return getIntrinsicID(I) == Intrinsic::kgpu_isample;
      }))
    return false;
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  const bool HasPicked = readPickedElements(F, SE);
  return joinNeighbours(F, SE, DT) || HasPicked;
}
