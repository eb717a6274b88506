//===- FloatTrees.cpp - Reassociation of floating-point trees -------------===//

#include "Transforms/Scalar/FloatTrees.h"
#include "Analysis/Uniformity.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned UniformMark = 1u << 31;

//===----------------------------------------------------------------------===//
// Ranks
//===----------------------------------------------------------------------===//

FloatRanks::FloatRanks(const Function &F, const Uniformity &Values) {
  unsigned Next = 2;
  for (const Argument &A : F.args())
    Ranks[&A] = ++Next;
  for (const Instruction &I : instructions(F))
    switch (I.getOpcode()) {
    case Instruction::Load:
      Ranks[&I] = ++Next | (Values.isUniform(I) ? UniformMark : 0);
      break;
    case Instruction::ExtractElement: {
      const unsigned VectorRank = Ranks.lookup(I.getOperand(0));
      Ranks[&I] = VectorRank ? VectorRank : ++Next;
      break;
    }
    case Instruction::Alloca:
    case Instruction::Call:
    case Instruction::FDiv:
    case Instruction::FRem:
    case Instruction::Invoke:
    case Instruction::PHI:
      Ranks[&I] = ++Next;
      break;
    }
}

unsigned FloatRanks::get(const Value *V, unsigned Depth) {
  constexpr unsigned MaxDepth = 10;
  const unsigned Known = Ranks.lookup(V);
  const auto *I = dyn_cast<Instruction>(V);
  if (Known || Depth > MaxDepth || !I)
    return Known;
  unsigned Level = 0;
  bool IsUniform = true;
  for (const Value *Operand : I->operands()) {
    const unsigned Rank = get(Operand, Depth + 1);
    Level = std::max(Level, Rank & ~UniformMark);
    IsUniform &= (Rank & UniformMark) || isa<Constant>(Operand);
  }
  const unsigned Rank = (Level | (IsUniform ? UniformMark : 0)) + 1;
  if (!I->hasOneUse())
    Ranks[I] = Rank;
  return Rank;
}

//===----------------------------------------------------------------------===//
// Flattening and rebuilding
//===----------------------------------------------------------------------===//

static bool isMad(const Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kgpu_mad || Id == Intrinsic::fmuladd;
}

static bool isProduct(const Instruction &I) {
  return I.getOpcode() == Instruction::FMul;
}

/// The operand of a multiply-add that is added.
static constexpr unsigned Addend = 2;

bool KGPU::isFloatTree(const Instruction &I) {
  return I.getType()->isFloatingPointTy() &&
         (I.getOpcode() == Instruction::FAdd || isProduct(I) || isMad(I)) &&
         I.hasAllowReassoc();
}

Instruction *KGPU::getInnerNode(const Instruction &I, Value *V) {
  auto *Node = dyn_cast<Instruction>(V);
  return Node && !Node->hasNUsesOrMore(2) && isFloatTree(*Node) &&
                 isFloatTree(I) && Node->getParent() == I.getParent() &&
                 isProduct(*Node) == isProduct(I) &&
                 Node->hasSameSubclassOptionalData(&I) &&
                 !Node->getMetadata("combine") == !I.getMetadata("combine")
             ? Node
             : nullptr;
}

FastMathFlags KGPU::collectOperands(Instruction &Root, ValueList &Operands) {
  FastMathFlags Flags = FastMathFlags::getFast();
  SmallVector<Instruction *, 8> Work{&Root};
  while (!Work.empty()) {
    Instruction &Node = *Work.pop_back_val();
    Flags &= Node.getFastMathFlags();
    const auto Visit = [&](unsigned N) {
      if (Instruction *Inner = getInnerNode(Node, Node.getOperand(N)))
        Work.push_back(Inner);
      else
        Operands.push_back({0, Node.getOperand(N), false});
    };
    if (isMad(Node)) {
      Visit(Addend);
      Operands.push_back({0, &Node, true});
    } else {
      Visit(1);
      Visit(0);
    }
  }
  return Flags;
}

