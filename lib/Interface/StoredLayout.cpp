//===- StoredLayout.cpp - Load modules with an earlier data layout --------===//

#include "Interface/StoredLayout.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/TypeFinder.h"

using namespace llvm;

static constexpr StringLiteral PrivatePointer("p0:32:64"),
    EarlierPrivatePointer("p0:32:32");

static std::string getEarlierLayout(StringRef Layout) {
  const auto [Before, After] = Layout.split(PrivatePointer);
  return Before.size() == Layout.size()
             ? Layout.str()
             : (Before + EarlierPrivatePointer + After).str();
}

/// Returns the types of all variables and elements in \p M.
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

static bool hasSameLayout(Type *T, const DataLayout &A, const DataLayout &B) {
  // A single pointer may be larger: no member follows it.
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
  const DataLayout New(Layout);
  for (Type *T : getTypesInMemory(M))
    if (!hasSameLayout(T, M.getDataLayout(), New))
      return false;
  M.setDataLayout(Layout);
  return true;
}
