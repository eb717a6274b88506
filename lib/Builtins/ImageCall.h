//===- ImageCall.h - Helpers to lower image functions -----------*- C++ -*-===//
//
// The intrinsic for reads takes coordinates, levels and gradients as vectors,
// even those with a single element.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_IMAGECALL_H
#define KCLC_BUILTINS_IMAGECALL_H

#include "Builtins/BuiltinCall.h"
#include "IR/Intrinsics/ImageAttributes.h"

namespace llvm {
namespace KGPU {

/// Properties of the image that is argument \p I.
ImageKind getImageKind(const BuiltinCall &C, unsigned I = 0);
unsigned getAccessFlag(const BuiltinCall &C, unsigned I = 0);
unsigned getElementFlag(const clang::BuiltinTypeCode &Data);

Constant *makeImageDescriptor(const BuiltinCall &C, ImageKind Kind,
                              unsigned Flags);

/// Return argument \p I with the type that intrinsics expect.
Value *getImage(const BuiltinCall &C, unsigned I = 0);
Value *getSampler(const BuiltinCall &C, unsigned I);

FixedVectorType *getVectorType(Type *T, unsigned Width = 1);
/// Returns \p V if it is a vector, else a vector with \p V as its first
/// element.
Value *toVector(const BuiltinCall &C, Value *V, unsigned Width = 1);
/// Converts a vector result to the result type of the call: a scalar is its
/// only element.
Value *fromVector(const BuiltinCall &C, Value *V);

Value *storeToImage(const BuiltinCall &C, Value *Coordinate, Value *Data,
                    Constant *Descriptor);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_IMAGECALL_H
