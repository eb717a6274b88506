//===- Atomic64.cpp - Expand 64-bit atomics -------------------------------===//

#include "IR/Rewrite/Atomic64.h"
#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/ResourceMetadata.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/AtomicExpandUtils.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

static void createCompareExchange(IRBuilder<> &B, Value *Pointer, Value *Old,
                                  Value *New, Align Alignment,
                                  AtomicOrdering Ordering, SyncScope::ID Scope,
                                  Value *&IsDone, Value *&Found) {
  Value *Result = B.CreateAtomicCmpXchg(
      Pointer, Old, New, Alignment, Ordering,
      AtomicCmpXchgInst::getStrongestFailureOrdering(Ordering), Scope);
  Found = B.CreateExtractValue(Result, 0);
  IsDone = B.CreateICmpEQ(Found, Old);
}

static void expandInstruction(AtomicRMWInst &Atomic, bool HasMinMax) {
  switch (Atomic.getOperation()) {
  case AtomicRMWInst::Xchg:
    return;
  case AtomicRMWInst::Max:
  case AtomicRMWInst::Min:
  case AtomicRMWInst::UMax:
  case AtomicRMWInst::UMin:
    if (HasMinMax)
      return;
    break;
  case AtomicRMWInst::Or:
    // InstCombine canonicalises all operations that change nothing to this one,
    // even minimum and maximum.
    if (HasMinMax && match(Atomic.getValOperand(), PatternMatch::m_Zero())) {
      Atomic.setOperation(AtomicRMWInst::UMax);
      return;
    }
    break;
  default:
    break;
  }
  expandAtomicRMWToCmpXchg(&Atomic, createCompareExchange);
}

/// Expands a load to a cmpxchg of 0 with 0, which never changes memory. Normal
/// loads of 64 bits aren't atomic.
static void expandLoad(LoadInst &Load) {
  IRBuilder<> B(&Load);
  Value *Zero = Constant::getNullValue(Load.getType()), *IsDone, *Found;
  createCompareExchange(B, Load.getPointerOperand(), Zero, Zero,
                        Load.getAlign(), Load.getOrdering(),
                        Load.getSyncScopeID(), IsDone, Found);
  Load.replaceAllUsesWith(Found);
  Load.eraseFromParent();
}

