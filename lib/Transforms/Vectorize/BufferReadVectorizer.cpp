//===- BufferReadVectorizer.cpp - Merge reads of adjacent buffer elements -===//
//
// Shaders read some buffers through the texture unit, and so do kernels with
// promoted pointers (PromotedPointers.cpp). A read returns up to four
// consecutive elements. This pass merges reads that are as close together, also
// in different blocks, at the first of them:
//
//   isample(i).x, isample(i + 1).x  ->  isample(i).xy
//
// The first read has to dominate the others, and the lowest index has to be
// known not to be negative.
//
// If a program only uses one element of the result, at a computed index, that
// becomes part of the coordinate, and only this element is read.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IndexSigns.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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

/// The maximum for a sample.
constexpr int MaxElements = 4;

/// A sample of a buffer.
struct Read {
  static Optional<Read> get(Instruction &I);

  /// Whether both samples differ only in the index of the element.
  bool hasSameBuffer(const Read &Other) const;
  Value *getElementIndex() const { return findCoordinate(Component); }
  FixedVectorType *getType() const {
    return cast<FixedVectorType>(Call->getType());
  }
  /// The elements that the program uses, as a bit mask.
  unsigned getUsedElements() const;
  /// Creates the same sample for \p Count elements from \p ElementIndex on.
  CallInst *createAt(IRBuilder<> &B, Value *ElementIndex, unsigned Count) const;

  Value *getCoordinates() const {
    return Call->getArgOperand(isample::Coordinates);
  }
  /// Returns coordinate \p N, or null if it is unknown.
  Value *findCoordinate(unsigned N) const;

  CallInst *Call;
  /// The coordinate with the element's index: 1 in structured buffers, after
  /// the index of the structure, and 0 in others.
  unsigned Component;
};

/// Reads that can be merged.
class ReadGroup {
public:
  explicit ReadGroup(const Read &First) { add(First, 0); }
  /// Adds \p R if it can be merged with the others, and returns whether it can.
  bool addIfMergeable(const Read &R, ScalarEvolution &SE,
                      const DominatorTree &DT);
  bool hasSeveral() const { return Members.size() > 1; }
  void merge() const;

private:
  const Read &first() const { return Members[0].first; }
  void add(const Read &R, int Offset);
  /// Whether the lowest index is known not to be negative. A sample that starts
  /// before the buffer returns nothing, not even for the elements inside.
  bool startsInBounds(const DominatorTree &DT) const;

  /// Each with its offset from the first one.
  SmallVector<std::pair<Read, int>, MaxElements> Members;
  /// The range of used elements, relative to the index of the first read.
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
    KGPU::setPreservesCFG(AU);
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
  // The residency of each element would be lost.
  if (TextureAttributes::ChecksResidency.get(Attributes) ||
      TextureAttributes::LowLevelFeedback.get(Attributes))
    return None;
  const unsigned Kind = TextureAttributes::Buffer.get(Attributes);
  if (Kind != RawBuffer && Kind != StructuredBuffer)
    return None;
  const Read Result{&Call, Kind == StructuredBuffer};
  return Result.getElementIndex() ? Optional<Read>(Result) : None;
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
      for (const int MaskValue : Shuffle->getShuffleMask())
        if (MaskValue >= 0 && Shuffle->getOperand(MaskValue / Count) == Call)
          Used |= 1u << MaskValue % Count;
    } else {
      return All;
    }
  }
  return Used;
}

