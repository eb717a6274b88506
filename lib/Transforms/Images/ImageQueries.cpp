//===- ImageQueries.cpp - Sizes and formats of images ---------------------===//
//
// The hardware answers with all sizes or with all of the format at once, in
// another order for each unit.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Images/ImageLowering.h"
#include <array>

using namespace llvm;
using namespace llvm::KGPU;

namespace {
/// An answer of the hardware, and the component of it for each element that a
/// program wants.
struct Answer {
  Value *V;
  std::array<unsigned, 4> Components;
};
} // namespace

/// All from \p First on.
static Answer from(Value *V, unsigned First) {
  return {V, {First, First + 1, First + 2, First + 3}};
}

static bool isFormatQuery(ImageQuery Query) {
  return Query == QueryChannelOrder || Query == QueryChannelDataType ||
         Query == QueryNumMipLevels;
}

// Type and order of the channels, then the levels. The memory unit knows of no
// levels, because it writes the first one only.
static unsigned getFormatComponent(ImageQuery Query) {
  switch (Query) {
  case QueryChannelDataType:
    return 0;
  case QueryChannelOrder:
    return 1;
  default:
    return 2;
  }
}

static unsigned getSizeComponent(ImageQuery Query, unsigned ArraySize) {
  switch (Query) {
  case QueryHeight:
    return 1;
  case QueryDepth:
    return 2;
  case QueryArraySize:
    return ArraySize;
  default:
    return 0;
  }
}

/// Shaders take all sizes at once. The texture unit tells the layers last.
static Answer getTextureSizes(Value *V, bool IsArray, unsigned Dimensions) {
  if (!IsArray)
    return from(V, 0);
  return Dimensions == OneDimension ? Answer{V, {0, 3, 2, 3}}
                                    : Answer{V, {0, 1, 3, 3}};
}

static Answer askTextureUnit(ImageCallLowering &L, const ImageDescriptor &Image,
                             ImageQuery Query, Value *Slot) {
  IRBuilder<> &B = L.B;
  Type *FourShorts = FixedVectorType::get(B.getInt16Ty(), 4);
  Value *Base = L.Call.getArgOperand(image_query::Base);
  Constant *Word =
      L.getAttributes(TextureAttributes::encode(Image, L.IsBindless));
  if (isFormatQuery(Query))
    return from(
        L.call(Intrinsic::kgpu_texture_getinfo, FourShorts, {Word, Base, Slot}),
        getFormatComponent(Query));
  if (Image.Kind == Image1dBuffer)
    return from(L.call(Intrinsic::kgpu_texture_getbuf, B.getInt32Ty(),
                       {Word, Base, Slot}),
                0);
  Value *Sizes = L.call(Intrinsic::kgpu_texture_getsize, FourShorts,
                        {Word, Base, Slot, B.getInt32(0)});
  return L.Slots
             ? from(Sizes, getSizeComponent(Query, /*ArraySize=*/3))
             : getTextureSizes(Sizes, Image.isArray(), Image.getDimensions());
}

static Answer askMemoryUnit(ImageCallLowering &L, const ImageDescriptor &Image,
                            ImageQuery Query, Value *Slot) {
  IRBuilder<> &B = L.B;
  Value *Base = L.Call.getArgOperand(image_query::Base);
  Constant *Word =
      L.getAttributes(MemoryImageAttributes::encode(Image, L.IsBindless));
  if (Query == QueryNumMipLevels)
    return from(B.getInt32(1), 0);
  if (isFormatQuery(Query))
    return from(L.call(Intrinsic::kgpu_uav_resfmt,
                       FixedVectorType::get(B.getInt32Ty(), 2),
                       {Word, Base, Slot}),
                getFormatComponent(Query));
  Value *Sizes =
      L.call(Intrinsic::kgpu_uav_resinfo,
             FixedVectorType::get(B.getInt32Ty(), 3), {Word, Base, Slot});
  // The layers come behind the other sizes.
  return from(Sizes, L.Slots ? getSizeComponent(
                                   Query, /*ArraySize=*/Image.getDimensions())
                             : 0);
}