static Instruction *create(Instruction &Root, FastMathFlags Flags, Value *A,
                           Value *B) {
  auto *Node = BinaryOperator::Create(
      isProduct(Root) ? Instruction::FMul : Instruction::FAdd, A, B, "", &Root);
  Node->setFastMathFlags(Flags);
  Node->setDebugLoc(Root.getDebugLoc());
  return Node;
}

/// Returns the value of \p Entry. For a multiply-add, creates the product
/// before \p Root.
static Value *materialize(const ValueEntry &Entry, Instruction &Root) {
  if (!Entry.IsMadProduct)
    return Entry.Op;
  const auto &Mad = cast<CallInst>(*Entry.Op);
  auto *Product = BinaryOperator::CreateFMulFMF(
      Mad.getArgOperand(0), Mad.getArgOperand(1), const_cast<CallInst *>(&Mad));
  Product->insertBefore(&Root);
  Product->setDebugLoc(Mad.getDebugLoc());
  return Product;
}

SmallVector<Instruction *, 8> KGPU::rebuild(Instruction &Root,
                                            FastMathFlags Flags,
                                            ValueList &Operands,
                                            ArrayRef<ValueEntry> Later) {
  if (Later.empty())
    pairEqualOperands(Root, Flags, Operands);
  Value *All = nullptr;
  SmallVector<Instruction *, 8> Nodes;
  for (const ValueEntry &Entry :
       concat<const ValueEntry>(ArrayRef<ValueEntry>(Operands), Later)) {
    Value *Next = materialize(Entry, Root);
    if (All)
      Nodes.push_back(create(Root, Flags, All, Next));
    All = Nodes.empty() ? Next : Nodes.back();
  }
  Root.replaceAllUsesWith(All);
  std::reverse(Nodes.begin(), Nodes.end());
  return Nodes;
}

void KGPU::pairEqualOperands(Instruction &Root, FastMathFlags Flags,
                             ValueList &Operands) {
  constexpr size_t MinEqual = 4;
  ValueList Paired;
  for (size_t From = 0, To; From != Operands.size(); From = To) {
    To = From + 1;
    while (To != Operands.size() && Operands[To] == Operands[From] &&
           !Operands[From].IsMadProduct)
      ++To;
    size_t Count = To - From;
    if (Count >= MinEqual) {
      Value *V = Operands[From].Op;
      Paired.append(Count / 2, {0, create(Root, Flags, V, V), false});
      Count %= 2;
    }
    Paired.append(Count, Operands[From]);
  }
  Operands = std::move(Paired);
}

void KGPU::retire(Instruction &Root, SmallVectorImpl<Instruction *> &Dead) {
  SmallVector<Instruction *, 8> Work{&Root};
  while (!Work.empty()) {
    Instruction &Node = *Work.pop_back_val();
    Dead.push_back(&Node);
    for (Use &Operand : Node.operands()) {
      auto *Inner = dyn_cast<Instruction>(Operand);
      Operand = UndefValue::get(Operand->getType());
      if (Inner && Inner->use_empty() && isFloatTree(*Inner))
        Work.push_back(Inner);
    }
  }
}

//===----------------------------------------------------------------------===//
// Pairs
//===----------------------------------------------------------------------===//

void OperandPairs::insert(const ValueList &Operands) {
  if (Operands.size() >= 2)
    Partners[Operands[0].Op].insert(Operands[1].Op);
}

bool OperandPairs::match(ValueList &Operands) const {
  for (auto First = Operands.begin(); First != Operands.end(); ++First) {
    const auto Known = Partners.find(First->Op);
    if (Known == Partners.end())
      continue;
    const auto Second =
        std::find_if(First + 1, Operands.end(), [&](const ValueEntry &Entry) {
          return Known->second.contains(Entry.Op);
        });
    if (Second == Operands.end())
      continue;
    std::swap(Operands[0], *First);
    std::swap(Operands[1], *Second);
    return true;
  }
  return false;
}
