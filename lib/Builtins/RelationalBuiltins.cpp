//===- RelationalBuiltins.cpp - Lower comparisons and selections ----------===//
//
// True is 1 in scalar results, but -1 in the elements of vectors.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "IR/Rewrite/BalancedTree.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using namespace llvm::KGPU;

static Value *extendCondition(const BuiltinCall &C, Value *Condition) {
  return C.ResultType->isVectorTy() ? C.B.CreateSExt(Condition, C.ResultType)
                                    : C.B.CreateZExt(Condition, C.ResultType);
}

template <CmpInst::Predicate Predicate>
static Value *emitCompare(const BuiltinCall &C) {
  return extendCondition(C, C.B.CreateFCmp(Predicate, C.arg(0), C.arg(1)));
}

static Constant *getFloat(const BuiltinCall &C, const APFloat &Value) {
  return ConstantFP::get(C.argType(0), Value);
}

static const fltSemantics &getSemantics(const BuiltinCall &C) {
  return C.argType(0)->getScalarType()->getFltSemantics();
}

static Value *emitIsNaN(const BuiltinCall &C) {
  return extendCondition(C, C.B.CreateFCmpUNO(C.arg(0), C.arg(0)));
}

template <CmpInst::Predicate Predicate>
static Value *emitCompareInfinity(const BuiltinCall &C) {
  return extendCondition(
      C, C.B.CreateFCmp(Predicate, C.call(Intrinsic::fabs, C.arg(0)),
                        getFloat(C, APFloat::getInf(getSemantics(C)))));
}

static Value *emitIsNormal(const BuiltinCall &C) {
  Value *Size = C.call(Intrinsic::fabs, C.arg(0));
  Value *IsLarge = C.B.CreateFCmpOGE(
      Size, getFloat(C, APFloat::getSmallestNormalized(getSemantics(C))));
  return extendCondition(
      C,
      C.B.CreateAnd(IsLarge,
                    C.B.CreateFCmpOLT(
                        Size, getFloat(C, APFloat::getInf(getSemantics(C))))));
}

static Value *emitSignBit(const BuiltinCall &C) {
  // Elements of a vector result are as wide as those of the argument.
  Type *Bits = C.ResultType->isVectorTy()
                   ? C.ResultType
                   : C.B.getIntNTy(C.argType(0)->getScalarSizeInBits());
  return extendCondition(C, C.B.CreateICmpSLT(C.B.CreateBitCast(C.arg(0), Bits),
                                              Constant::getNullValue(Bits)));
}

static Value *reduceElements(IRBuilder<> &B, Instruction::BinaryOps Operation,
                             Value *Vector) {
  SmallVector<Value *, 16> Elements;
  const auto *Type = cast<FixedVectorType>(Vector->getType());
  for (unsigned I = 0; I != Type->getNumElements(); ++I)
    Elements.push_back(B.CreateExtractElement(Vector, I));
  return combineAsTree(std::move(Elements), [&](Value *X, Value *Y) {
    return B.CreateBinOp(Operation, X, Y);
  });
}

/// An element is true if its sign bit is set.
template <Instruction::BinaryOps Operation>
static Value *emitAnyAll(const BuiltinCall &C) {
  Value *Result = C.arg(0), *Conditions;
  if (match(Result, m_SExt(m_Value(Conditions))) &&
      Conditions->getType()->isIntOrIntVectorTy(1))
    Result = Conditions;
  if (Result->getType()->isVectorTy())
    Result = reduceElements(C.B, Operation, Result);
  if (!Result->getType()->isIntegerTy(1))
    Result =
        C.B.CreateICmpSLT(Result, Constant::getNullValue(Result->getType()));
  return C.B.CreateZExt(Result, C.ResultType);
}

static Value *emitSelect(const BuiltinCall &C) {
  Value *Zero = Constant::getNullValue(C.argType(2));
  Value *Condition = C.ResultType->isVectorTy()
                         ? C.B.CreateICmpSLT(C.arg(2), Zero)
                         : C.B.CreateICmpNE(C.arg(2), Zero);
  return C.B.CreateSelect(Condition, C.arg(1), C.arg(0));
}

static Value *emitBitSelect(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Type *Bits = C.ResultType->getWithNewType(B.getIntNTy(C.getWidth()));
  Value *Clear = B.CreateBitCast(C.arg(0), Bits),
        *Set = B.CreateBitCast(C.arg(1), Bits),
        *Mask = B.CreateBitCast(C.arg(2), Bits);
  return B.CreateBitCast(
      B.CreateOr(B.CreateAnd(Set, Mask), B.CreateAnd(Clear, B.CreateNot(Mask))),
      C.ResultType);
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getRelationalEmitters() {
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"isequal", emitCompare<CmpInst::FCMP_OEQ>},
      {"isnotequal", emitCompare<CmpInst::FCMP_UNE>},
      {"isgreater", emitCompare<CmpInst::FCMP_OGT>},
      {"isgreaterequal", emitCompare<CmpInst::FCMP_OGE>},
      {"isless", emitCompare<CmpInst::FCMP_OLT>},
      {"islessequal", emitCompare<CmpInst::FCMP_OLE>},
      {"islessgreater", emitCompare<CmpInst::FCMP_ONE>},
      {"isordered", emitCompare<CmpInst::FCMP_ORD>},
      {"isunordered", emitCompare<CmpInst::FCMP_UNO>},
      {"isnan", emitIsNaN},
      {"isinf", emitCompareInfinity<CmpInst::FCMP_OEQ>},
      {"isfinite", emitCompareInfinity<CmpInst::FCMP_OLT>},
      {"isnormal", emitIsNormal},
      {"signbit", emitSignBit},
      {"any", emitAnyAll<Instruction::Or>},
      {"all", emitAnyAll<Instruction::And>},
      {"select", emitSelect},
      {"bitselect", emitBitSelect},
  };
  return Emitters;
}
