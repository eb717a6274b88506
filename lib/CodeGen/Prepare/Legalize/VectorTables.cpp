//===- VectorTables.cpp - Put indexed constant vectors into tables --------===//

#include "CodeGen/Prepare/Legalize/VectorTables.h"
#include "Chip/ProgramKind.h"
#include "IR/AddressSpaces.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// The elements of \p Vector as words of \p Width bits. Empty if an element is
/// neither an integer nor a floating-point constant.
static SmallVector<Constant *, 64> getWords(const Constant &Vector,
                                            unsigned Width) {
  const auto *Ty = cast<FixedVectorType>(Vector.getType());
  const unsigned Bits = Ty->getScalarSizeInBits();
  SmallVector<Constant *, 64> Words;
  for (unsigned N = 0; N != Ty->getNumElements(); ++N) {
    const Constant *Element = Vector.getAggregateElement(N);
    APInt Number(Bits, 0);
    if (const auto *Integer = dyn_cast_or_null<ConstantInt>(Element))
      Number = Integer->getValue();
    else if (const auto *Float = dyn_cast_or_null<ConstantFP>(Element))
      Number = Float->getValueAPF().bitcastToAPInt();
    else if (!isa_and_nonnull<UndefValue>(Element))
      return {};
    for (unsigned First = 0; First < Bits; First += Width)
      Words.push_back(ConstantInt::get(Vector.getContext(),
                                       Number.lshr(First).zextOrTrunc(Width)));
  }
  return Words;
}

Value *KGPU::VectorTables::read(IRBuilder<> &B, Constant &Vector,
                                Value &Index) {
  Module &M = *B.GetInsertBlock()->getModule();
  const bool IsKernel = ProgramKind(M).isKernel();
  // Shaders have no half constant registers.
  const unsigned Bits = Vector.getType()->getScalarSizeInBits(),
                 Width = Bits <= 16 && IsKernel ? 16 : 32;
  Type *Word = B.getIntNTy(Width);
  GlobalVariable *&Table = Tables[&Vector];
  if (!Table) {
    const auto Words = getWords(Vector, Width);
    if (Words.empty())
      return nullptr;
    auto *Ty = ArrayType::get(Word, Words.size());
    Table = new GlobalVariable(
        M, Ty, /*isConstant=*/true, GlobalValue::InternalLinkage,
        ConstantArray::get(Ty, Words), "vector", nullptr,
        GlobalValue::NotThreadLocal,
        IsKernel ? CONSTANT_ADDR_SPACE : PRIVATE_ADDR_SPACE);
  }

  const unsigned WordsPerElement = divideCeil(Bits, Width);
  Value *FirstWord = B.CreateMul(B.CreateZExtOrTrunc(&Index, B.getInt32Ty()),
                                 B.getInt32(WordsPerElement));
  Type *Integer = B.getIntNTy(Bits);
  Value *Element = Constant::getNullValue(Integer);
  for (unsigned N = 0; N != WordsPerElement; ++N) {
    Value *Part = B.CreateLoad(
        Word, B.CreateInBoundsGEP(
                  Table->getValueType(), Table,
                  {B.getInt32(0), B.CreateAdd(FirstWord, B.getInt32(N))}));
    Part = B.CreateShl(B.CreateZExtOrTrunc(Part, Integer), N * Width);
    Element = B.CreateOr(Part, Element);
  }
  return B.CreateBitCast(Element, Vector.getType()->getScalarType());
}
