//===- ValueTypes.h - How values of a type fill registers -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_VALUETYPES_H
#define KCLC_CODEGEN_TARGET_VALUETYPES_H

#include "llvm/CodeGen/ValueTypes.h"

namespace llvm {
namespace KGPU {

/// The registers that a value needs. Doubles count as one: their arithmetic is
/// software's, which has split them before.
inline unsigned getNumElementsForVT(EVT VT) {
  unsigned Elements = VT.isVector() ? VT.getVectorNumElements() : 1;
  return VT.getScalarType() == MVT::i64 ? 2 * Elements : Elements;
}

/// The type that each of these registers holds.
inline EVT getBaseType(EVT VT) {
  EVT Element = VT.getScalarType();
  if (Element == MVT::i1)
    return MVT::i8;
  return Element == MVT::i64 ? MVT::i32 : Element;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_VALUETYPES_H
