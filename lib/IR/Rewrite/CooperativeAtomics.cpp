//===- CooperativeAtomics.cpp - One atomic for a whole wave ---------------===//

#include "IR/Rewrite/CooperativeAtomics.h"
#include "IR/AddressSpaces.h"
#include "IR/AtomicScope.h"
#include "IR/KGPUIntrinsics.h"
#include "IR/Rewrite/Atomic64.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace {

class CooperativeAtomic {
public:
  CooperativeAtomic(Instruction &Atomic, bool IsIncrement, unsigned WaveSize)
      : Atomic(Atomic), IsIncrement(IsIncrement), B(&Atomic),
        M(Atomic.getModule()), Type(Atomic.getType()),
        NumWords(divideCeil(WaveSize, 32)) {}

  void replace();

private:
  CallInst *call(unsigned Id, ArrayRef<llvm::Type *> Overloads,
                 ArrayRef<Value *> Arguments) {
    return B.CreateCall(KGPU::getDeclaration(M, Id, Overloads), Arguments);
  }
  Value *countBits(Value *Word, Value *Others);
  void countLanes();
  Instruction *createAtomic(Value *Count);
  void publish(Value *Old);
  Value *readPublished();
  Value *countLanesBelow();

  Instruction &Atomic;
  bool IsIncrement;
  IRBuilder<> B;
  Module *M;
  llvm::Type *Type;
  /// The active lanes, 32 in a word.
  unsigned NumWords;
  Value *Words[4];
  /// Active lanes up to the end of each word, in 16 bits.
  Value *Counts[4];
  /// Registers that all lanes read, one for each 32 bits of the old value.
  SmallVector<Value *, 2> Shared;
};

} // namespace

// The GPU counts bits in 16-bit registers and adds three values at once.
Value *CooperativeAtomic::countBits(Value *Word, Value *Others) {
  llvm::Type *I16 = B.getInt16Ty();
  auto Count = [&](Value *Half) {
    return B.CreateUnaryIntrinsic(Intrinsic::ctpop, B.CreateTrunc(Half, I16));
  };
  Value *Low = Count(Word), *High = Count(B.CreateLShr(Word, 16));
  return Others ? call(Intrinsic::kgpu_sad, I16,
                       {Low, High, Others, B.getInt32(0)})
                : B.CreateAdd(Low, High);
}

void CooperativeAtomic::countLanes() {
  Value *Mask = call(Intrinsic::kgpu_subgroup_get_active_mask,
                     FixedVectorType::get(B.getInt32Ty(), 4), {});
  for (unsigned W = 0; W != NumWords; ++W) {
    Words[W] = B.CreateExtractElement(Mask, W);
    Counts[W] = countBits(Words[W], W ? Counts[W - 1] : nullptr);
  }
}

Instruction *CooperativeAtomic::createAtomic(Value *Count) {
  if (auto *RMW = dyn_cast<AtomicRMWInst>(&Atomic))
    return B.CreateAtomicRMW(
        IsIncrement ? AtomicRMWInst::Add : AtomicRMWInst::Sub,
        RMW->getPointerOperand(), Count, RMW->getAlign(),
        AtomicOrdering::Monotonic,
        KGPU::getSyncScopeID(M->getContext(), KGPU::getSynchScope(Atomic),
                             MemoryTypeSubgroup));
  constexpr unsigned OperationArgument = 3, ValueArgument = 5, Add = 3;
  auto *New = cast<CallInst>(B.Insert(Atomic.clone()));
  New->setArgOperand(OperationArgument, B.getInt32(Add));
  New->setArgOperand(ValueArgument, IsIncrement ? Count : B.CreateNeg(Count));
  return New;
}

void CooperativeAtomic::publish(Value *Old) {
  for (unsigned P = 0; P != Shared.size(); ++P) {
    Value *Part = B.CreateTrunc(B.CreateLShr(Old, 32 * P), B.getInt32Ty());
    call(Intrinsic::kgpu_iwrite_temp_regs,
         {Shared[P]->getType(), B.getInt32Ty()},
         {Shared[P], Part, B.getInt32(0), B.getInt32(1)});
  }
}

Value *CooperativeAtomic::readPublished() {
  Value *Old = ConstantInt::get(Type, 0);
  for (unsigned P = 0; P != Shared.size(); ++P) {
    Value *Part = call(Intrinsic::kgpu_iread_temp_regs,
                       {B.getInt32Ty(), Shared[P]->getType()},
                       {Shared[P], B.getInt32(0), B.getInt32(1)});
    Old = B.CreateOr(Old, B.CreateShl(B.CreateZExt(Part, Type), 32 * P));
  }
  return Old;
}

Value *CooperativeAtomic::countLanesBelow() {
  Value *Lane = call(Intrinsic::kgpu_get_fiber_id, {}, {});
  Value *Word = Words[0], *Before = NumWords > 1 ? B.getInt16(0) : nullptr;
  for (unsigned W = 1; W != NumWords; ++W) {
    Value *IsHere = B.CreateICmpUGE(Lane, B.getInt32(32 * W));
    Word = B.CreateSelect(IsHere, Words[W], Word);
    Before = B.CreateSelect(IsHere, Counts[W - 1], Before);
  }
  Value *Below = call(Intrinsic::kgpu_mgen, {}, {Lane, B.getInt32(0)});
  return B.CreateZExt(countBits(B.CreateAnd(Word, Below), Before), Type);
}

void CooperativeAtomic::replace() {
  bool IsUsed = !Atomic.use_empty();
  if (IsUsed)
    for (unsigned P = 0; P != Type->getIntegerBitWidth() / 32; ++P)
      Shared.push_back(
          call(Intrinsic::kgpu_alloc_temp_regs,
               B.getInt32Ty()->getPointerTo(UNIFORM_REGISTER_ADDR_SPACE),
               {B.getInt32(2), B.getInt32(1), B.getInt64(0)}));
  countLanes();
  Value *Total = B.CreateZExt(Counts[NumWords - 1], Type);
  Value *IsElected = call(Intrinsic::kgpu_getone, {}, {});

  B.SetInsertPoint(SplitBlockAndInsertIfThen(IsElected, &Atomic, false));
  Instruction *Single = createAtomic(Total);
  if (IsUsed)
    publish(Single);
  if (Type->isIntegerTy(64))
    KGPU::expandAtomic64(*Single, /*DoubleIndex=*/false,
                         /*UseNativeMinMax=*/false);

  if (IsUsed) {
    B.SetInsertPoint(&Atomic);
    Value *Old = readPublished(), *Below = countLanesBelow();
    Atomic.replaceAllUsesWith(IsIncrement ? B.CreateAdd(Old, Below)
                                          : B.CreateSub(Old, Below));
  }
  Atomic.eraseFromParent();
}

void KGPU::insertCooperativeAtomicIncDecUniform(Instruction &Atomic,
                                                bool IsIncrement,
                                                unsigned WaveSize) {
  KCLC_ASSERT(WaveSize > 0 && WaveSize <= 128 &&
              "we assume wave size is a positive integer no greater than 128");
  CooperativeAtomic(Atomic, IsIncrement, WaveSize).replace();
}
