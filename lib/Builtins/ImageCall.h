//===- ImageCall.h - What all functions of images build with --------------===//
//
// Coordinates, levels and gradients are vectors, those of a single number too.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_IMAGECALL_H
#define KCLC_BUILTINS_IMAGECALL_H

#include "Builtins/BuiltinCall.h"
#include "IR/Intrinsics/ImageAttributes.h"

namespace llvm {
namespace KGPU {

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
