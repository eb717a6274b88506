//===- StoredLayout.cpp - Modules with earlier sizes of types -------------===//

#include "Interface/StoredLayout.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/TypeFinder.h"

using namespace llvm;

static constexpr StringLiteral Place("p0:32:64"), EarlierPlace("p0:32:32");

static std::string getEarlierLayout(StringRef Layout) {
  const auto [Before, Behind] = Layout.split(Place);
  return Before.size() == Layout.size()
             ? Layout.str()
             : (Before + EarlierPlace + Behind).str();
}

/// The types of all that \p M has in memory or finds there.
static SmallPtrSet<Type *, 32> getTypesInMemory(const Module &M) {
  TypeFinder Structures;
  Structures.run(M, /*onlyNamed=*/false);
  SmallPtrSet<Type *, 32> Types(Structures.begin(), Structures.end());
  for (const GlobalVariable &Variable : M.globals())
    Types.insert(Variable.getValueType());
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      if (const auto *Variable = dyn_cast<AllocaInst>(&I))
        Types.insert(Variable->getAllocatedType());
      else if (const auto *Element = dyn_cast<GetElementPtrInst>(&I))
        Types.insert(Element->getSourceElementType());
  return Types;
}

static bool looksAlike(Type *T, const DataLayout &A, const DataLayout &B) {
  // A pointer alone may take more room: nothing lies behind it.
  if (T->isPointerTy() || !T->isSized())
    return true;
  if (auto *Structure = dyn_cast<StructType>(T))
    if (A.getStructLayout(Structure)->getMemberOffsets() !=
        B.getStructLayout(Structure)->getMemberOffsets())
      return false;
  return A.getTypeAllocSize(T) == B.getTypeAllocSize(T);
}

bool adoptDataLayout(Module &M, StringRef Layout) {
  if (M.getDataLayoutStr() == Layout)
    return true;
  if (M.getDataLayoutStr() != getEarlierLayout(Layout))
    return false;
  const DataLayout Now(Layout);
  for (Type *T : getTypesInMemory(M))
    if (!looksAlike(T, M.getDataLayout(), Now))
      return false;
  M.setDataLayout(Layout);
  return true;
}
