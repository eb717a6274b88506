//===- ImageFilters.cpp - Lower gathers, filters and convolutions ---------===//
//
// Lowers intrinsics of kernels that compute with several texels to instructions
// of the texture unit: gathers of one component from four texels, filters,
// convolutions and matrix products. The new calls have the slots of the images
// and the sampler instead of the kernel's arguments.
//
//===----------------------------------------------------------------------===//

#include "Support/Recovery.h"
#include "Transforms/Images/ImageLowering.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Operations of the texture processor, argument 5 of llvm.kgpu.texture.img.
/// Lower values are operations of llvm.kgpu.img, which are passed on.
enum ProcessingMode : unsigned { Convolution = 4, MatrixProduct = 5 };

Value *KGPU::lowerGather(ImageCallLowering &L) {
  Constant *Resources =
      L.getTextureSlots(L.Call.getArgOperand(gather4x::Image),
                        L.Call.getArgOperand(gather4x::Sampler));
  if (!Resources)
    return nullptr;
  IRBuilder<> &B = L.B;
  Value *Coordinate = L.Call.getArgOperand(gather4x::Coordinates);
  const uint64_t Word = TextureAttributes::encode(
      ImageDescriptor::get(L.Call.getArgOperand(gather4x::Descriptor)),
      L.IsBindless);
  return L.call(Intrinsic::kgpu_gather_4x,
                {L.Call.getType(), Coordinate->getType(), B.getInt32Ty()},
                {L.getAttributes(Word), B.getInt32(0), B.getInt32(0), Resources,
                 L.Call.getArgOperand(gather4x::Component), Coordinate,
                 B.getInt32(0)});
}

static Value *process(ImageCallLowering &L, const ImageDescriptor &Image,
                      Constant *Resources, Value *Mode, Value *First,
                      Value *Second) {
  if (!Resources)
    return nullptr;
  IRBuilder<> &B = L.B;
  const uint64_t Word = TextureAttributes::encode(Image, L.IsBindless);
  return L.call(Intrinsic::kgpu_texture_img,
                {L.Call.getType(), Resources->getType(), First->getType(),
                 Second->getType()},
                {L.getAttributes(Word), B.getInt32(0), B.getInt32(0),
                 B.getInt32(0), Resources, Mode, First, Second});
}

Value *KGPU::lowerFilter(ImageCallLowering &L) {
  auto Operand = [&](unsigned I) { return L.Call.getArgOperand(I); };
  return process(L, ImageDescriptor::get(Operand(img::Descriptor)),
                 L.getTextureSlots(Operand(img::Image), Operand(img::Sampler),
                                   Operand(img::Second)),
                 Operand(img::Operation), Operand(img::Coordinates),
                 Operand(img::Block));
}

Value *KGPU::lowerAccelerator(ImageCallLowering &L) {
  auto Operand = [&](unsigned I) { return L.Call.getArgOperand(I); };
  const unsigned Id = getIntrinsicID(L.Call);
  const bool IsConvolution =
      Id == Intrinsic::kgpu_accl_conv_f || Id == Intrinsic::kgpu_accl_conv_h;
  return process(L, {Image2d, 0},
                 L.getTextureSlots(Operand(0), Operand(4), Operand(2)),
                 L.B.getInt32(IsConvolution ? Convolution : MatrixProduct),
                 Operand(1), Operand(3));
}