/// Expands a store to an exchange. Normal stores of 64 bits aren't atomic.
/// InstCombine also creates atomic stores, from exchanges with an unused
/// result.
static void expandStore(StoreInst &Store) {
  IRBuilder<>(&Store).CreateAtomicRMW(
      AtomicRMWInst::Xchg, Store.getPointerOperand(), Store.getValueOperand(),
      Store.getAlign(), Store.getOrdering(), Store.getSyncScopeID());
  Store.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Atomics on buffers
//===----------------------------------------------------------------------===//

namespace {

/// Argument 3 of the intrinsic.
enum Operation : unsigned {
  Add = 3,
  Exchange = 5,
  CompareExchange = 6,
  And = 7,
  Or = 8,
  Xor = 9,
  Min = 10,
  Max = 11
};

class BufferAtomic {
public:
  explicit BufferAtomic(CallInst &Call)
      : Call(Call), B(&Call),
        Attributes(
            cast<ConstantInt>(Call.getArgOperand(atomic64_op_uav::Attributes))
                ->getZExtValue()),
        Kind(cast<ConstantInt>(Call.getArgOperand(atomic64_op_uav::Operation))
                 ->getZExtValue()),
        Address(Call.getArgOperand(atomic64_op_uav::Coordinates)) {}

  void expand(bool DoubleIndex, bool HasMinMax);

private:
  static constexpr uint32_t IsSigned = MemoryImageAttributes::IsSigned.mask();
  bool isAddressedByElement() const {
    return MemoryImageAttributes::Buffer.get(Attributes) == RawBuffer;
  }
  bool isNative(bool HasMinMax) const;
  Value *readMemory();
  Value *combine(Value *Old);
  /// Calls the form of the intrinsic that the GPU has, with two words for 64
  /// bits.
  Value *callNative(unsigned Operation, Value *New, Value *Old);

  CallInst &Call;
  IRBuilder<> B;
  uint32_t Attributes;
  unsigned Kind;
  /// The index of the element, before it is doubled.
  Value *Address;
};

} // namespace

bool BufferAtomic::isNative(bool HasMinMax) const {
  switch (Kind) {
  case Exchange:
  case CompareExchange:
    return true;
  case 1: // Increment and decrement within a range.
  case 2:
  case Min:
  case Max:
    return HasMinMax;
  default:
    return false;
  }
}

Value *BufferAtomic::readMemory() {
  auto *Words = FixedVectorType::get(B.getInt32Ty(), 4);
  CallInst *Load = B.CreateCall(
      KGPU::getDeclaration(Call.getModule(), Intrinsic::kgpu_load_uav,
                           {Words, Address->getType()}),
      {B.getInt32(Attributes & ~IsSigned),
       Call.getArgOperand(atomic64_op_uav::Base),
       Call.getArgOperand(atomic64_op_uav::Slot), Address});
  SmallVector<KGPU::ResourceUsage, 1> Usages;
  if (!KGPU::ResourceUsage::getFromMetadata(Call, Usages))
    Usages.emplace_back();
  KCLC_ASSERT(Usages.size() == 1 && "Expects one resource usage");
  Usages[0].Words[KGPU::ResourceUsage::EmulatedAtomicWord] = 1;
  KGPU::ResourceUsage::setMetadata(*Load, Usages);
  return B.CreateBitCast(B.CreateShuffleVector(Load, {0, 1}), B.getInt64Ty());
}

Value *BufferAtomic::combine(Value *Old) {
  Value *New = Call.getArgOperand(atomic64_op_uav::New);
  auto call = [&](unsigned Id) {
    return B.CreateCall(
        KGPU::getDeclaration(Call.getModule(), Id, New->getType()), {Old, New});
  };
  switch (Kind) {
  case Add:
    return B.CreateAdd(Old, New);
  case And:
    return B.CreateAnd(Old, New);
  case Or:
    return B.CreateOr(Old, New);
  case Xor:
    return B.CreateXor(Old, New);
  case Min:
    return call(Attributes & IsSigned ? Intrinsic::kgpu_imin
                                      : Intrinsic::kgpu_umin);
  case Max:
    return call(Attributes & IsSigned ? Intrinsic::kgpu_imax
                                      : Intrinsic::kgpu_umax);
  default:
    KCLC_UNREACHABLE("Invalid or unsupported atomic opcode.");
  }
}

Value *BufferAtomic::callNative(unsigned Operation, Value *New, Value *Old) {
  Value *Index = Call.getArgOperand(atomic64_op_uav::Coordinates);
  Type *Pair = FixedVectorType::get(B.getInt32Ty(), 2);
  Value *Result = B.CreateCall(
      KGPU::getDeclaration(Call.getModule(), Intrinsic::kgpu_atomic64_op_uav,
                           {Pair, Index->getType()}),
      {Call.getArgOperand(atomic64_op_uav::Attributes),
       Call.getArgOperand(atomic64_op_uav::Base),
       Call.getArgOperand(atomic64_op_uav::Slot), B.getInt32(Operation), Index,
       B.CreateBitCast(New, Pair), B.CreateBitCast(Old, Pair),
       Call.getArgOperand(atomic64_op_uav::Order)});
  cast<CallInst>(Result)->copyMetadata(Call);
  return B.CreateBitCast(Result, B.getInt64Ty());
}

void BufferAtomic::expand(bool DoubleIndex, bool HasMinMax) {
  if (DoubleIndex && isAddressedByElement() &&
      getTargetFeatures().getWorkarounds().DoubledAtomicIndex())
    Call.setArgOperand(atomic64_op_uav::Coordinates, B.CreateShl(Address, 1));

  Value *Result;
  if (isNative(HasMinMax)) {
    Result = callNative(Kind, Call.getArgOperand(atomic64_op_uav::New),
                        Call.getArgOperand(atomic64_op_uav::Expected));
  } else {
    Value *First = readMemory();
    BasicBlock *Head = Call.getParent();
    BasicBlock *Loop = SplitBlock(Head, &Call);
    BasicBlock *Exit = SplitBlock(Loop, &Call);
    Loop->getTerminator()->eraseFromParent();
    B.SetInsertPoint(Loop);
    PHINode *Old = B.CreatePHI(B.getInt64Ty(), 2);
    Result = callNative(CompareExchange, combine(Old), Old);
    B.CreateCondBr(B.CreateICmpEQ(Result, Old), Exit, Loop);
    Old->addIncoming(First, Head);
    Old->addIncoming(Result, Loop);
  }
  Call.replaceAllUsesWith(Result);
  Call.eraseFromParent();
}

void KGPU::expandAtomic64(Instruction &Atomic, bool DoubleIndex,
                          bool UseNativeMinMax) {
  bool HasMinMax =
      UseNativeMinMax && getTargetFeatureFlag(KF_SUPPORTS_INT64_OPERATIONS);
  if (auto *RMW = dyn_cast<AtomicRMWInst>(&Atomic))
    expandInstruction(*RMW, HasMinMax);
  else if (auto *Load = dyn_cast<LoadInst>(&Atomic))
    expandLoad(*Load);
  else if (auto *Store = dyn_cast<StoreInst>(&Atomic))
    expandStore(*Store);
  else if (getIntrinsicID(Atomic) == Intrinsic::kgpu_atomic64_op_uav)
    BufferAtomic(cast<CallInst>(Atomic)).expand(DoubleIndex, HasMinMax);
  else
    KCLC_ASSERT(isa<AtomicCmpXchgInst>(Atomic) && "Unsupported atomic op.");
}
