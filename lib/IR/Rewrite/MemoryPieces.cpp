//===- MemoryPieces.cpp - Split unaligned memory accesses -----------------===//

#include "IR/Rewrite/MemoryPieces.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {
/// The part of a value that one access loads or stores.
struct Piece {
  unsigned Offset, Bytes;
  Align Alignment;
};
} // namespace

static SmallVector<Piece, 8> getPieces(const Instruction &I, Type *T,
                                       Align Alignment) {
  SmallVector<Piece, 8> Result;
  const unsigned Bytes = I.getModule()->getDataLayout().getTypeStoreSize(T);
  for (unsigned Offset = 0; Offset != Bytes; Offset += Result.back().Bytes) {
    const Align Here = commonAlignment(Alignment, Offset);
    Result.push_back({Offset,
                      unsigned(std::min<uint64_t>(
                          {4, Here.value(), PowerOf2Floor(Bytes - Offset)})),
                      Here});
  }
  return Result;
}

static Value *getPointer(IRBuilderBase &B, Value *Base, const Piece &P) {
  const unsigned Space = Base->getType()->getPointerAddressSpace();
  Value *Byte = B.CreateConstInBoundsGEP1_32(
      B.getInt8Ty(), B.CreateBitCast(Base, B.getInt8PtrTy(Space)), P.Offset);
  return B.CreateBitCast(Byte, B.getIntNTy(8 * P.Bytes)->getPointerTo(Space));
}

SmallVector<Value *, 4> KGPU::loadInPieces(IRBuilderBase &B, LoadInst &Load,
                                           IntegerType &Word) {
  const unsigned Width = Word.getBitWidth();
  SmallVector<Value *, 4> Words;
  for (const Piece &P : getPieces(Load, Load.getType(), Load.getAlign())) {
    Value *Part = B.CreateZExt(
        B.CreateAlignedLoad(B.getIntNTy(8 * P.Bytes),
                            getPointer(B, Load.getPointerOperand(), P),
                            P.Alignment, Load.isVolatile()),
        &Word);
    if (const unsigned Shift = 8 * P.Offset % Width)
      Words.back() = B.CreateOr(Words.back(), B.CreateShl(Part, Shift));
    else
      Words.push_back(Part);
  }
  return Words;
}

void KGPU::storeInPieces(IRBuilderBase &B, StoreInst &Store,
                         ArrayRef<Value *> Words) {
  const unsigned Width = Words[0]->getType()->getIntegerBitWidth();
  for (const Piece &P :
       getPieces(Store, Store.getValueOperand()->getType(), Store.getAlign())) {
    Value *Part = B.CreateTrunc(
        B.CreateLShr(Words[8 * P.Offset / Width], 8 * P.Offset % Width),
        B.getIntNTy(8 * P.Bytes));
    B.CreateAlignedStore(Part, getPointer(B, Store.getPointerOperand(), P),
                         P.Alignment, Store.isVolatile());
  }
}
