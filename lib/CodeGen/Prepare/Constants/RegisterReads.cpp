//===- RegisterReads.cpp - Read constant data from constant registers -----===//

#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/ConstantCopies.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/IRBuilder.h"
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

bool KGPU::isAddress(const Instruction &I) {
  return I.getType()->isPointerTy() &&
         (isa<GetElementPtrInst>(I) || isa<BitCastInst>(I) || isa<PHINode>(I) ||
          isa<SelectInst>(I));
}

bool KGPU::removeDeadAddresses(Value &Root) {
  SmallSetVector<Instruction *, 16> Addresses;
  SmallVector<Value *, 16> Worklist{&Root};
  while (!Worklist.empty())
    for (User *U : Worklist.pop_back_val()->users()) {
      auto *I = dyn_cast<Instruction>(U);
      if (!I || !isAddress(*I))
        return false;
      if (Addresses.insert(I))
        Worklist.push_back(I);
    }
  for (Instruction *I : Addresses) {
    I->replaceAllUsesWith(UndefValue::get(I->getType()));
    I->eraseFromParent();
  }
  return true;
}

/// Sets \p Row to the row of \p Root that \p To points to. Returns false if
/// that isn't constant, or not the start of a row.
static bool findRow(const Value &To, const Value &Root, const DataLayout &DL,
                    uint64_t &Row) {
  APInt Bytes(DL.getIndexTypeSizeInBits(To.getType()), 0);
  if (To.stripAndAccumulateConstantOffsets(DL, Bytes, true) != &Root ||
      Bytes.urem(RowCopy::BytesPerRow))
    return false;
  Row = Bytes.udiv(RowCopy::BytesPerRow).getZExtValue();
  return true;
}

/// Such a pointer is never loaded from, so that any address can replace it.
static bool isNullOrUndef(const Value &Pointer) {
  return isa<UndefValue, ConstantPointerNull>(Pointer);
}

/// Whether the source of \p Copy is not \p Root itself, and has a slot, which
/// the instruction needs. Images always have one.
static bool hasSupportedSource(const Instruction &Copy, const Value &Root) {
  return getIntrinsicID(Copy) != Intrinsic::kgpu_ldck ||
         (Copy.getOperand(ldck::From)->stripPointerCasts() != &Root &&
          !cast<ConstantInt>(Copy.getOperand(ldck::Slot))
               ->equalsInt(RowCopy::NoSlot));
}

/// Adds \p Copy if one instruction can copy its rows to constant registers.
/// Their number has to be constant, since it is an immediate.
bool RegisterReads::addRowCopy(Instruction &Copy, unsigned WritableRows) {
  constexpr unsigned MaxRows = 256;
  const auto Rows = CopiedRows::of(Copy);
  if (!Rows || !hasSupportedSource(Copy, *Root))
    return false;
  auto *Count = dyn_cast<ConstantInt>(Copy.getOperand(Rows->Count));
  auto *First = dyn_cast<ConstantInt>(Copy.getOperand(Rows->First));
  uint64_t Start = 0;
  if (!Count || Count->isZero() || Count->getValue().ugt(MaxRows) ||
      !findRow(*Copy.getOperand(Rows->Data), *Root,
               Copy.getModule()->getDataLayout(), Start))
    return false;
  const uint64_t End =
      Start + (First ? First->getZExtValue() : 0) + Count->getZExtValue();
  if (End > WritableRows)
    return false;
  RowCopies.insert(&Copy);
  return true;
}

bool RegisterReads::collect(Value &From, unsigned ScalarBits,
                            unsigned WritableRows) {
  Root = &From;
  Addresses.clear();
  Reads.clear();
  RowCopies.clear();
  SmallVector<Value *, 16> Worklist{Root};
  while (!Worklist.empty())
    for (User *U : Worklist.pop_back_val()->users()) {
      auto *I = dyn_cast<Instruction>(U);
      if (I && isAddress(*I)) {
        if (Addresses.insert(I))
          Worklist.push_back(I);
      } else if (I && isRead(*I) &&
                 (ScalarBits == AnySize ||
                  I->getType()->getPrimitiveSizeInBits() == ScalarBits)) {
        Reads.insert(I);
      } else if (!I || !addRowCopy(*I, WritableRows)) {
        return false;
      }
    }
  // All incoming pointers of PHIs and selects have to be derived from the root.
  for (Instruction *I : Addresses)
    for (Value *Operand : I->operands())
      if (Operand->getType()->isPointerTy() && Operand != Root &&
          !isNullOrUndef(*Operand) &&
          !Addresses.count(dyn_cast<Instruction>(Operand)))
        return false;
  return !Reads.empty();
}

static PointerType *changeAddressSpace(Type *Ty, unsigned Space) {
  return PointerType::getWithSamePointeeType(cast<PointerType>(Ty), Space);
}

void RegisterReads::redirect(function_ref<Value &(Function &)> GetData) {
  // Null becomes undefined, since it may be the address of the data.
  for (Instruction *I : Addresses)
    for (Use &Operand : I->operands())
      if (isa<ConstantPointerNull>(Operand))
        Operand.set(UndefValue::get(Operand->getType()));
  unsigned Space = 0;
  for (Use &U : make_early_inc_range(Root->uses())) {
    Value &Data = GetData(*cast<Instruction>(U.getUser())->getFunction());
    Space = Data.getType()->getPointerAddressSpace();
    U.set(&Data);
  }
  for (Instruction *I : Addresses) {
    for (Use &Operand : I->operands())
      if (isa<UndefValue>(Operand) && Operand->getType()->isPointerTy())
        Operand.set(
            UndefValue::get(changeAddressSpace(Operand->getType(), Space)));
    I->mutateType(changeAddressSpace(I->getType(), Space));
  }
  for (Instruction *I : Reads)
    if (auto *Call = dyn_cast<CallInst>(I))
      Call->setCalledFunction(
          getDeclaration(I->getModule(), getIntrinsicID(*Call),
                         {Call->getType(), Call->getArgOperand(0)->getType()}));
}

void RegisterReads::redirect(GlobalVariable &Data,
                             const ConstantFileLocation &Location) {
  for (Instruction *Copy : RowCopies) {
    const CopiedRows Rows = *CopiedRows::of(*Copy);
    Value *To = Copy->getOperand(Rows.Data);
    uint64_t Start = 0;
    findRow(*To, *Root, Copy->getModule()->getDataLayout(), Start);
    IRBuilder<> B(Copy);
    Copy->setOperand(Rows.First, B.CreateAdd(Copy->getOperand(Rows.First),
                                             B.getInt32(Start)));
    Copy->setOperand(Rows.Data, UndefValue::get(To->getType()));
  }
  Location.attachTo(RowCopies.getArrayRef());
  redirect([&Data](Function &) -> Value & { return Data; });
  Location.attachTo(Reads.getArrayRef());
}
