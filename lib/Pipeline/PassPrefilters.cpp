//===- PassPrefilters.cpp - What some passes would look for in vain -------===//

#include "Pipeline/PassPrefilters.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace PatternMatch;

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

/// Whether it stores what is there already.
static bool keepsValue(const StoreInst &Store) {
  const auto *Load = dyn_cast<LoadInst>(Store.getValueOperand());
  return Load && Load->getPointerOperand() == Store.getPointerOperand();
}

namespace {
/// The bytes that a store writes. Two places are compared only where both count
/// from the same base and index: nobody can tell that others are the same.
struct Place {
  const Value *Base, *Index = nullptr;
  int64_t Start = 0, End;

  bool operator<(const Place &Other) const {
    return std::tie(Base, Index, Start) <
           std::tie(Other.Base, Other.Index, Other.Start);
  }
  bool overlapsNext(const Place &Next) const {
    return Base == Next.Base && Index == Next.Index && Next.Start < End;
  }
};
} // namespace

static Place getPlace(const StoreInst &Store, const DataLayout &Layout) {
  Place Result;
  Result.Base = GetPointerBaseWithConstantOffset(Store.getPointerOperand(),
                                                 Result.Start, Layout);
  const auto *Address = dyn_cast<GetElementPtrInst>(Result.Base);
  if (Address && Address->getNumIndices() == 1) {
    Value *Index = Address->getOperand(1);
    match(Index, m_ZExtOrSExt(m_Value(Index)));
    const APInt *Constant;
    if (match(Index, m_Add(m_Value(Index), m_APInt(Constant))) ||
        match(Index, m_Or(m_Value(Index), m_APInt(Constant))))
      Result.Start += Constant->getSExtValue() *
                      Layout.getTypeAllocSize(Address->getSourceElementType());
    Result.Base = Address->getPointerOperand();
    Result.Index = Index;
  }
  Result.End = Result.Start +
               Layout.getTypeStoreSize(Store.getValueOperand()->getType());
  return Result;
}

bool llvm::mayHaveDeadStores(const Function &F) {
  SmallVector<Place, 32> Places;
  for (const Instruction &I : instructions(F)) {
    if (isa<AnyMemIntrinsic>(I))
      return true;
    if (const auto *Store = dyn_cast<StoreInst>(&I)) {
      if (keepsValue(*Store))
        return true;
      Places.push_back(getPlace(*Store, F.getParent()->getDataLayout()));
    }
  }
  sort(Places);
  return std::adjacent_find(Places.begin(), Places.end(),
                            [](const Place &A, const Place &B) {
                              return A.overlapsNext(B);
                            }) != Places.end();
}

//===----------------------------------------------------------------------===//
// Sums, products and addresses
//===----------------------------------------------------------------------===//

namespace {
/// Which two values are operands of one instruction, by its opcode.
class Pairs {
public:
  /// Whether they are new.
  bool add(unsigned Opcode, const Value *A, const Value *B) {
    return Known.insert(getKey(Opcode, A, B)).second;
  }
  bool contain(unsigned Opcode, const Value *A, const Value *B) const {
    return Known.contains(getKey(Opcode, A, B));
  }

private:
  using Key = std::pair<unsigned, std::pair<const Value *, const Value *>>;
  static Key getKey(unsigned Opcode, const Value *A, const Value *B) {
    return {Opcode, std::minmax(A, B)};
  }
  DenseSet<Key> Known;
};
} // namespace

static bool isSumOrProduct(const Value *V) {
  const auto *I = dyn_cast<BinaryOperator>(V);
  return I && (I->getOpcode() == Instruction::Add ||
               I->getOpcode() == Instruction::Mul);
}

static const Value *stripExtension(const Value *V) {
  match(V, m_ZExtOrSExt(m_Value(V)));
  return V;
}

static Pairs findPairs(const Function &F) {
  Pairs Result;
  for (const Instruction &I : instructions(F))
    if (isSumOrProduct(&I))
      Result.add(I.getOpcode(), I.getOperand(0), I.getOperand(1));
    else if (const auto *Address = dyn_cast<GetElementPtrInst>(&I))
      for (const Value *Index : Address->indices())
        Result.add(I.getOpcode(), Address->getPointerOperand(),
                   stripExtension(Index));
  return Result;
}

bool llvm::mayShareParts(const Function &F) {
  const Pairs Known = findPairs(F);
  // Whether an operand of Inner is together with Other elsewhere.
  const auto IsShared = [&](unsigned Opcode, const Value *Inner,
                            const Value *Other) {
    return any_of(cast<User>(Inner)->operands(), [&](const Value *Part) {
      return Known.contain(Opcode, Part, Other);
    });
  };
  return any_of(instructions(F), [&](const Instruction &I) {
    if (isSumOrProduct(&I))
      return any_of(I.operands(), [&](const Use &U) {
        const auto *Inner = dyn_cast<BinaryOperator>(U);
        return Inner && Inner->getOpcode() == I.getOpcode() &&
               IsShared(I.getOpcode(), Inner, I.getOperand(!U.getOperandNo()));
      });
    const auto *Address = dyn_cast<GetElementPtrInst>(&I);
    return Address && any_of(Address->indices(), [&](const Value *Index) {
             // What may overflow can't be parted before it is extended.
             const Value *Sum = stripExtension(Index);
             return (Sum == Index
                         ? match(Sum, m_Add(m_Value(), m_Value()))
                         : match(Sum, m_NSWAdd(m_Value(), m_Value()))) &&
                    IsShared(I.getOpcode(), Sum, Address->getPointerOperand());
           });
  });
}

/// The value that grows in steps of a constant number.
static const Value *stripFactor(const Value *V) {
  V = stripExtension(V);
  if (!match(V, m_Mul(m_Value(V), m_ConstantInt())))
    match(V, m_Shl(m_Value(V), m_ConstantInt()));
  return V;
}

bool llvm::mayDifferBySteps(const Function &F) {
  Pairs Known;
  const auto IsNew = [&](const Instruction &I, const Value *Base,
                         const Value *Step) {
    return isa<Constant>(Step) || Known.add(I.getOpcode(), Base, Step);
  };
  return !all_of(instructions(F), [&](const Instruction &I) {
    if (const auto *Address = dyn_cast<GetElementPtrInst>(&I))
      return all_of(Address->indices(), [&](const Value *Index) {
        return IsNew(I, Address->getPointerOperand(), stripFactor(Index));
      });
    if (!isSumOrProduct(&I))
      return true;
    const Value *A = I.getOperand(0), *B = I.getOperand(1);
    if (I.getOpcode() == Instruction::Add)
      return IsNew(I, A, stripFactor(B)) &&
             (stripFactor(A) == A || IsNew(I, B, stripFactor(A)));
    match(A, m_Add(m_Value(A), m_ConstantInt()));
    match(B, m_Add(m_Value(B), m_ConstantInt()));
    return IsNew(I, A, B);
  });
}
