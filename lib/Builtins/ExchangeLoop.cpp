//===- ExchangeLoop.cpp - Compare-and-swap loops for atomic updates -------===//

#include "Builtins/ExchangeLoop.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace {

/// An object as a part of the word that contains it. Objects of 8 and 16 bits
/// are in an aligned word of 32 bits, larger ones are words themselves.
class Partword {
public:
  Partword(IRBuilder<> &B, Value *Object, Type *Data);
  Type *getWordType() const { return Shift ? B.getInt32Ty() : Bits; }
  Value *getPointer() const { return Pointer; }
  Value *extract(Value *Word) const;
  Value *insert(Value *Word, Value *New) const;

private:
  IRBuilder<> &B;
  Type *Data, *Bits;
  Value *Pointer;
  Value *Shift = nullptr;
};

} // namespace

Partword::Partword(IRBuilder<> &B, Value *Object, Type *Data)
    : B(B), Data(Data), Bits(B.getIntNTy(Data->getPrimitiveSizeInBits())),
      Pointer(Object) {
  const unsigned Space = Object->getType()->getPointerAddressSpace();
  if (Data->getPrimitiveSizeInBits() < 32) {
    Value *ByteOffset =
        B.CreateAnd(B.CreatePtrToInt(Object, B.getInt32Ty()), 3);
    Shift = B.CreateShl(ByteOffset, 3);
    // Unlike a cast from an integer, a GEP preserves the underlying object.
    Value *Bytes = B.CreateBitCast(Object, B.getInt8PtrTy(Space));
    Pointer = B.CreateGEP(B.getInt8Ty(), Bytes, B.CreateNeg(ByteOffset));
  }
  Pointer = B.CreateBitCast(Pointer, getWordType()->getPointerTo(Space));
}

Value *Partword::extract(Value *Word) const {
  if (Shift)
    Word = B.CreateTrunc(B.CreateLShr(Word, Shift), Bits);
  return B.CreateBitCast(Word, Data);
}

Value *Partword::insert(Value *Word, Value *New) const {
  New = B.CreateBitCast(New, Bits);
  if (!Shift)
    return New;
  Value *KeepMask = B.CreateNot(B.CreateShl(
      B.getInt32((1u << Bits->getPrimitiveSizeInBits()) - 1), Shift));
  return B.CreateOr(B.CreateAnd(Word, KeepMask),
                    B.CreateShl(B.CreateZExt(New, B.getInt32Ty()), Shift));
}

Value *KGPU::emitCmpXchgLoop(IRBuilder<> &B, Value *Object, Type *Data,
                             AtomicOrdering Order, SyncScope::ID Scope,
                             function_ref<Value *(Value *Old)> Update) {
  const Partword Part(B, Object, Data);
  const Align Alignment(Part.getWordType()->getPrimitiveSizeInBits() / 8);
  LoadInst *First =
      B.CreateAlignedLoad(Part.getWordType(), Part.getPointer(), Alignment);
  First->setAtomic(AtomicOrdering::Monotonic, Scope);

  Instruction *Next = &*B.GetInsertPoint();
  BasicBlock *Head = Next->getParent(), *Loop = Head->splitBasicBlock(Next),
             *Tail = Loop->splitBasicBlock(Next);
  Loop->getTerminator()->eraseFromParent();
  B.SetInsertPoint(Loop);
  PHINode *Word = B.CreatePHI(Part.getWordType(), 2);
  Value *Old = Part.extract(Word);
  Value *Exchange = B.CreateAtomicCmpXchg(
      Part.getPointer(), Word, Part.insert(Word, Update(Old)), Alignment, Order,
      AtomicCmpXchgInst::getStrongestFailureOrdering(Order), Scope);
  Word->addIncoming(First, Head);
  Word->addIncoming(B.CreateExtractValue(Exchange, 0), Loop);
  B.CreateCondBr(B.CreateExtractValue(Exchange, 1), Tail, Loop);
  B.SetInsertPoint(Next);
  return Old;
}
