//===- RegisterReads.cpp - Constant data read from registers --------------===//

#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "IR/AddressSpaces.h"
#include "IR/IntrinsicOperands.h"
#include "IR/KGPUIntrinsics.h"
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

static bool isAddress(const Instruction &I) {
  return I.getType()->isPointerTy() &&
         (isa<GetElementPtrInst>(I) || isa<BitCastInst>(I) || isa<PHINode>(I) ||
          isa<SelectInst>(I));
}

/// Writes the row where \p Copy begins to \p Row, unless that is not a
/// constant.
static bool findFirstRow(const CallInst &Copy, const Value &Root,
                         uint64_t &Row) {
  const DataLayout &DL = Copy.getModule()->getDataLayout();
  const Value *To = Copy.getArgOperand(RowCopy::To);
  APInt Bytes(DL.getIndexTypeSizeInBits(To->getType()), 0);
  if (To->stripAndAccumulateConstantOffsets(DL, Bytes, true) != &Root ||
      Bytes.urem(RowCopy::BytesPerRow))
    return false;
  Row = Bytes.udiv(RowCopy::BytesPerRow).getZExtValue();
  return true;
}

/// The instruction has the number of rows and the source's slot as immediates.
bool RegisterReads::addRowCopy(CallInst &Copy, unsigned WritableRows) {
  constexpr unsigned MostRows = 256;
  auto *Count = dyn_cast<ConstantInt>(Copy.getArgOperand(RowCopy::NumRows));
  auto *Slot = cast<ConstantInt>(Copy.getArgOperand(RowCopy::Slot));
  auto *ToRow = dyn_cast<ConstantInt>(Copy.getArgOperand(RowCopy::ToRow));
  uint64_t Start = 0;
  if (Copy.getArgOperand(RowCopy::From)->stripPointerCasts() == Root)
    return false;
  if (!Count || Count->isZero() || Slot->getSExtValue() == RowCopy::NoSlot ||
      !findFirstRow(Copy, *Root, Start))
    return false;
  const uint64_t End =
      Start + (ToRow ? ToRow->getZExtValue() : 0) + Count->getZExtValue();
  if (Count->getZExtValue() > MostRows || End > WritableRows)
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
      } else if (!I || getIntrinsicID(*I) != Intrinsic::kgpu_ldck ||
                 !addRowCopy(cast<CallInst>(*I), WritableRows)) {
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

static PointerType *moveType(Type *Ty, unsigned Space) {
  return PointerType::getWithSamePointeeType(cast<PointerType>(Ty), Space);
}

void RegisterReads::redirect(function_ref<Value &(Function &)> GetData) {
  unsigned Space = 0;
  for (Use &U : make_early_inc_range(Root->uses())) {
    Value &Data = GetData(*cast<Instruction>(U.getUser())->getFunction());
    Space = Data.getType()->getPointerAddressSpace();
    U.set(&Data);
  }
  for (Instruction *I : Addresses) {
    for (Use &Operand : I->operands())
      if (isa<UndefValue>(Operand) && Operand->getType()->isPointerTy())
        Operand.set(UndefValue::get(moveType(Operand->getType(), Space)));
    I->mutateType(moveType(I->getType(), Space));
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
    Value *To = Copy->getOperand(RowCopy::To);
    uint64_t Start = 0;
    findFirstRow(cast<CallInst>(*Copy), *Root, Start);
    IRBuilder<> B(Copy);
    Copy->setOperand(
        RowCopy::ToRow,
        B.CreateAdd(Copy->getOperand(RowCopy::ToRow), B.getInt32(Start)));
    Copy->setOperand(RowCopy::To, UndefValue::get(To->getType()));
  }
  Location.attachTo(RowCopies.getArrayRef());
  redirect([&Data](Function &) -> Value & { return Data; });
  Location.attachTo(Reads.getArrayRef());
}
