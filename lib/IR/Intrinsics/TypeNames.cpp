//===- TypeNames.cpp - Mangled names of IR types --------------------------===//

#include "IR/Intrinsics/TypeNames.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/DerivedTypes.h"

using namespace llvm;

std::string KGPU::getValueTypeName(const Type &T) {
  switch (T.getTypeID()) {
  case Type::IntegerTyID:
    return "i" + utostr(T.getIntegerBitWidth());
  case Type::PPC_FP128TyID:
    return "ppcf128";
  case Type::HalfTyID:
  case Type::FloatTyID:
  case Type::DoubleTyID:
  case Type::X86_FP80TyID:
  case Type::FP128TyID:
    return "f" + utostr(T.getPrimitiveSizeInBits());
  case Type::FixedVectorTyID: {
    auto &Vector = cast<FixedVectorType>(T);
    return "v" + utostr(Vector.getNumElements()) +
           getValueTypeName(*Vector.getElementType());
  }
  case Type::ArrayTyID: {
    const Type &Element = *T.getArrayElementType();
    if (Element.isIntegerTy())
      return getValueTypeName(Element);
    return Element.isFloatingPointTy()
               ? "f" + utostr(Element.getPrimitiveSizeInBits())
               : "ch";
  }
  case Type::PointerTyID:
    return "ptr";
  case Type::X86_MMXTyID:
    return "x86mmx";
  case Type::VoidTyID:
    return "isVoid";
  default:
    return "ch";
  }
}

std::string KGPU::getOverloadSuffix(const Type &T) {
  if (!T.isPointerTy())
    return getValueTypeName(T);
  return "p" + utostr(T.getPointerAddressSpace()) +
         getValueTypeName(*T.getPointerElementType());
}
