//===- ChannelSelections.cpp - Components chosen by a number --------------===//
//
// Shaders choose a component by sums of products:
//
//   x * (1, 0, 0, 0)[k] + y * (0, 1, 0, 0)[k] + ...  ->  (x, y, ...)[k]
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

/// One summand, and what it is added to.
struct Link {
  /// False where \p V is none.
  bool read(Value *V);

  Value *Channel, *Index, *Rest;
  unsigned Place, Length;
};

} // namespace

char ChannelSelections::ID;
INITIALIZE_PASS(ChannelSelections, "channel-selections",
                "Components chosen by a number", false, false)

FunctionPass *llvm::createChannelSelectionsPass() {
  return new ChannelSelections;
}

/// The only element of \p V that is 1 where all others are 0.
static Optional<unsigned> getHotElement(const ConstantDataVector &V) {
  Optional<unsigned> Hot;
  for (unsigned N = 0; N != V.getNumElements(); ++N) {
    if (match(V.getElementAsConstant(N), m_AnyZeroFP()))
      continue;
    if (Hot || !match(V.getElementAsConstant(N), m_FPOne()))
      return None;
    Hot = N;
  }
  return Hot;
}

bool Link::read(Value *V) {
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
  // Either factor may come first.
  for (unsigned Try : {0, 1}) {
    auto *Element = dyn_cast<ExtractElementInst>(Factor);
    auto *Table =
        Element ? dyn_cast<ConstantDataVector>(Element->getVectorOperand())
                : nullptr;
    const Optional<unsigned> Hot = Table ? getHotElement(*Table) : None;
    if (Hot) {
      Index = Element->getIndexOperand();
      Place = *Hot;
      Length = Table->getNumElements();
      return true;
    }
    if (!Try)
      std::swap(Channel, Factor);
  }
  return false;
}

/// The choice that \p Root stands for, or null.
static Value *choose(Instruction &Root) {
  Link First;
  if (!First.read(&Root) || First.Length <= 3)
    return nullptr;
  SmallVector<Value *, 32> Channels(First.Length);
  unsigned Count = 0;
  for (Value *Sum = &Root; Sum; ++Count) {
    Link Next;
    if (!Next.read(Sum) || Next.Index != First.Index ||
        Next.Length != First.Length || Channels[Next.Place])
      return nullptr;
    Channels[Next.Place] = Next.Channel;
    Sum = Next.Rest;
  }
  if (Count <= First.Length / 2)
    return nullptr;
  IRBuilder<> B(&Root);
  Value *Vector =
      UndefValue::get(FixedVectorType::get(Root.getType(), First.Length));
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
  // The last sum comes first, and takes the others with it.
  SmallVector<WeakTrackingVH, 32> Sums;
  for (Instruction &I : instructions(F))
    if (I.getType()->isFloatTy())
      Sums.push_back(&I);
  for (const WeakTrackingVH &Sum : reverse(Sums)) {
    auto *Root = cast_or_null<Instruction>(Sum);
    Value *Choice = Root ? choose(*Root) : nullptr;
    if (!Choice)
      continue;
    Root->replaceAllUsesWith(Choice);
    RecursivelyDeleteTriviallyDeadInstructions(Root);
    Changed = true;
  }
  return Changed;
}
