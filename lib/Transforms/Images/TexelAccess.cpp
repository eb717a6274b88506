//===- TexelAccess.cpp - Lower texel reads and writes ---------------------===//
//
// Lowers image reads of kernels, and image writes of kernels and shaders, to
// intrinsics that refer to the image and the sampler by their slots
// (ResourceSlots.h). The texture unit samples the read-only images of kernels.
// All other accesses are loads and stores of the memory unit.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"
#include "Transforms/Images/ImageLowering.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
struct SampleDetails {
  unsigned Mode; ///< SampleMode, or FetchMode of integer coordinates
  Value *Operand;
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

/// Combines the gradients in x and in y to one vector, with \p Dimensions
/// elements of each.
static Value *combineGradients(IRBuilder<> &B, Value *X, Value *Y,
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
          combineGradients(L.B,
                           L.Call.getArgOperand(opencl_image_load::LevelOrX),
                           L.Call.getArgOperand(opencl_image_load::GradientY),
                           Image.getDimensions())};
}

Value *KGPU::emitSample(ImageCallLowering &L, const SampleOperands &Operands) {
  const bool IsFloat = Operands.Coordinates->getType()->isFPOrFPVectorTy();
  SmallVector<Type *, 4> Types = {L.Call.getType(),
                                  Operands.Coordinates->getType(),
                                  Operands.Operand->getType()};
  if (!IsFloat)
    Types.insert(Types.begin() + 1, Operands.IDs->getType());
  return L.call(IsFloat ? Intrinsic::kgpu_fsample : Intrinsic::kgpu_isample,
                Types,
                {L.getAttributes(Operands.Word), Operands.Base, Operands.Base,
                 Operands.IDs, L.B.getInt32(Operands.Mode),
                 Operands.Coordinates, Operands.Operand});
}

/// Whether \p Image is a promoted pointer to 32-bit elements.
static bool isPointerToWords(const Value &Image) {
  const Type *Element =
      Image.stripPointerCasts()->getType()->getPointerElementType();
  return Element->isFloatTy() || Element->isIntegerTy(32);
}

static Value *sample(ImageCallLowering &L, const ImageDescriptor &Image) {
  Constant *Resources =
      L.getTextureSlots(L.Call.getArgOperand(opencl_image_load::Image),
                        L.Call.getArgOperand(opencl_image_load::Sampler));
  if (!Resources)
    return nullptr;
  IRBuilder<> &B = L.B;
  if (Image.has(ImageFourTexels))
    Resources = ConstantExpr::getAdd(
        Resources,
        ConstantDataVector::get(B.getContext(), ArrayRef<uint32_t>{1, 0}));
  Value *Coordinate = L.Call.getArgOperand(opencl_image_load::Coordinates);
  const bool IsFloat = Coordinate->getType()->isFPOrFPVectorTy();
  SampleDetails Details = getSampleDetails(L, Image, IsFloat);
  uint64_t Word = TextureAttributes::encode(Image, L.IsBindless);
  TextureAttributes::FromImage.set(Word, 1);
  // As a raw buffer, BufferReadVectorizer can merge adjacent reads.
  if (Image.Kind == Image1dBuffer &&
      isPointerToWords(*L.Call.getArgOperand(opencl_image_load::Image)) &&
      getTargetFeatureFlag(KF_COALESCE_READONLY_LOADS))
    TextureAttributes::Buffer.set(Word, RawBuffer);
  if (Image.Kind == ImageAccelerator) {
    // The last two elements are an offset.
    TextureAttributes::HasOffset.set(Word, 1);
    Details.Operand = B.CreateShuffleVector(Coordinate, {2, 3});
    Coordinate = B.CreateShuffleVector(Coordinate, {0, 1});
  }
  return emitSample(L, {Word, B.getInt32(0), Resources, Details.Mode,
                        Coordinate, Details.Operand});
}

/// The slot for an access by the memory unit; null after an error.
static Value *getSlot(ImageCallLowering &L, const ImageDescriptor &Image,
                      unsigned Index) {
  Value *Slot = L.getImageSlot(Index);
  return Slot && Image.has(ImageFourTexels)
             ? L.B.CreateAdd(Slot, L.B.getInt32(1))
             : Slot;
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
  Value *Slot = getSlot(L, Image, /*Index=*/0);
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
  Value *Slot = getSlot(L, Image, image_store::Index);
  Value *Coordinate =
            getIndex32(L.B, L.Call.getArgOperand(image_store::Coordinates)),
        *Data = L.Call.getArgOperand(image_store::Data);
  return Slot ? L.call(Intrinsic::kgpu_store_uav,
                       {Coordinate->getType(), Data->getType()},
                       {getMemoryAttributes(L, Image),
                        L.Call.getArgOperand(image_store::Base), Slot,
                        Coordinate, Data})
              : nullptr;
}
