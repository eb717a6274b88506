//===- VendorImageBuiltins.cpp - Lower texture and tensor extensions ------===//

#include "Builtins/ImageCall.h"
#include "Chip/TargetFeatures.h"
#include "IR/Metadata/Marks.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Filters and block matching
//===----------------------------------------------------------------------===//

static Value *emitConvolution2x2(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  const bool HasMode = C.Args.size() == 6;
  Value *Image = getImage(C);
  return C.call(Intrinsic::kgpu_conv, Image->getType(),
                {Image, getSampler(C, 1), C.arg(2), C.arg(3), C.arg(4),
                 HasMode ? C.arg(5) : B.getInt8(0), B.getInt32(HasMode)});
}

/// Packs two 16-bit values into a word.
static Value *packPair(const BuiltinCall &C, Value *Pair) {
  return C.B.CreateOr(C.B.CreateExtractElement(Pair, uint64_t(0)),
                      C.B.CreateShl(C.B.CreateExtractElement(Pair, 1), 16));
}

enum FilterMode { Convolution, BoxFilter, MatchByDifference, MatchBySquare };

/// Arguments: image, sampler, coordinate, then the operands of the filter.
template <FilterMode Mode> static Value *emitFilter(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C), *Other = UndefValue::get(Image->getType());
  Value *Size = UndefValue::get(getVectorType(B.getInt32Ty(), 2));
  if (Mode == Convolution) {
    Other = getImage(C, 3);
  } else if (Mode == BoxFilter) {
    Size = C.arg(3);
  } else {
    Other = getImage(C, 4);
    Size = B.CreateInsertElement(Size, packPair(C, C.arg(5)), uint64_t(0));
    Size = B.CreateInsertElement(Size, packPair(C, C.arg(3)), 1);
  }
  const unsigned Flags =
      getAccessFlag(C) | getElementFlag(C.Function.getResultType());
  return C.call(Intrinsic::kgpu_img,
                {C.ResultType, Image->getType(), C.argType(2), Other->getType(),
                 Size->getType()},
                {Image, C.arg(2), getSampler(C, 1),
                 makeImageDescriptor(C, Image2d, Flags), Other, Size,
                 B.getInt32(Mode)});
}

static Value *emitRayBox(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C);
  const int Widen[] = {0, 1, 2, -1};
  return C.call(
      Intrinsic::kgpu_rbi, Image->getType(),
      {Image, B.CreateShuffleVector(C.arg(1), Widen),
       B.CreateShuffleVector(C.arg(2), Widen), C.arg(3),
       makeImageDescriptor(C, Image1d, getAccessFlag(C) | ImageHalf)});
}

//===----------------------------------------------------------------------===//
// Gathers
//===----------------------------------------------------------------------===//

/// Gathers a component of four texels. The instruction encodes the component,
/// so a variable one selects between four gathers.
template <unsigned Shape> static Value *emitGather(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C), *Sampler = getSampler(C, 1);
  Constant *Descriptor = makeImageDescriptor(
      C, Image2d,
      getAccessFlag(C) | getElementFlag(C.Function.getResultType()) | Shape);
  const auto Gather = [&](Value *Component) {
    return C.call(Intrinsic::kgpu_gather4x,
                  {C.ResultType, Image->getType(), C.argType(2)},
                  {Image, Sampler, C.arg(2), Component, Descriptor,
                   B.getInt16(-1), B.getInt16(-1)});
  };
  Value *Component = C.Args.size() > 3 ? C.arg(3) : B.getInt32(0);
  if (isa<ConstantInt>(Component))
    return Gather(Component);
  Value *Result = Gather(B.getInt32(0));
  for (unsigned I = 1; I != 4; ++I)
    Result = B.CreateSelect(B.CreateICmpEQ(Component, B.getInt32(I)),
                            Gather(B.getInt32(I)), Result);
  return Result;
}

//===----------------------------------------------------------------------===//
// Writes of packed texels
//===----------------------------------------------------------------------===//

namespace {
/// The layout of normalised values, from 0 to 1, in words.
struct Packing {
  unsigned Bits, Step, FirstBit, WordBits;
};
} // namespace

static constexpr Packing EightBits = {8, 8, 0, 32},
                         TenBitsInSixteen = {10, 16, 6, 32},
                         TenBitsByThree = {10, 10, 0, 32};

