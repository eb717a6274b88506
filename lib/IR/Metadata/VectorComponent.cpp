//===- VectorComponent.cpp - Hints for consecutive registers --------------===//

#include "IR/Metadata/VectorComponent.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/BasicBlock.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instruction.h"
#include "llvm/IR/Metadata.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr char Kind[] = "combine";
static constexpr unsigned MaxComponents = 4;

Optional<VectorComponent> VectorComponent::of(const Instruction &I) {
  const MDNode *Mark = I.getMetadata(Kind);
  if (!Mark || Mark->getNumOperands() != 2)
    return None;
  const auto *Vector = dyn_cast_or_null<MDNode>(Mark->getOperand(0));
  const auto *Component =
      mdconst::dyn_extract_or_null<ConstantInt>(Mark->getOperand(1));
  if (!Vector || !Component)
    return None;
  return VectorComponent{Vector, unsigned(Component->getLimitedValue(~0u))};
}

void VectorComponent::remove(Instruction &I) { I.setMetadata(Kind, nullptr); }

void VectorComponent::pass(const Value &Old, Value &New) {
  const auto *From = dyn_cast<Instruction>(&Old);
  auto *To = dyn_cast<Instruction>(&New);
  if (From && To && !To->getMetadata(Kind))
    To->setMetadata(Kind, From->getMetadata(Kind));
}

void VectorComponent::mark(ArrayRef<Value *> Components) {
  for (; Components.size() > 1;
       Components = Components.drop_front(
           std::min<size_t>(MaxComponents, Components.size()))) {
    LLVMContext &Context = Components.front()->getContext();
    MDNode *Vector = MDNode::getDistinct(Context, None);
    unsigned Component = 0;
    for (Value *V : Components.take_front(MaxComponents)) {
      Metadata *Number = ConstantAsMetadata::get(
          ConstantInt::get(Type::getInt32Ty(Context), Component++));
      if (auto *I = dyn_cast<Instruction>(V))
        I->setMetadata(Kind, MDNode::get(Context, {Vector, Number}));
    }
  }
}

SmallVector<SmallVector<Instruction *, 4>, 8>
KGPU::findVectors(BasicBlock &Block) {
  MapVector<const MDNode *, SmallVector<Instruction *, 4>> Open;
  SmallVector<SmallVector<Instruction *, 4>, 8> Vectors;
  for (Instruction &I : Block) {
    const auto Place = VectorComponent::of(I);
    if (!Place || Place->Component >= MaxComponents)
      continue;
    auto &Vector = Open[Place->Vector];
    Vector.resize(std::max<size_t>(Vector.size(), Place->Component + 1));
    // The same vector in another copy of the code.
    if (Vector[Place->Component]) {
      Vectors.push_back(Vector);
      Vector.assign(Vector.size(), nullptr);
    }
    Vector[Place->Component] = &I;
  }
  for (auto &[Mark, Vector] : Open)
    Vectors.push_back(std::move(Vector));
  return Vectors;
}
