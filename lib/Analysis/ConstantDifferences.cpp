//===- ConstantDifferences.cpp - Values that differ by a constant ---------===//

#include "Analysis/ConstantDifferences.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DataLayout.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Mixes the bits of \p X, as the finalizer of a hash.
static uint64_t mixBits(uint64_t X) {
  X = (X ^ X >> 30) * 0xBF58476D1CE4E5B9;
  X = (X ^ X >> 27) * 0x94D049BB133111EB;
  return X ^ X >> 31;
}

LinearForm ConstantDifferences::makeUnknown() {
  return {mixBits(++NumUnknown * 0x9E3779B97F4A7C15), 0};
}

void ConstantDifferences::add(const BasicBlock &BB) {
  for (const Instruction &I : BB)
    if (!I.getType()->isVoidTy())
      get(I);
}

LinearForm ConstantDifferences::get(const Value &V) {
  if (const auto *Number = dyn_cast<ConstantInt>(&V))
    return {0, Number->getBitWidth() > 64
                   ? Number->getValue().trunc(64).getZExtValue()
                   : uint64_t(Number->getSExtValue())};
  const auto [It, IsNew] = Known.try_emplace(&V);
  if (!IsNew)
    return It->second;
  const LinearForm Form = isa<Operator>(V) && !V.getType()->isVectorTy()
                              ? compute(cast<User>(V))
                              : makeUnknown();
  return Known[&V] = Form;
}

LinearForm ConstantDifferences::compute(const User &Operation) {
  const auto Get = [&](unsigned I) { return get(*Operation.getOperand(I)); };
  switch (Operator::getOpcode(&Operation)) {
  case Instruction::Add:
  case Instruction::Or: // Assumes operands without common bits.
    return Get(0) + Get(1);
  case Instruction::Sub:
    return Get(0) - Get(1);
  case Instruction::Mul:
    return Get(0) * Get(1);
  case Instruction::Shl:
    if (const auto *Bits = dyn_cast<ConstantInt>(Operation.getOperand(1));
        Bits && Bits->getValue().ult(64))
      return Get(0) * LinearForm{0, uint64_t(1) << Bits->getZExtValue()};
    return combine(Operation);
  case Instruction::Trunc:
  case Instruction::ZExt:
  case Instruction::SExt:
  case Instruction::PtrToInt:
  case Instruction::IntToPtr:
  case Instruction::BitCast:
  case Instruction::AddrSpaceCast:
    return Get(0);
  case Instruction::GetElementPtr:
    return computeAddress(cast<GEPOperator>(Operation));
  case Instruction::Select: {
    const LinearForm Yes = Get(1), No = Get(2);
    const uint64_t Condition = mixBits(Get(0).getHash());
    return {Condition * (Yes - No).getHash() + No.Variable, No.Constant};
  }
  case Instruction::Load:
  case Instruction::Call:
  case Instruction::PHI:
  case Instruction::Alloca:
    return makeUnknown();
  default:
    return isa<BinaryOperator, CmpInst, ConstantExpr>(Operation)
               ? combine(Operation)
               : makeUnknown();
  }
}

LinearForm ConstantDifferences::combine(const User &Operation) {
  uint64_t Hash = Operator::getOpcode(&Operation);
  if (const auto *Compare = dyn_cast<CmpInst>(&Operation))
    Hash += Compare->getPredicate() << 8;
  // So that opcode + 1 and operand - 1 don't give the same hash.
  Hash = mixBits(Hash);
  for (const Value *Operand : Operation.operand_values())
    Hash = mixBits(Hash + get(*Operand).getHash());
  return {Hash, 0};
}

LinearForm ConstantDifferences::computeAddress(const GEPOperator &Address) {
  LinearForm Sum = get(*Address.getPointerOperand());
  for (auto I = gep_type_begin(Address), E = gep_type_end(Address); I != E;
       ++I) {
    const LinearForm Index = get(*I.getOperand());
    if (StructType *Struct = I.getStructTypeOrNull())
      Sum.Constant +=
          Layout.getStructLayout(Struct)->getElementOffset(Index.Constant);
    else
      Sum = Sum +
            Index * LinearForm{0, Layout.getTypeAllocSize(I.getIndexedType())};
  }
  return Sum;
}
