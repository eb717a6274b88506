//===- ImageBuiltins.cpp - Lower image reads, writes and queries ----------===//

#include "Builtins/ImageCall.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinElement;

static Constant *makeDescriptor(const BuiltinCall &C,
                                const clang::BuiltinTypeCode &Data,
                                unsigned Flags = 0) {
  return makeImageDescriptor(C, getImageKind(C),
                             getAccessFlag(C) | getElementFlag(Data) | Flags);
}

static Value *emitImageRead(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  const bool HasSampler =
      C.Function.getParamType(1).Element == BuiltinElement::Sampler;
  Value *Sampler = HasSampler ? getSampler(C, 1) : B.getInt32(0);
  Value *Coordinate = toVector(C, C.arg(1 + HasSampler));
  const ArrayRef<Value *> LevelOrGradients = C.Args.drop_front(2 + HasSampler);
  Value *None = Constant::getNullValue(getVectorType(B.getFloatTy()));
  Value *LevelOrX =
            LevelOrGradients.empty() ? None : toVector(C, LevelOrGradients[0]),
        *Y = LevelOrGradients.size() < 2 ? None
                                         : toVector(C, LevelOrGradients[1]);
  const unsigned Flags = LevelOrGradients.empty()       ? 0
                         : LevelOrGradients.size() == 1 ? ImageExplicitLevel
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
  return storeToImage(C, toVector(C, C.arg(1)), toVector(C, C.arg(2), 4),
                      makeDescriptor(C, C.Function.getParamType(2)));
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
