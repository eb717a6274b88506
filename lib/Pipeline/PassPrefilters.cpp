//===- PassPrefilters.cpp - Cheap checks that replace slow passes ---------===//

#include "Pipeline/PassPrefilters.h"
#include "IR/AddressSpaces.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SmallPtrSet.h"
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

/// Whether \p Store writes back a value that was loaded from the same address.
static bool storesLoadedValue(const StoreInst &Store) {
  const auto *Load = dyn_cast<LoadInst>(Store.getValueOperand());
  return Load && Load->getPointerOperand() == Store.getPointerOperand();
}

namespace {
/// The bytes that a store writes, relative to a base address and an index. Only
/// ranges with the same base and index are compared: DSE can't prove that
/// others overlap.
struct StoredBytes {
  const Value *Base, *Index = nullptr;
  int64_t Start = 0, End;

  bool operator<(const StoredBytes &Other) const {
    return std::tie(Base, Index, Start) <
           std::tie(Other.Base, Other.Index, Other.Start);
  }
  bool overlapsNext(const StoredBytes &Next) const {
    return Base == Next.Base && Index == Next.Index && Next.Start < End;
  }
};
} // namespace

static StoredBytes getStoredBytes(const StoreInst &Store,
                                  const DataLayout &Layout) {
  StoredBytes Result;
  Result.Base = GetPointerBaseWithConstantOffset(Store.getPointerOperand(),
                                                 Result.Start, Layout);
  const auto *GEP = dyn_cast<GetElementPtrInst>(Result.Base);
  if (GEP && GEP->getNumIndices() == 1) {
    Value *Index = GEP->getOperand(1);
    match(Index, m_ZExtOrSExt(m_Value(Index)));
    const APInt *Constant;
    if (match(Index, m_Add(m_Value(Index), m_APInt(Constant))) ||
        match(Index, m_Or(m_Value(Index), m_APInt(Constant))))
      Result.Start += Constant->getSExtValue() *
                      Layout.getTypeAllocSize(GEP->getSourceElementType());
    Result.Base = GEP->getPointerOperand();
    Result.Index = Index;
  }
  Result.End = Result.Start +
               Layout.getTypeStoreSize(Store.getValueOperand()->getType());
  return Result;
}

/// Whether the last access to a private variable is a store, which is dead
/// unless it is in a loop.
static bool endsWithPrivateStore(const Function &F) {
  SmallPtrSet<const Value *, 8> Stored;
  for (const Instruction &I : instructions(F)) {
    const Value *Pointer = getLoadStorePointerOperand(&I);
    if (!Pointer ||
        Pointer->getType()->getPointerAddressSpace() != PRIVATE_ADDR_SPACE)
      continue;
    const Value *Object = getUnderlyingObject(Pointer);
    if (isa<LoadInst>(I))
      Stored.erase(Object);
    else if (isa<AllocaInst>(Object))
      Stored.insert(Object);
  }
  return !Stored.empty();
}

bool llvm::mayHaveDeadStores(const Function &F) {
  if (endsWithPrivateStore(F))
    return true;
  SmallVector<StoredBytes, 32> Stores;
  for (const Instruction &I : instructions(F)) {
    if (isa<AnyMemIntrinsic>(I))
      return true;
    if (const auto *Store = dyn_cast<StoreInst>(&I)) {
      if (storesLoadedValue(*Store))
        return true;
      Stores.push_back(getStoredBytes(*Store, F.getParent()->getDataLayout()));
    }
  }
  sort(Stores);
  return std::adjacent_find(Stores.begin(), Stores.end(),
                            [](const StoredBytes &A, const StoredBytes &B) {
                              return A.overlapsNext(B);
                            }) != Stores.end();
}

//===----------------------------------------------------------------------===//
// Additions, products and addresses
//===----------------------------------------------------------------------===//

namespace {
/// The pairs of values that some instruction combines, with its opcode.
class OperandPairs {
public:
  /// Returns false if the set contains the pair already.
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

static bool isAddOrMul(const Value *V) {
  const auto *I = dyn_cast<BinaryOperator>(V);
  return I && (I->getOpcode() == Instruction::Add ||
               I->getOpcode() == Instruction::Mul);
}

static const Value *stripExtension(const Value *V) {
  match(V, m_ZExtOrSExt(m_Value(V)));
  return V;
}

static OperandPairs findOperandPairs(const Function &F) {
  OperandPairs Result;
  for (const Instruction &I : instructions(F))
    if (isAddOrMul(&I))
      Result.add(I.getOpcode(), I.getOperand(0), I.getOperand(1));
    else if (const auto *GEP = dyn_cast<GetElementPtrInst>(&I))
      for (const Value *Index : GEP->indices())
        Result.add(I.getOpcode(), GEP->getPointerOperand(),
                   stripExtension(Index));
  return Result;
}

bool llvm::mayReassociate(const Function &F) {
  const OperandPairs Known = findOperandPairs(F);
  // Whether an operand of Inner is combined with Other elsewhere.
  const auto IsShared = [&](unsigned Opcode, const Value *Inner,
                            const Value *Other) {
    return any_of(cast<User>(Inner)->operands(), [&](const Value *Part) {
      return Known.contain(Opcode, Part, Other);
    });
  };
  return any_of(instructions(F), [&](const Instruction &I) {
    if (isAddOrMul(&I))
      return any_of(I.operands(), [&](const Use &U) {
        const auto *Inner = dyn_cast<BinaryOperator>(U);
        return Inner && Inner->getOpcode() == I.getOpcode() &&
               IsShared(I.getOpcode(), Inner, I.getOperand(!U.getOperandNo()));
      });
    const auto *GEP = dyn_cast<GetElementPtrInst>(&I);
    return GEP && any_of(GEP->indices(), [&](const Value *Index) {
             // An extended sum can only be split if it doesn't overflow.
             const Value *Sum = stripExtension(Index);
             return (Sum == Index
                         ? match(Sum, m_Add(m_Value(), m_Value()))
                         : match(Sum, m_NSWAdd(m_Value(), m_Value()))) &&
                    IsShared(I.getOpcode(), Sum, GEP->getPointerOperand());
           });
  });
}

/// Strips extensions and a constant factor.
static const Value *stripFactor(const Value *V) {
  V = stripExtension(V);
  if (!match(V, m_Mul(m_Value(V), m_ConstantInt())))
    match(V, m_Shl(m_Value(V), m_ConstantInt()));
  return V;
}

bool llvm::mayReduceStrength(const Function &F) {
  OperandPairs Known;
  const auto IsNew = [&](const Instruction &I, const Value *Base,
                         const Value *Step) {
    return isa<Constant>(Step) || Known.add(I.getOpcode(), Base, Step);
  };
  return !all_of(instructions(F), [&](const Instruction &I) {
    if (const auto *GEP = dyn_cast<GetElementPtrInst>(&I))
      return all_of(GEP->indices(), [&](const Value *Index) {
        return IsNew(I, GEP->getPointerOperand(), stripFactor(Index));
      });
    if (!isAddOrMul(&I))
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