/// What the program asked for; sizes that the hardware does not have are 0.
static Value *convertAnswer(ImageCallLowering &L, const Answer &A) {
  IRBuilder<> &B = L.B;
  Type *Wanted = L.Call.getType(), *T = Wanted->getScalarType();
  const auto *Whole = dyn_cast<FixedVectorType>(A.V->getType());
  const auto GetElement = [&](unsigned N) -> Value * {
    if (Whole && A.Components[N] >= Whole->getNumElements())
      return Constant::getNullValue(T);
    Value *V = Whole ? B.CreateExtractElement(A.V, A.Components[N]) : A.V;
    return T->isFloatingPointTy() ? B.CreateFPCast(V, T)
                                  : B.CreateZExtOrTrunc(V, T);
  };
  const auto *Vector = dyn_cast<FixedVectorType>(Wanted);
  if (!Vector)
    return GetElement(0);
  Value *Result = Constant::getNullValue(Wanted);
  for (unsigned N = 0; N != std::min(Vector->getNumElements(), 4u); ++N)
    Result = B.CreateInsertElement(Result, GetElement(N), N);
  return Result;
}

/// Cubes count as arrays of their faces.
static Value *countCubes(IRBuilder<> &B, Value *Sizes) {
  constexpr unsigned Layers = 2, Faces = 6;
  Value *Cubes =
      B.CreateUDiv(B.CreateExtractElement(Sizes, Layers),
                   ConstantInt::get(Sizes->getType()->getScalarType(), Faces));
  return B.CreateInsertElement(Sizes, Cubes, Layers);
}

Value *KGPU::lowerImageQuery(ImageCallLowering &L) {
  if (isSamplerQuery(L.Call)) {
    Value *Number = L.Slots->getSamplerNumber(L.arg(image_query::Image));
    return Number ? convertAnswer(L, from(Number, 0)) : nullptr;
  }
  Value *Slot = L.getImageSlot(image_query::Index);
  if (!Slot)
    return nullptr;
  auto Image =
      ImageDescriptor::get(L.Call.getArgOperand(image_query::Descriptor));
  const auto Query =
      ImageQuery(cast<ConstantInt>(L.Call.getArgOperand(image_query::Query))
                     ->getZExtValue());
  const bool HasCubes = Image.Kind == ImageCubeArray &&
                        (Query == QueryDim || Query == QuerySizes);
  if (HasCubes)
    Image.Kind = Image2dArray;
  Value *Answer =
      convertAnswer(L, (Image.isReadOnly() ? askTextureUnit : askMemoryUnit)(
                           L, Image, Query, Slot));
  return HasCubes ? countCubes(L.B, Answer) : Answer;
}

/// Selection finds the height by the argument, of which casts may become slots.
Value *KGPU::lowerTensorHeight(ImageCallLowering &L) {
  auto *Tensor = const_cast<Value *>(findResource(L.arg(0)));
  return L.call(Intrinsic::kgpu_get_tensor_height, Tensor->getType(), Tensor);
}

//===----------------------------------------------------------------------===//
// A driver's own queries
//===----------------------------------------------------------------------===//

/// What the hardware answers to a query; null for other calls.
static Type *getAnswerType(const CallInst &Call) {
  LLVMContext &C = Call.getContext();
  const auto GetVector = [](Type *T, unsigned Count) {
    return FixedVectorType::get(T, Count);
  };
  switch (getIntrinsicID(Call)) {
  case Intrinsic::kgpu_texture_getsize:
  case Intrinsic::kgpu_texture_getinfo:
    return GetVector(Type::getInt16Ty(C), 4);
  case Intrinsic::kgpu_texture_getbuf:
    return Type::getInt32Ty(C);
  case Intrinsic::kgpu_texture_getlod:
    return GetVector(Type::getFloatTy(C), 2);
  case Intrinsic::kgpu_texture_getpos:
    return GetVector(Type::getHalfTy(C), 2);
  case Intrinsic::kgpu_uav_resinfo:
    return GetVector(Type::getInt32Ty(C), 3);
  default:
    return nullptr;
  }
}

bool KGPU::needsResultCast(const CallInst &Call) {
  Type *T = getAnswerType(Call);
  return T && T != Call.getType();
}

Value *KGPU::lowerAnswer(ImageCallLowering &L) {
  const unsigned Id = getIntrinsicID(L.Call);
  SmallVector<Value *, 5> Arguments(L.Call.args());
  SmallVector<Type *, 2> Types = {getAnswerType(L.Call)};
  if (Id == Intrinsic::kgpu_texture_getlod)
    Types.push_back(L.arg(texture_getlod::Coordinates)->getType());
  Value *V = L.call(Id, Types, Arguments);
  const uint64_t Word = getResourceAttributes(L.Call);
  return convertAnswer(
      L, Id == Intrinsic::kgpu_texture_getsize
             ? getTextureSizes(V, TextureAttributes::IsArray.get(Word),
                               TextureAttributes::Dimensions.get(Word))
             : from(V, 0));
}