CallInst *Read::createAt(IRBuilder<> &B, Value *ElementIndex,
                         unsigned Count) const {
  SmallVector<Value *, 8> Arguments(Call->args());
  Value *&At = Arguments[isample::Coordinates];
  At = At->getType()->isVectorTy()
           ? B.CreateInsertElement(At, ElementIndex, Component)
           : ElementIndex;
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

/// The number of elements from \p From to \p To, if it is constant.
static Optional<int64_t> getOffset(const Read &From, const Read &To,
                                   ScalarEvolution &SE) {
  const auto *Offset = dyn_cast<SCEVConstant>(SE.getMinusSCEV(
      SE.getSCEV(To.getElementIndex()), SE.getSCEV(From.getElementIndex())));
  if (!Offset || Offset->getAPInt().getMinSignedBits() > 32)
    return None;
  return Offset->getAPInt().getSExtValue();
}

//===----------------------------------------------------------------------===//
// Elements at computed indexes
//===----------------------------------------------------------------------===//

/// An element of a read's result.
struct Element {
  /// Finds the read that defines element \p N of \p Vector. Returns none if a
  /// vector in between has other uses.
  static Optional<Element> find(Instruction &Vector, unsigned N);
  Value *createElementIndex(IRBuilder<> &B) const {
    Value *First = From.getElementIndex();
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
      const int MaskValue = Shuffle->getMaskValue(N);
      if (MaskValue < 0)
        return None;
      const unsigned Width =
          cast<FixedVectorType>(Shuffle->getOperand(0)->getType())
              ->getNumElements();
      Next = Shuffle->getOperand(MaskValue / Width);
      N = MaskValue % Width;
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

/// Finds the reads that define the elements of \p Vector. Returns false unless
/// all are known and read the same buffer.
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

/// The index in the buffer of element \p Index of \p All.
static Value *selectElementIndex(IRBuilder<> &B, ArrayRef<Element> All,
                                 Value *Index, ScalarEvolution &SE) {
  const auto IsAdjacent = [&](const auto &E) {
    const Optional<int64_t> Offset = getOffset(All[0].From, E.value().From, SE);
    return Offset &&
           *Offset + E.value().Number == int64_t(All[0].Number + E.index());
  };
  Value *First = All[0].createElementIndex(B);
  if (all_of(enumerate(All), IsAdjacent))
    return B.CreateAdd(First, B.CreateZExtOrTrunc(Index, First->getType()));
  Value *ElementIndexes =
      UndefValue::get(FixedVectorType::get(First->getType(), All.size()));
  for (const auto &E : enumerate(All))
    ElementIndexes = B.CreateInsertElement(
        ElementIndexes, E.value().createElementIndex(B), E.index());
  return B.CreateExtractElement(ElementIndexes, Index);
}

/// Replaces \p Extract, which has a computed index, with a read of that element
/// only.
static bool readExtracted(ExtractElementInst &Extract, ScalarEvolution &SE) {
  Value *Index = Extract.getIndexOperand();
  auto *Vector = dyn_cast<Instruction>(Extract.getVectorOperand());
  if (isa<Constant>(Index) || !Vector ||
      Vector->getParent() != Extract.getParent())
    return false;
  SmallVector<Element, MaxElements> All;
  if (!findElements(*Vector, All))
    return false;
  IRBuilder<> B(&Extract);
  Value *ElementIndex = selectElementIndex(B, All, Index, SE);
  Extract.replaceAllUsesWith(B.CreateExtractElement(
      All[0].From.createAt(B, ElementIndex, /*Count=*/1), uint64_t(0)));
  RecursivelyDeleteTriviallyDeadInstructions(&Extract);
  return true;
}

//===----------------------------------------------------------------------===//
// Adjacent elements
//===----------------------------------------------------------------------===//

bool ReadGroup::addIfMergeable(const Read &R, ScalarEvolution &SE,
                               const DominatorTree &DT) {
  if (!first().hasSameBuffer(R) || !DT.dominates(first().Call, R.Call))
    return false;
  const Optional<int64_t> Offset = getOffset(first(), R, SE);
  if (!Offset || std::abs(*Offset) >= MaxElements)
    return false;
  const ReadGroup Before = *this;
  add(R, *Offset);
  if (End - Begin <= MaxElements && startsInBounds(DT))
    return true;
  *this = Before;
  return false;
}

void ReadGroup::add(const Read &R, int Offset) {
  const unsigned Used = R.getUsedElements();
  Begin = std::min<int>(Begin, Offset + countTrailingZeros(Used));
  End = std::max<int>(End, Offset + Log2_32(Used) + 1);
  Members.emplace_back(R, Offset);
}

bool ReadGroup::startsInBounds(const DominatorTree &DT) const {
  const BasicBlock &Block = *first().Call->getParent();
  int Lowest = 0;
  for (const auto &Member : Members)
    Lowest = std::min(Lowest, Member.second);
  return any_of(Members, [&](const auto &Member) {
    const auto &[R, Offset] = Member;
    return isIndexAtLeast(*R.getElementIndex(), Offset - Lowest,
                          Block.getModule()->getDataLayout(), Block, DT);
  });
}

void ReadGroup::merge() const {
  IRBuilder<> B(first().Call);
  Value *ElementIndex = first().getElementIndex();
  if (Begin)
    ElementIndex = B.CreateAdd(
        ElementIndex, ConstantInt::getSigned(ElementIndex->getType(), Begin));
  Value *Merged = first().createAt(B, ElementIndex, End - Begin);
  for (const auto &[R, Offset] : Members) {
    B.SetInsertPoint(R.Call);
    Value *Part = UndefValue::get(R.getType());
    const unsigned Used = R.getUsedElements();
    for (unsigned N = 0; Used >> N; ++N)
      if (Used >> N & 1)
        Part = B.CreateInsertElement(
            Part, B.CreateExtractElement(Merged, Offset + N - Begin), N);
    R.Call->replaceAllUsesWith(Part);
    R.Call->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// Pass
//===----------------------------------------------------------------------===//

char BufferReadVectorizer::ID;
INITIALIZE_PASS(BufferReadVectorizer, "buffer-read-vectorizer",
                "Merge reads of adjacent buffer elements", false, false)

FunctionPass *llvm::createBufferReadVectorizerPass() {
  return new BufferReadVectorizer;
}

static bool readExtractedElements(Function &F, ScalarEvolution &SE) {
  SmallVector<WeakTrackingVH, 8> Extracts;
  for (Instruction &I : instructions(F))
    if (isa<ExtractElementInst>(I))
      Extracts.push_back(&I);
  bool Changed = false;
  for (const WeakTrackingVH &Extract : Extracts)
    if (auto *I = dyn_cast_or_null<ExtractElementInst>(Extract))
      Changed |= readExtracted(*I, SE);
  return Changed;
}

static bool mergeAdjacentReads(Function &F, ScalarEvolution &SE,
                               const DominatorTree &DT) {
  std::vector<ReadGroup> Groups;
  // Visits dominators first.
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : *Block) {
      const Optional<Read> R = Read::get(I);
      if (!R || !R->getUsedElements() || any_of(Groups, [&](ReadGroup &Group) {
            return Group.addIfMergeable(*R, SE, DT);
          }))
        continue;
      Groups.emplace_back(*R);
    }
  bool Changed = false;
  for (const ReadGroup &Group : Groups)
    if (Group.hasSeveral()) {
      Group.merge();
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
  const bool HasExtracted = readExtractedElements(F, SE);
  return mergeAdjacentReads(F, SE, DT) || HasExtracted;
}