/// Loads element \p I from the vector or array at \p Pointer.
static Value *loadElement(IRBuilder<> &B, Value *Pointer, unsigned I) {
  Type *Element = Pointer->getType()->getPointerElementType()->getScalarType();
  Value *First = B.CreateBitCast(
      Pointer,
      Element->getPointerTo(Pointer->getType()->getPointerAddressSpace()));
  return B.CreateLoad(Element, B.CreateConstInBoundsGEP1_32(Element, First, I));
}

/// Three texels share \p WordsPerGroup words in memory. Returns the coordinate
/// of the first of these words.
static Value *divideByThree(const BuiltinCall &C, Value *Coordinate,
                            unsigned WordsPerGroup) {
  IRBuilder<> &B = C.B;
  Value *X = B.CreateExtractElement(Coordinate, uint64_t(0));
  X = B.CreateFMul(B.CreateSIToFP(X, B.getFloatTy()),
                   ConstantFP::get(B.getFloatTy(), 1 / 3.0f));
  X = B.CreateMul(B.CreateFPToSI(X, B.getInt32Ty()), B.getInt32(WordsPerGroup));
  return B.CreateInsertElement(Coordinate, X, uint64_t(0));
}

static unsigned getNumbersPerTexel(const Value *Pointer) {
  return getVectorType(Pointer->getType()->getPointerElementType())
      ->getNumElements();
}

/// Loads the values of \p Texels texels from \p Pointer, and packs them into a
/// vector of words.
static Value *pack(const BuiltinCall &C, const Packing &Pack, Value *Pointer,
                   unsigned Texels) {
  IRBuilder<> &B = C.B;
  const unsigned Count = Texels * getNumbersPerTexel(Pointer),
                 PerWord = Pack.WordBits / Pack.Step;
  SmallVector<Value *, 2> Words((Count + PerWord - 1) / PerWord, B.getInt32(0));
  const float Scale = (1 << Pack.Bits) - 1;
  for (unsigned I = 0; I != Count; ++I) {
    Value *Number =
        C.call(Intrinsic::kgpu_clamp,
               B.CreateFPCast(loadElement(B, Pointer, I), B.getFloatTy()));
    Number = B.CreateFAdd(
        B.CreateFMul(Number, ConstantFP::get(B.getFloatTy(), Scale)),
        ConstantFP::get(B.getFloatTy(), 0.5));
    Value *&Word = Words[I / PerWord];
    Word =
        B.CreateOr(Word, B.CreateShl(B.CreateFPToUI(Number, B.getInt32Ty()),
                                     I % PerWord * Pack.Step + Pack.FirstBit));
  }
  Type *Element = Count * Pack.Step <= 16 ? B.getInt16Ty() : B.getInt32Ty();
  Value *Data = PoisonValue::get(getVectorType(Element, Words.size()));
  for (unsigned I = 0; I != Words.size(); ++I)
    Data = B.CreateInsertElement(Data, B.CreateTrunc(Words[I], Element), I);
  return Data;
}

template <const Packing &Pack, unsigned Texels>
static Value *emitPackedWrite(const BuiltinCall &C) {
  Value *Data = pack(C, Pack, C.arg(2), Texels);
  const bool IsShort = Data->getType()->getScalarSizeInBits() == 16;
  return storeToImage(
      C,
      Texels == 3 ? divideByThree(C, C.arg(1), getNumbersPerTexel(C.arg(2)))
                  : C.arg(1),
      Data,
      makeImageDescriptor(C, Image2d,
                          getAccessFlag(C) | ImagePacked |
                              (IsShort ? ImageUshort : ImageUint)));
}

template <const Packing &Pack, unsigned Texels>
static Value *emitPack(const BuiltinCall &C) {
  return fromVector(C, pack(C, Pack, C.arg(0), Texels));
}

/// Writes four values, which the hardware packs.
template <unsigned Flags> static Value *emitRowWrite(const BuiltinCall &C) {
  Type *Element = C.argType(2)->getPointerElementType();
  Value *Data = PoisonValue::get(getVectorType(Element, 4));
  for (unsigned I = 0; I != 4; ++I)
    Data = C.B.CreateInsertElement(Data, loadElement(C.B, C.arg(2), I), I);
  return storeToImage(
      C, C.arg(1), Data,
      makeImageDescriptor(C, Image2d, getAccessFlag(C) | Flags));
}

//===----------------------------------------------------------------------===//
// Tensors
//===----------------------------------------------------------------------===//

