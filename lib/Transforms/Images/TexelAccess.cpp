//===- TexelAccess.cpp - Reads and writes of texels -----------------------===//

#include "Support/Recovery.h"
#include "Transforms/Images/ImageLowering.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
struct SampleDetails {
  unsigned Mode;  ///< SampleMode, or FetchMode of integer coordinates
  Value *Operand; ///< words, whatever they mean
};
} // namespace

static Value *toWords(IRBuilder<> &B, Value *V) {
  auto *Ty = cast<FixedVectorType>(V->getType());
  return Ty->getNumElements() == 1
             ? B.CreateBitCast(B.CreateExtractElement(V, uint64_t(0)),
                               B.getInt32Ty())
             : B.CreateBitCast(V, FixedVectorType::get(B.getInt32Ty(),
                                                       Ty->getNumElements()));
}

/// The gradients in x and in y in one vector, which has as many elements of
/// each as the image has dimensions.
static Value *joinGradients(IRBuilder<> &B, Value *X, Value *Y,
                            unsigned Dimensions) {
  SmallVector<int, 6> Elements;
  const int Width = cast<FixedVectorType>(X->getType())->getNumElements();
  for (int Start : {0, Width})
    for (int I = 0; I != int(Dimensions); ++I)
      Elements.push_back(Start + I);
  return toWords(B, B.CreateShuffleVector(X, Y, Elements));
}

static SampleDetails getSampleDetails(ImageCallLowering &L,
                                      const ImageDescriptor &Image,
                                      bool HasFloatCoordinates) {
  if (Image.has(ImageExplicitLevel))
    return {HasFloatCoordinates ? unsigned(SampleLevel) : FetchLevel,
            toWords(L.B, L.Call.getArgOperand(opencl_image_load::LevelOrX))};
  if (!Image.has(ImageGradients))
    return {PlainSample, L.B.getInt32(0)};
  KCLC_ASSERT(HasFloatCoordinates &&
              "Gradient with int coords are not supported for sampler");
  return {SampleGradients,
          joinGradients(L.B, L.Call.getArgOperand(opencl_image_load::LevelOrX),
                        L.Call.getArgOperand(opencl_image_load::GradientY),
                        Image.getDimensions())};
}

static Value *sample(ImageCallLowering &L, const ImageDescriptor &Image) {
  Constant *Resources =
      L.getTextureSlots(L.Call.getArgOperand(opencl_image_load::Image),
                        L.Call.getArgOperand(opencl_image_load::Sampler));
  if (!Resources)
    return nullptr;
  IRBuilder<> &B = L.B;
  Value *Coordinate = L.Call.getArgOperand(opencl_image_load::Coordinates);
  const bool IsFloat = Coordinate->getType()->isFPOrFPVectorTy();
  SampleDetails Details = getSampleDetails(L, Image, IsFloat);
  uint64_t Word = TextureAttributes::encode(Image, L.IsBindless);
  TextureAttributes::FromImage.set(Word, 1);
  if (Image.Kind == ImageAccelerator) {
    // The last two elements are an offset.
    TextureAttributes::HasOffset.set(Word, 1);
    Details.Operand = B.CreateShuffleVector(Coordinate, {2, 3});
    Coordinate = B.CreateShuffleVector(Coordinate, {0, 1});
  }

  SmallVector<Type *, 4> Types = {L.Call.getType(), Coordinate->getType(),
                                  Details.Operand->getType()};
  if (!IsFloat)
    Types.insert(Types.begin() + 1, Resources->getType());
  return L.call(IsFloat ? Intrinsic::kgpu_fsample : Intrinsic::kgpu_isample,
                Types,
                {L.getAttributes(Word), B.getInt32(0), B.getInt32(0), Resources,
                 B.getInt32(Details.Mode), Coordinate, Details.Operand});
}

/// The slot of the image that is argument 0; null after an error.
static Constant *getImageSlot(ImageCallLowering &L,
                              const ImageDescriptor &Image) {
  const Optional<unsigned> Slot = L.Slots.getImageSlot(L.Call.getArgOperand(0));
  return Slot ? L.B.getInt32(*Slot + Image.has(ImageFourTexels)) : nullptr;
}

static Constant *getMemoryAttributes(ImageCallLowering &L,
                                     const ImageDescriptor &Image) {
  uint64_t Word = MemoryImageAttributes::encode(Image, L.IsBindless);
  MemoryImageAttributes::FromImage.set(Word, 1);
  return L.getAttributes(Word);
}

Value *KGPU::lowerImageLoad(ImageCallLowering &L) {
  const auto Image =
      ImageDescriptor::get(L.Call.getArgOperand(opencl_image_load::Descriptor));
  if (Image.isReadOnly())
    return sample(L, Image);
  Constant *Slot = getImageSlot(L, Image);
  Value *Coordinate = L.Call.getArgOperand(opencl_image_load::Coordinates);
  return Slot ? L.call(Intrinsic::kgpu_load_uav,
                       {L.Call.getType(), Coordinate->getType()},
                       {getMemoryAttributes(L, Image), L.B.getInt32(0), Slot,
                        Coordinate})
              : nullptr;
}

Value *KGPU::lowerImageStore(ImageCallLowering &L) {
  const auto Image =
      ImageDescriptor::get(L.Call.getArgOperand(image_store::Descriptor));
  Constant *Slot = getImageSlot(L, Image);
  Value *Coordinate = L.Call.getArgOperand(image_store::Coordinates),
        *Data = L.Call.getArgOperand(image_store::Data);
  return Slot ? L.call(Intrinsic::kgpu_store_uav,
                       {Coordinate->getType(), Data->getType()},
                       {getMemoryAttributes(L, Image),
                        L.Call.getArgOperand(image_store::Base), Slot,
                        Coordinate, Data})
              : nullptr;
}
