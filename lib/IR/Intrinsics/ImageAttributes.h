//===- ImageAttributes.h - What an access says of its image -----*- C++ -*-===//
//
// An image is a pointer without a kind, so every access tells the kind again.
// The intrinsics that the front end writes have a descriptor of two numbers for
// it: <kind, flags>. Those that instruction selection reads have an attribute
// word as their first argument, in one of two layouts: one for the texture
// unit, which samples images that are only read, and one for the memory unit,
// which reads and writes all others.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_IMAGEATTRIBUTES_H
#define KCLC_IR_INTRINSICS_IMAGEATTRIBUTES_H

#include "Support/BitField.h"

namespace llvm {
class CallInst;
class Constant;
class LLVMContext;
class Value;

namespace KGPU {

enum ImageKind : unsigned {
  Image1d = 1,
  Image1dArray = 2,
  Image1dBuffer = 3,
  // Whose reads name a sample of the texel.
  Multisample1d = 4,
  Multisample1dArray = 5,
  Image2d = 6,
  Image2dArray = 7,
  Multisample2d = 8,
  Multisample2dArray = 9,
  ImageRectangle = 10,
  Image3d = 11,
  Multisample3d = 12,
  ImageCube = 13,
  ImageCubeArray = 14,
  Image2dDepth = 15,
  Image2dArrayDepth = 16,
  ImageAccelerator = 17
};

enum ImageFlags : unsigned {
  // The type of the data that the program reads or writes.
  ImageFloat = 0x1,
  ImageInt = 0x2,
  ImageUint = 0x4,
  ImageHalf = 0x8,
  ImageShort = 0x10,
  ImageUshort = 0x20,
  // How the program may use the image.
  ImageReadOnly = 0x40,
  ImageWritable = 0x80,
  ImageOneChannel = 0x100,
  // What else the access brings along.
  ImageExplicitLevel = 0x200,
  ImageGradients = 0x400,
  ImageGatherRow = 0x800,
  ImagePacked = 0x1000,    ///< the data is converted as it is written
  ImageFourTexels = 0x2000 ///< goes to the second slot of a tensor
};

/// What llvm.kgpu.image.query asks for.
enum ImageQuery : unsigned {
  QueryWidth = 1,
  QueryHeight,
  QueryDepth,
  QueryDim, ///< all of these
  QueryArraySize,
  QueryChannelOrder,
  QueryChannelDataType,
  QuerySizes, ///< as QueryDim
  QueryNumMipLevels,
  QuerySamplerSlot ///< the place of a sampler, which stands for the image
};

/// What a sample reads besides its coordinates.
enum SampleMode : unsigned {
  PlainSample,
  SampleBias, ///< of the level of detail
  SampleLevel,
  SampleGradients,     ///< of the quad
  SamplePixelGradients ///< of each pixel
};

/// The same for integer coordinates, which name a texel.
enum FetchMode : unsigned { PlainFetch, FetchLevel, FetchMultisample };

/// The same for two samples in one instruction.
enum PairMode : unsigned { LevelPair = 0, PlainPair = 2 };

/// How many coordinates a texture has, without the layers of an array.
enum TextureDimensions : unsigned {
  OneDimension = 1,
  TwoDimensions,
  ThreeDimensions,
  CubeFaces
};

struct ImageDescriptor {
  ImageKind Kind;
  unsigned Flags;

  /// From the operand of an intrinsic.
  static ImageDescriptor get(const Value *Operand);
  Constant *getConstant(LLVMContext &Context) const;

  bool has(ImageFlags Flag) const { return Flags & Flag; }
  /// The texture unit reads it.
  bool isReadOnly() const {
    return (Flags & (ImageReadOnly | ImageWritable)) == ImageReadOnly;
  }
  bool isArray() const;
  /// A TextureDimensions; 0 for the accelerator's images.
  unsigned getDimensions() const;

  bool isMultisample() const;
};

/// What a resource is instead of an image, in both layouts.
enum BufferKind : unsigned { NoBuffer, RawBuffer, StructuredBuffer, Buffer };

/// The attribute word of samples and texture queries.
struct TextureAttributes {
  static constexpr BitField Bindless{0};
  static constexpr BitField Buffer{2, 2};     ///< a BufferKind
  static constexpr BitField Dimensions{4, 3}; ///< TextureDimensions
  static constexpr BitField IsSigned{7};
  static constexpr BitField IsProjected{8};
  static constexpr BitField HasOffset{9};
  static constexpr BitField IsArray{10};
  static constexpr BitField IsShadow{11};
  static constexpr BitField ChecksResidency{12};
  static constexpr BitField IsClamped{13};
  static constexpr BitField IsLinear{14}; ///< gathers four texels of a row
  // Of drivers' own samples.
  static constexpr BitField IsForNV12{15};
  static constexpr BitField IsFoveated{16};
  static constexpr BitField HasFoveatedConstants{17};
  static constexpr BitField FetchesFrame{18};
  static constexpr BitField Forms[3] = {{19}, {20}, {21}};
  /// One-dimensional images are two-dimensional to the texture unit.
  static constexpr BitField FromImage{22};
  static constexpr BitField Feedback{23};
  static constexpr BitField LowLevelFeedback{24};
  static constexpr BitField FeedbackMask{25, 3};

  static uint64_t encode(const ImageDescriptor &Image, bool IsBindless);
};

/// The attribute word of loads, stores and queries through the memory unit.
struct MemoryImageAttributes {
  static constexpr BitField Bindless{0};
  static constexpr BitField Buffer{1, 2}; ///< a BufferKind
  static constexpr BitField Dimensions{3, 3};
  static constexpr BitField IsSigned{6};
  static constexpr BitField IsScalar{7};
  static constexpr BitField IsArray{8};
  static constexpr BitField IsGraphicsImage{9};
  static constexpr BitField IsPacked{10};
  static constexpr BitField ChecksResidency{11};
  static constexpr BitField Flags{12, 13}; ///< ImageFlags
  static constexpr BitField FromImage{25};

  static uint64_t encode(const ImageDescriptor &Image, bool IsBindless);
};

/// The attribute word of \p Call, which must be constant.
uint32_t getResourceAttributes(const CallInst &Call);
/// The slot that lowering has put in the place of an image.
uint64_t getLoweredSlot(const Value &Image);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_IMAGEATTRIBUTES_H
