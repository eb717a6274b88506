//===- RegisterReads.cpp - Constant data read from registers --------------===//

#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "IR/AddressSpaces.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

static bool isComponentLoad(const Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kgpu_iload_component ||
         Id == Intrinsic::kgpu_fload_component;
}

static bool isRead(const Instruction &I) {
  const auto *Load = dyn_cast<LoadInst>(&I);
  return Load ? Load->isSimple() : isComponentLoad(I);
}

static bool isAddress(const Instruction &I) {
  return I.getType()->isPointerTy() &&
         (isa<GetElementPtrInst>(I) || isa<BitCastInst>(I) || isa<PHINode>(I) ||
          isa<SelectInst>(I));
}

bool RegisterReads::collect(Value &From, unsigned ScalarBits) {
  Root = &From;
  Addresses.clear();
  Reads.clear();
  SmallVector<Value *, 16> Worklist{Root};
  while (!Worklist.empty())
    for (User *U : Worklist.pop_back_val()->users()) {
      auto *I = dyn_cast<Instruction>(U);
      if (I && isAddress(*I)) {
        if (Addresses.insert(I))
          Worklist.push_back(I);
      } else if (I && isRead(*I) &&
                 I->getType()->getPrimitiveSizeInBits() == ScalarBits) {
        Reads.insert(I);
      } else {
        return false;
      }
    }
  // Where addresses meet, all must lead here.
  for (Instruction *I : Addresses)
    for (Value *Operand : I->operands())
      if (Operand->getType()->isPointerTy() && Operand != Root &&
          !isa<UndefValue>(Operand) &&
          !Addresses.count(dyn_cast<Instruction>(Operand)))
        return false;
  return !Reads.empty();
}

static PointerType *moveType(Type *Ty) {
  return PointerType::getWithSamePointeeType(cast<PointerType>(Ty),
                                             CONSTANT_FILE_ADDR_SPACE);
}

void RegisterReads::redirect(GlobalVariable &Data,
                             const ConstantFileLocation &Location) {
  for (Use &U : make_early_inc_range(Root->uses()))
    U.set(&Data);
  for (Instruction *I : Addresses) {
    for (Use &Operand : I->operands())
      if (isa<UndefValue>(Operand) && Operand->getType()->isPointerTy())
        Operand.set(UndefValue::get(moveType(Operand->getType())));
    I->mutateType(moveType(I->getType()));
  }
  Location.attachTo(Reads.getArrayRef());
  for (Instruction *I : Reads)
    if (auto *Call = dyn_cast<CallInst>(I))
      Call->setCalledFunction(
          getDeclaration(Data.getParent(), getIntrinsicID(*Call),
                         {Call->getType(), Call->getArgOperand(0)->getType()}));
}
