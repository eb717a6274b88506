//===- ImageCall.cpp - Helpers to lower image functions -------------------===//

#include "Builtins/ImageCall.h"
#include "IR/AddressSpaces.h"
#include "Support/Recovery.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinElement;

ImageKind KGPU::getImageKind(const BuiltinCall &C, unsigned I) {
  switch (C.Function.getParamType(I).Element) {
#define IMAGE(KIND)                                                            \
  case BuiltinElement::OCL##KIND##RO:                                          \
  case BuiltinElement::OCL##KIND##WO:                                          \
  case BuiltinElement::OCL##KIND##RW:                                          \
    return KIND;
    IMAGE(Image1d)
    IMAGE(Image1dArray)
    IMAGE(Image1dBuffer)
    IMAGE(Image2d)
    IMAGE(Image2dArray)
    IMAGE(Image3d)
    IMAGE(Image2dDepth)
    IMAGE(Image2dArrayDepth)
#undef IMAGE
  default:
    KCLC_UNREACHABLE("type of an image");
  }
}

unsigned KGPU::getAccessFlag(const BuiltinCall &C, unsigned I) {
  switch (C.Function.getParamType(I).Element) {
#define IMAGE_WRITE_TYPE(TYPE, ID, EXTENSION) case BuiltinElement::ID##WO:
#define IMAGE_READ_WRITE_TYPE(TYPE, ID, EXTENSION) case BuiltinElement::ID##RW:
#define IMAGE_READ_TYPE(TYPE, ID, EXTENSION)
#include "clang/Basic/OpenCLImageTypes.def"
    return ImageWritable;
  default:
    return ImageReadOnly;
  }
}

unsigned KGPU::getElementFlag(const clang::BuiltinTypeCode &Data) {
  switch (Data.Element) {
  case BuiltinElement::Float:
    return ImageFloat;
  case BuiltinElement::Int:
    return ImageInt;
  case BuiltinElement::Uint:
    return ImageUint;
  case BuiltinElement::Half:
    return ImageHalf;
  default:
    KCLC_UNREACHABLE("element type of an image");
  }
}

Constant *KGPU::makeImageDescriptor(const BuiltinCall &C, ImageKind Kind,
                                    unsigned Flags) {
  return ImageDescriptor{Kind, Flags}.getConstant(C.B.getContext());
}

Value *KGPU::getImage(const BuiltinCall &C, unsigned I) {
  return C.B.CreateBitCast(C.arg(I), C.B.getInt8PtrTy(GLOBAL_ADDR_SPACE));
}

Value *KGPU::getSampler(const BuiltinCall &C, unsigned I) {
  // The front end represents samplers as pointers, constant ones as inttoptr.
  Value *Setting;
  return match(C.arg(I),
               PatternMatch::m_IntToPtr(PatternMatch::m_Value(Setting)))
             ? Setting
             : C.B.CreatePtrToInt(C.arg(I), C.B.getInt32Ty());
}

FixedVectorType *KGPU::getVectorType(Type *T, unsigned Width) {
  return T->isVectorTy() ? cast<FixedVectorType>(T)
                         : FixedVectorType::get(T, Width);
}

Value *KGPU::toVector(const BuiltinCall &C, Value *V, unsigned Width) {
  return V->getType()->isVectorTy()
             ? V
             : C.B.CreateInsertElement(
                   PoisonValue::get(getVectorType(V->getType(), Width)), V,
                   uint64_t(0));
}

Value *KGPU::fromVector(const BuiltinCall &C, Value *V) {
  return C.ResultType->isVectorTy() ? V
                                    : C.B.CreateExtractElement(V, uint64_t(0));
}

Value *KGPU::storeToImage(const BuiltinCall &C, Value *Coordinate, Value *Data,
                          Constant *Descriptor) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C);
  return C.call(Intrinsic::kgpu_image_store,
                {Image->getType(), Coordinate->getType(), Data->getType()},
                {Image, Coordinate, B.getInt32(0), Data, Descriptor,
                 B.getInt32(-1), B.getInt32(0)});
}
