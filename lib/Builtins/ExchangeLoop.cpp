//===- ExchangeLoop.cpp - Atomic updates without an instruction -----------===//

#include "Builtins/ExchangeLoop.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace {

/// An object of 8 or 16 bits within the 32 bits that are exchanged at a time.
/// Others are words themselves.
class PartOfWord {
public:
  PartOfWord(IRBuilder<> &B, Value *Object, Type *Data);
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

PartOfWord::PartOfWord(IRBuilder<> &B, Value *Object, Type *Data)
    : B(B), Data(Data), Bits(B.getIntNTy(Data->getPrimitiveSizeInBits())),
      Pointer(Object) {
  const unsigned Space = Object->getType()->getPointerAddressSpace();
  if (Data->getPrimitiveSizeInBits() < 32) {
    Value *Place = B.CreateAnd(B.CreatePtrToInt(Object, B.getInt32Ty()), 3);
    Shift = B.CreateShl(Place, 3);
    // Going back from the object keeps what is known of the pointer.
    Value *Bytes = B.CreateBitCast(Object, B.getInt8PtrTy(Space));
    Pointer = B.CreateGEP(B.getInt8Ty(), Bytes, B.CreateNeg(Place));
  }
  Pointer = B.CreateBitCast(Pointer, getWordType()->getPointerTo(Space));
}

Value *PartOfWord::extract(Value *Word) const {
  if (Shift)
    Word = B.CreateTrunc(B.CreateLShr(Word, Shift), Bits);
  return B.CreateBitCast(Word, Data);
}

Value *PartOfWord::insert(Value *Word, Value *New) const {
  New = B.CreateBitCast(New, Bits);
  if (!Shift)
    return New;
  Value *Others = B.CreateNot(B.CreateShl(
      B.getInt32((1u << Bits->getPrimitiveSizeInBits()) - 1), Shift));
  return B.CreateOr(B.CreateAnd(Word, Others),
                    B.CreateShl(B.CreateZExt(New, B.getInt32Ty()), Shift));
}

Value *KGPU::exchangeInLoop(IRBuilder<> &B, Value *Object, Type *Data,
                            AtomicOrdering Order, SyncScope::ID Scope,
                            function_ref<Value *(Value *Old)> Update) {
  const PartOfWord Part(B, Object, Data);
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
