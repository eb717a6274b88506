//===- ChannelSelections.cpp - Fold one-hot products to extractelement ----===//
//
// Some shaders select a component by multiplying each one with an element of a
// constant vector, and adding the products:
//
//   x * (1, 0, 0, 0)[k] + y * (0, 1, 0, 0)[k] + ...  ->  (x, y, ...)[k]
//
// This pass folds such sums to an extractelement if the vectors have at least
// four elements, and more than half of the components have a product.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {

class ChannelSelections : public FunctionPass {
public:
  static char ID;
  ChannelSelections() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};

/// A product of the pattern, and the value that it is added to.
struct Summand {
  /// Matches \p V, and returns whether it is a product of the pattern.
  bool parse(Value *V);

  Value *Channel, *Index, *Rest;
  unsigned Component, NumComponents;
};

} // namespace

char ChannelSelections::ID;
INITIALIZE_PASS(ChannelSelections, "channel-selections",
                "Fold one-hot products to extractelement", false, false)

FunctionPass *llvm::createChannelSelectionsPass() {
  return new ChannelSelections;
}

/// The index of the only element of \p V that is 1, if all others are 0.
static Optional<unsigned> getHotElement(const ConstantDataVector &V) {
  Optional<unsigned> HotElement;
  for (unsigned N = 0; N != V.getNumElements(); ++N) {
    if (match(V.getElementAsConstant(N), m_AnyZeroFP()))
      continue;
    if (HotElement || !match(V.getElementAsConstant(N), m_FPOne()))
      return None;
    HotElement = N;
  }
  return HotElement;
}

bool Summand::parse(Value *V) {
  Value *Factor;
  Rest = nullptr;
  auto *Call = dyn_cast<CallInst>(V);
  if (Call && KGPU::getIntrinsicID(*Call) == Intrinsic::kgpu_mad) {
    Channel = Call->getArgOperand(0);
    Factor = Call->getArgOperand(1);
    Rest = Call->getArgOperand(2);
  } else if (!match(V, m_FMul(m_Value(Channel), m_Value(Factor))) &&
             !match(V, m_FAdd(m_Value(Rest),
                              m_FMul(m_Value(Channel), m_Value(Factor))))) {
    return false;
  }
  // The product is commutative.
  for (unsigned Try : {0, 1}) {
    auto *Element = dyn_cast<ExtractElementInst>(Factor);
    auto *Table =
        Element ? dyn_cast<ConstantDataVector>(Element->getVectorOperand())
                : nullptr;
    const Optional<unsigned> HotElement = Table ? getHotElement(*Table) : None;
    if (HotElement) {
      Index = Element->getIndexOperand();
      Component = *HotElement;
      NumComponents = Table->getNumElements();
      return true;
    }
    if (!Try)
      std::swap(Channel, Factor);
  }
  return false;
}

/// Returns the extractelement that can replace \p Root, or null.
static Value *createExtract(Instruction &Root) {
  Summand First;
  if (!First.parse(&Root) || First.NumComponents <= 3)
    return nullptr;
  SmallVector<Value *, 32> Channels(First.NumComponents);
  unsigned NumProducts = 0;
  for (Value *Sum = &Root; Sum; ++NumProducts) {
    Summand Next;
    if (!Next.parse(Sum) || Next.Index != First.Index ||
        Next.NumComponents != First.NumComponents || Channels[Next.Component])
      return nullptr;
    Channels[Next.Component] = Next.Channel;
    Sum = Next.Rest;
  }
  if (NumProducts <= First.NumComponents / 2)
    return nullptr;
  IRBuilder<> B(&Root);
  Value *Vector = UndefValue::get(
      FixedVectorType::get(Root.getType(), First.NumComponents));
  for (const auto &Channel : enumerate(Channels))
    Vector = B.CreateInsertElement(
        Vector,
        Channel.value() ? Channel.value()
                        : ConstantFP::getNullValue(Root.getType()),
        Channel.index());
  return B.CreateExtractElement(Vector, First.Index);
}

bool ChannelSelections::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  // Visits the last add of a sum first, which replaces the entire sum.
  SmallVector<WeakTrackingVH, 32> Candidates;
  for (Instruction &I : instructions(F))
    if (I.getType()->isFloatTy())
      Candidates.push_back(&I);
  for (const WeakTrackingVH &Sum : reverse(Candidates)) {
    auto *Root = cast_or_null<Instruction>(Sum);
    Value *Extract = Root ? createExtract(*Root) : nullptr;
    if (!Extract)
      continue;
    Root->replaceAllUsesWith(Extract);
    RecursivelyDeleteTriviallyDeadInstructions(Root);
    Changed = true;
  }
  return Changed;
}
