//===- UniformVariables.cpp - Lower variables in uniform registers --------===//
//
// Drivers generate modules with variables that have one value for all lanes of
// a wave. In IR, these are globals in a separate address space. This file
// allocates uniform registers for such a variable in each function that uses
// it: in shaders, usually only the entry function (LocalGlobals.cpp). It
// replaces loads and stores with reads and writes of the registers. Other uses
// of the variable's address are errors, and so are variables of aggregate
// types.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "Transforms/Expansion/ExpandedCall.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Collects the loads and stores of \p Address and its casts. Returns false if
/// it has other users.
static bool collectAccesses(Value &Address,
                            SmallVectorImpl<Instruction *> &Accesses) {
  return all_of(Address.uses(), [&Accesses](const Use &U) {
    if (isa<BitCastOperator>(U.getUser()))
      return collectAccesses(*U.getUser(), Accesses);
    auto *I = dyn_cast<Instruction>(U.getUser());
    if (!I || getLoadStorePointerOperand(I) != U.get() ||
        (isa<StoreInst>(I) &&
         U.getOperandNo() != StoreInst::getPointerOperandIndex()))
      return false;
    Accesses.push_back(I);
    return true;
  });
}

/// Allocates registers at the start of \p F.
static CallInst *allocate(Function &F, unsigned Words) {
  enum { UniformRegisters = 2 };
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  return B.CreateCall(
      KGPU::getDeclaration(
          F.getParent(), Intrinsic::kgpu_alloc_temp_regs,
          PointerType::get(B.getInt32Ty(), UNIFORM_REGISTER_ADDR_SPACE)),
      {B.getInt32(UniformRegisters), B.getInt32(Words), B.getInt64(0)});
}

static void replaceAccess(Instruction &Access, CallInst &Registers) {
  ExpandedCall E(Registers, /*HasUniformIndex=*/false);
  E.B.SetInsertPoint(&Access);
  Type *Word = E.B.getInt32Ty();
  if (auto *Store = dyn_cast<StoreInst>(&Access)) {
    unsigned N = 0;
    for (Value *Part : E.split(Store->getValueOperand()))
      E.call(Intrinsic::kgpu_iwrite_temp_regs,
             {&Registers, Part, E.B.getInt32(N++), E.B.getInt32(1)},
             {Registers.getType(), Word});
  } else {
    SmallVector<Value *, 4> Parts;
    const unsigned Count =
        countWords(E.getModule()->getDataLayout(), Access.getType());
    for (unsigned N = 0; N != Count; ++N)
      Parts.push_back(E.call(Intrinsic::kgpu_iread_temp_regs,
                             {&Registers, E.B.getInt32(N), E.B.getInt32(1)},
                             {Word, Registers.getType()}));
    Access.replaceAllUsesWith(E.join(Parts, Access.getType()));
  }
  Access.eraseFromParent();
}

bool KGPU::lowerUniformVariables(Module &M) {
  bool Changed = false;
  for (GlobalVariable &G : M.globals()) {
    // Other passes leave unused constant expressions.
    G.removeDeadConstantUsers();
    SmallVector<Instruction *, 8> Accesses;
    if (G.getAddressSpace() != UNIFORM_REGISTER_ADDR_SPACE || G.use_empty())
      continue;
    if (!collectAccesses(G, Accesses) || G.getValueType()->isAggregateType()) {
      M.getContext().emitError("'" + G.getName() +
                               "' is in uniform registers, which have no "
                               "address");
      continue;
    }
    DenseMap<Function *, CallInst *> Registers;
    const unsigned Words = countWords(M.getDataLayout(), G.getValueType());
    for (Instruction *Access : Accesses) {
      CallInst *&FunctionRegisters = Registers[Access->getFunction()];
      if (!FunctionRegisters)
        FunctionRegisters = allocate(*Access->getFunction(), Words);
      replaceAccess(*Access, *FunctionRegisters);
    }
    Changed = true;
  }
  return Changed;
}
