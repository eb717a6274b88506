//===- ImageAttributes.h - Image types in intrinsic operands ----*- C++ -*-===//
//
// Every access to an image has the kind of the image as an operand. High-level
// intrinsics have a descriptor <kind, flags>. Low-level ones, which instruction
// selection reads, have an attribute word as their first argument. It has two
// layouts: one for the texture unit, and one for the memory unit.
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
  // Reads of multisample images have a sample index.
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
  // The type of the data.
  ImageFloat = 0x1,
  ImageInt = 0x2,
  ImageUint = 0x4,
  ImageHalf = 0x8,
  ImageShort = 0x10,
  ImageUshort = 0x20,
  // How the program can access the image.
  ImageReadOnly = 0x40,
  ImageWritable = 0x80,
  ImageOneChannel = 0x100,
  // Variants of the access.
  ImageExplicitLevel = 0x200,
  ImageGradients = 0x400,
  ImageGatherRow = 0x800,
  ImagePacked = 0x1000,    ///< Converts the data when it is written.
  ImageFourTexels = 0x2000 ///< Uses the second slot of a tensor.
};

/// The property that llvm.kgpu.image.query returns.
enum ImageQuery : unsigned {
  QueryWidth = 1,
  QueryHeight,
  QueryDepth,
  QueryDim, ///< All three.
  QueryArraySize,
  QueryChannelOrder,
  QueryChannelDataType,
  QuerySizes, ///< Same as QueryDim.
  QueryNumMipLevels,
  QuerySamplerSlot ///< The slot of a sampler, passed instead of an image.
};

/// The operand of a sample besides its coordinates.
enum SampleMode : unsigned {
  PlainSample,
  SampleBias, ///< Added to the computed mip level.
  SampleLevel,
  SampleGradients,     ///< The same for all pixels of a quad.
  SamplePixelGradients ///< Separate ones for each pixel.
};

/// The same for fetches, which have integer coordinates.
enum FetchMode : unsigned { PlainFetch, FetchLevel, FetchMultisample };

/// The same for instructions that sample twice.
enum PairMode : unsigned { LevelPair = 0, PlainPair = 2 };

/// The number of coordinates of a texture, without the layer of an array.
enum TextureDimensions : unsigned {
  OneDimension = 1,
  TwoDimensions,
  ThreeDimensions,
  CubeFaces
};

struct ImageDescriptor {
  ImageKind Kind;
  unsigned Flags;

  /// Decodes the operand of an intrinsic.
  static ImageDescriptor get(const Value *Operand);
  Constant *getConstant(LLVMContext &Context) const;

  bool has(ImageFlags Flag) const { return Flags & Flag; }
  /// Whether the texture unit can read the image.
  bool isReadOnly() const {
    return (Flags & (ImageReadOnly | ImageWritable)) == ImageReadOnly;
  }
  bool isArray() const;
  /// Returns a TextureDimensions, or 0 for images of the accelerator.
  unsigned getDimensions() const;

  bool isMultisample() const;
};

/// The type of a buffer resource, in both layouts.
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
  static constexpr BitField IsLinear{14}; ///< Gathers four texels of a row.
  // Only for samples that drivers emit.
  static constexpr BitField IsForNV12{15};
  static constexpr BitField IsFoveated{16};
  static constexpr BitField HasFoveatedConstants{17};
  static constexpr BitField FetchesFrame{18};
  static constexpr BitField Forms[3] = {{19}, {20}, {21}};
  /// The texture unit treats one-dimensional images as two-dimensional.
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

/// The attribute word of \p Call, which has to be constant.
uint32_t getResourceAttributes(const CallInst &Call);
/// Returns the slot that replaced \p Image in an earlier pass.
uint64_t getLoweredSlot(const Value &Image);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_IMAGEATTRIBUTES_H