/// Returns the texel of an element. Each texel has the values of four layers,
/// and x selects one unless all four are accessed. Chips with two-dimensional
/// tensors store these groups of layers below each other.
static std::pair<Value *, ImageKind> getTensorCoordinate(const BuiltinCall &C,
                                                         bool HasFourValues) {
  IRBuilder<> &B = C.B;
  Value *X = B.CreateExtractElement(C.arg(1), uint64_t(0)),
        *Y = B.CreateExtractElement(C.arg(1), 1),
        *Z = B.CreateExtractElement(C.arg(1), 2);
  Value *Layer = B.CreateLShr(Z, 2);
  if (!HasFourValues)
    X = B.CreateAdd(B.CreateShl(X, 2), B.CreateAnd(Z, 3));
  const bool IsFlat = getTargetFeatures().getValue(KV_TENSOR_LEVEL) == 1;
  if (IsFlat) {
    Value *Image = getImage(C);
    Value *Height = C.call(Intrinsic::kgpu_get_tensor_height, Image);
    Y = B.CreateAdd(B.CreateMul(B.CreateAdd(Height, B.getInt32(3)), Layer), Y);
  }
  Value *Coordinate =
      PoisonValue::get(getVectorType(B.getInt32Ty(), IsFlat ? 2 : 3));
  Coordinate = B.CreateInsertElement(Coordinate, X, uint64_t(0));
  Coordinate = B.CreateInsertElement(Coordinate, Y, 1);
  return IsFlat ? std::pair(Coordinate, Image2d)
                : std::pair(B.CreateInsertElement(Coordinate, Layer, 2),
                            Image2dArray);
}

static Value *readTensor(const BuiltinCall &C, Value *Coordinate,
                         ImageKind Kind, unsigned Flags) {
  IRBuilder<> &B = C.B;
  Value *Image = getImage(C);
  FixedVectorType *ResultType = getVectorType(C.ResultType);
  Value *None = UndefValue::get(getVectorType(B.getFloatTy()));
  Flags |= ImageReadOnly | getElementFlag(C.Function.getResultType());
  return fromVector(C,
                    C.call(Intrinsic::kgpu_opencl_image_load,
                           {ResultType, Image->getType(), Coordinate->getType(),
                            None->getType(), None->getType()},
                           {Image, Coordinate, B.getInt32(1),
                            makeImageDescriptor(C, Kind, Flags), None, None}));
}

static Value *emitTensorRead(const BuiltinCall &C) {
  const bool HasFourValues = C.ResultType->isVectorTy();
  const auto [Coordinate, Kind] = getTensorCoordinate(C, HasFourValues);
  return readTensor(C, Coordinate, Kind, HasFourValues ? ImageFourTexels : 0);
}

static Value *emitTensorWrite(const BuiltinCall &C) {
  const bool HasFourValues = C.argType(2)->isVectorTy();
  const auto [Coordinate, Kind] = getTensorCoordinate(C, HasFourValues);
  const unsigned Flags = ImageReadOnly |
                         getElementFlag(C.Function.getParamType(2)) |
                         (HasFourValues ? ImageFourTexels : 0);
  return storeToImage(C, Coordinate, toVector(C, C.arg(2), 4),
                      makeImageDescriptor(C, Kind, Flags));
}

static Value *emitAcceleratorRead(const BuiltinCall &C) {
  const int Both[] = {0, 1, 2, 3};
  return readTensor(C, C.B.CreateShuffleVector(C.arg(1), C.arg(2), Both),
                    ImageAccelerator, 0);
}

template <unsigned Id> static Value *emitAccelerator(const BuiltinCall &C) {
  Value *First = getImage(C), *Second = getImage(C, 2);
  return C.call(Id, {First->getType(), Second->getType()},
                {First, C.arg(1), Second, C.arg(3), C.B.getInt32(1)});
}

//===----------------------------------------------------------------------===//
// Copies from images to constant memory
//===----------------------------------------------------------------------===//

