//===- ImageCall.h - What all functions of images build with --------------===//
//
// Coordinates, levels and gradients are vectors, those of a single number too.
// A descriptor tells the kind of the image, and flags.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_IMAGECALL_H
#define KCLC_BUILTINS_IMAGECALL_H

#include "Builtins/BuiltinCall.h"

namespace llvm {
namespace KGPU {

enum ImageFlags : unsigned {
  ImageFloat = 0x1,
  ImageInt = 0x2,
  ImageUint = 0x4,
  ImageHalf = 0x8,
  ImageUshort = 0x20,
  ImageReadOnly = 0x40,
  ImageWritable = 0x80,
  ImageExplicitLevel = 0x200,
  ImageGradients = 0x400,
  ImageGatherRow = 0x800,
  ImagePacked = 0x1000,
  ImageFourTexels = 0x2000
};

enum ImageKind : unsigned {
  Image1d = 1,
  Image1dArray = 2,
  Image1dBuffer = 3,
  Image2d = 6,
  Image2dArray = 7,
  Image3d = 11,
  Image2dDepth = 15,
  Image2dArrayDepth = 16,
  ImageAccelerator = 17
};

/// Of the image that is argument \p I.
ImageKind getImageKind(const BuiltinCall &C, unsigned I = 0);
unsigned getAccessFlag(const BuiltinCall &C, unsigned I = 0);
unsigned getElementFlag(const clang::BuiltinTypeCode &Data);

Constant *makeImageDescriptor(const BuiltinCall &C, ImageKind Kind,
                              unsigned Flags);

/// The arguments as the intrinsics take them.
Value *getImage(const BuiltinCall &C, unsigned I = 0);
Value *getSampler(const BuiltinCall &C, unsigned I);

FixedVectorType *getVectorType(Type *T, unsigned Width = 1);
/// \p V itself or as the first element of a vector.
Value *toVector(const BuiltinCall &C, Value *V, unsigned Width = 1);
/// The result as the program wants it: a scalar is the only element.
Value *fromVector(const BuiltinCall &C, Value *V);

Value *storeToImage(const BuiltinCall &C, Value *Coordinate, Value *Data,
                    Constant *Descriptor);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_IMAGECALL_H
