//===- ImageBuiltins.cpp - Reads, writes and queries of images ------------===//
//
// Three intrinsics do it all. Coordinates, levels and gradients are vectors,
// those of a single number too. A descriptor tells the kind of the image, and
// flags.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "IR/AddressSpaces.h"
#include "Support/Recovery.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinElement;

namespace {

enum ImageFlags : unsigned {
  ImageFloat = 0x1,
  ImageInt = 0x2,
  ImageUint = 0x4,
  ImageHalf = 0x8,
  ImageReadOnly = 0x40,
  ImageWritable = 0x80,
  ImageExplicitLevel = 0x200,
  ImageGradients = 0x400
};

enum ImageQuery : unsigned {
  QueryWidth = 1,
  QueryHeight,
  QueryDepth,
  QueryDim,
  QueryArraySize,
  QueryChannelOrder,
  QueryChannelDataType,
  QueryNumMipLevels = 9
};

struct ImageType {
  unsigned Kind, AccessFlag;
};

} // namespace

static ImageType getImageType(BuiltinElement Type) {
  switch (Type) {
#define IMAGE(ID, KIND)                                                        \
  case BuiltinElement::OCL##ID##RO:                                            \
    return {KIND, ImageReadOnly};                                              \
  case BuiltinElement::OCL##ID##WO:                                            \
  case BuiltinElement::OCL##ID##RW:                                            \
    return {KIND, ImageWritable};
    IMAGE(Image1d, 1)
    IMAGE(Image1dArray, 2)
    IMAGE(Image1dBuffer, 3)
    IMAGE(Image2d, 6)
    IMAGE(Image2dArray, 7)
    IMAGE(Image3d, 11)
    IMAGE(Image2dDepth, 15)
    IMAGE(Image2dArrayDepth, 16)
#undef IMAGE
  default:
    KCLC_UNREACHABLE("type of an image");
  }
}

static unsigned getElementFlag(const clang::BuiltinTypeCode &Type) {
  switch (Type.Element) {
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

static Constant *makeDescriptor(const BuiltinCall &C,
                                const clang::BuiltinTypeCode &Data,
                                unsigned Flags = 0) {
  const auto [Kind, Access] = getImageType(C.Function.getParamType(0).Element);
  return ConstantDataVector::get(
      C.B.getContext(),
      makeArrayRef<uint32_t>({Kind, Access | getElementFlag(Data) | Flags}));
}

static Value *getImage(const BuiltinCall &C, unsigned I = 0) {
  return C.B.CreateBitCast(C.arg(I), C.B.getInt8PtrTy(GLOBAL_ADDR_SPACE));
}

/// The value behind a sampler, which the front end has as a pointer.
static Value *getSampler(const BuiltinCall &C, unsigned I) {
  Value *Number;
  return match(C.arg(I),
               PatternMatch::m_IntToPtr(PatternMatch::m_Value(Number)))
             ? Number
             : C.B.CreatePtrToInt(C.arg(I), C.B.getInt32Ty());
}

static FixedVectorType *getVectorType(Type *T, unsigned Width = 1) {
  return T->isVectorTy() ? cast<FixedVectorType>(T)
                         : FixedVectorType::get(T, Width);
}

/// \p V itself or as the first element of a vector.
static Value *toVector(const BuiltinCall &C, Value *V, unsigned Width = 1) {
  return V->getType()->isVectorTy()
             ? V
             : C.B.CreateInsertElement(
                   PoisonValue::get(getVectorType(V->getType(), Width)), V,
                   uint64_t(0));
}

/// The result as the program wants it: a scalar is the only element.
static Value *fromVector(const BuiltinCall &C, Value *V) {
  return C.ResultType->isVectorTy() ? V
                                    : C.B.CreateExtractElement(V, uint64_t(0));
}

static Value *emitImageRead(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  const bool HasSampler =
      C.Function.getParamType(1).Element == BuiltinElement::Sampler;
  Value *Sampler = HasSampler ? getSampler(C, 1) : B.getInt32(0);
  Value *Coordinate = toVector(C, C.arg(1 + HasSampler));
  const ArrayRef<Value *> Details = C.Args.drop_front(2 + HasSampler);
  Value *None = Constant::getNullValue(getVectorType(B.getFloatTy()));
  Value *LevelOrX = Details.empty() ? None : toVector(C, Details[0]),
        *Y = Details.size() < 2 ? None : toVector(C, Details[1]);
  const unsigned Flags = Details.empty()       ? 0
                         : Details.size() == 1 ? ImageExplicitLevel
                                               : ImageGradients;

  Value *Image = getImage(C);
  return fromVector(
      C, C.call(Intrinsic::kgpu_opencl_image_load,
                {getVectorType(C.ResultType), Image->getType(),
                 Coordinate->getType(), LevelOrX->getType(), Y->getType()},
                {Image, Coordinate, Sampler,
                 makeDescriptor(C, C.Function.getResultType(), Flags), LevelOrX,
                 Y}));
}

static Value *emitImageWrite(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C), *Coordinate = toVector(C, C.arg(1)),
        *Data = toVector(C, C.arg(2), 4);
  return C.call(Intrinsic::kgpu_image_store,
                {Image->getType(), Coordinate->getType(), Data->getType()},
                {Image, Coordinate, B.getInt32(0), Data,
                 makeDescriptor(C, C.Function.getParamType(2)), B.getInt32(-1),
                 B.getInt32(0)});
}

template <ImageQuery Query> static Value *emitImageQuery(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C);
  return fromVector(
      C, C.call(Intrinsic::kgpu_image_query,
                {getVectorType(C.ResultType), Image->getType()},
                {Image, makeDescriptor(C, C.Function.getResultType()),
                 B.getInt32(Query), B.getInt32(-1), B.getInt32(0)}));
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getImageEmitters() {
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"read_imagef", emitImageRead},
      {"read_imageh", emitImageRead},
      {"read_imagei", emitImageRead},
      {"read_imageui", emitImageRead},
      {"write_imagef", emitImageWrite},
      {"write_imageh", emitImageWrite},
      {"write_imagei", emitImageWrite},
      {"write_imageui", emitImageWrite},
      {"get_image_width", emitImageQuery<QueryWidth>},
      {"get_image_height", emitImageQuery<QueryHeight>},
      {"get_image_depth", emitImageQuery<QueryDepth>},
      {"get_image_dim", emitImageQuery<QueryDim>},
      {"get_image_array_size", emitImageQuery<QueryArraySize>},
      {"get_image_channel_order", emitImageQuery<QueryChannelOrder>},
      {"get_image_channel_data_type", emitImageQuery<QueryChannelDataType>},
      {"get_image_num_mip_levels", emitImageQuery<QueryNumMipLevels>},
  };
  return Emitters;
}