/// Arguments: destination, image, first row of the destination, coordinate,
/// number of rows.
static Value *emitConstantImageLoad(const BuiltinCall &C) {
  C.B.GetInsertBlock()->getModule()->getOrInsertNamedMetadata(
      Mark::WritesConstants);
  Value *Image = getImage(C, 1);
  const bool IsArray = getImageKind(C, 1) == Image2dArray;
  const int Three[] = {0, 1, 2};
  Value *Coordinate =
      IsArray ? C.B.CreateShuffleVector(C.arg(3), Three) : C.arg(3);
  return C.call(
      Intrinsic::kgpu_ldibk,
      {C.argType(0), Image->getType(), Coordinate->getType()},
      {C.arg(0), Image, C.arg(2), Coordinate,
       makeImageDescriptor(C, getImageKind(C, 1),
                           getElementFlag(C.Function.getParamType(0))),
       C.arg(4)});
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getVendorImageEmitters() {
#define BY_TYPE(PREFIX, SUFFIX, EMIT)                                          \
  {PREFIX "f" SUFFIX, EMIT}, {PREFIX "h" SUFFIX, EMIT},                        \
      {PREFIX "i" SUFFIX, EMIT}, {                                             \
    PREFIX "ui" SUFFIX, EMIT                                                   \
  }
#define FLOATS(PREFIX, SUFFIX, EMIT)                                           \
  {PREFIX "f" SUFFIX, EMIT}, { PREFIX "h" SUFFIX, EMIT }
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"kstr_conv2x2", emitConvolution2x2},
      BY_TYPE("kstr_convolve_image", "", emitFilter<Convolution>),
      BY_TYPE("kstr_box_filter_image", "", emitFilter<BoxFilter>),
      BY_TYPE("kstr_block_match_sad", "", emitFilter<MatchByDifference>),
      BY_TYPE("kstr_block_match_ssd", "", emitFilter<MatchBySquare>),
      {"kstr_intersect_ray_box", emitRayBox},
      BY_TYPE("kstr_read_image", "_2x2", emitGather<0>),
      BY_TYPE("kstr_read_image", "_4x1", emitGather<ImageGatherRow>),

#define PACKED(SHAPE, PACKING, TEXELS)                                         \
  FLOATS("kstr_write_image", "v_" SHAPE, (emitPackedWrite<PACKING, TEXELS>))
      PACKED("2x1_n8n00", EightBits, 2),
      PACKED("2x1_n8n01", EightBits, 2),
      PACKED("2x2_n8n00", EightBits, 4),
      PACKED("4x1_n8n00", EightBits, 4),
      PACKED("2x1_n10p00", TenBitsInSixteen, 2),
      PACKED("2x1_n10p01", TenBitsInSixteen, 2),
      PACKED("2x2_n10p00", TenBitsInSixteen, 4),
      PACKED("4x1_n10p00", TenBitsInSixteen, 4),
      PACKED("3x1_n10t00", TenBitsByThree, 3),
      PACKED("3x1_n10t01", TenBitsByThree, 3),
#undef PACKED
#define PACK(NAME, SHAPE, PACKING, TEXELS)                                     \
  {"__kstr_unorm" NAME "_pack_float" SHAPE, emitPack<PACKING, TEXELS>},        \
      {"__kstr_unorm" NAME "_pack_half" SHAPE, emitPack<PACKING, TEXELS>}
      PACK("8", "_2", EightBits, 2),
      PACK("8", "_4", EightBits, 4),
      PACK("8", "2_2", EightBits, 2),
      PACK("10", "_2", TenBitsInSixteen, 2),
      PACK("10", "_3", TenBitsByThree, 3),
      PACK("10", "_4", TenBitsInSixteen, 4),
      PACK("10", "2_2", TenBitsInSixteen, 2),
      PACK("10", "2_3", TenBitsByThree, 3),
#undef PACK
      {"kstr_write_imagefv_4x1", emitRowWrite<ImagePacked | ImageFloat>},
      {"kstr_write_imagefv_4x1_n10m00", emitRowWrite<ImageFloat>},
      {"kstr_write_imagefv_4x1_n12m00", emitRowWrite<ImageFloat>},
      {"kstr_write_imageuiv_4x1_u10m00", emitRowWrite<ImageUint>},
      {"kstr_write_imageuiv_4x1_u12m00", emitRowWrite<ImageUint>},

      FLOATS("kstr_read_tensor", "", emitTensorRead),
      FLOATS("kstr_read_tensor4", "", emitTensorRead),
      FLOATS("kstr_write_tensor", "", emitTensorWrite),
      FLOATS("kstr_write_tensor4", "", emitTensorWrite),
      FLOATS("kstr_accl_read_tensor4", "", emitAcceleratorRead),
      {"kstr_accl_mmf", emitAccelerator<Intrinsic::kgpu_accl_mm_f>},
      {"kstr_accl_mmh", emitAccelerator<Intrinsic::kgpu_accl_mm_h>},
      {"kstr_accl_convf", emitAccelerator<Intrinsic::kgpu_accl_conv_f>},
      {"kstr_accl_convh", emitAccelerator<Intrinsic::kgpu_accl_conv_h>},

      {"kstr_sub_group_constant_image_load8", emitConstantImageLoad},
      {"kstr_sub_group_constant_image_load4", emitConstantImageLoad},
  };
#undef BY_TYPE
#undef FLOATS
  return Emitters;
}
