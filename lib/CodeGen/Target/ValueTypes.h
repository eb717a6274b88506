//===- ValueTypes.h - Registers of value types ------------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_VALUETYPES_H
#define KCLC_CODEGEN_TARGET_VALUETYPES_H

#include "llvm/CodeGen/ValueTypes.h"

namespace llvm {
namespace KGPU {

/// Returns the number of registers that a value of type \p VT needs. That is 1
/// for f64, too: such values are expanded before selection.
inline unsigned getNumElementsForVT(EVT VT) {
  unsigned Elements = VT.isVector() ? VT.getVectorNumElements() : 1;
  return VT.getScalarType() == MVT::i64 ? 2 * Elements : Elements;
}

/// Returns the type of the value in each of these registers.
inline EVT getBaseType(EVT VT) {
  EVT Element = VT.getScalarType();
  if (Element == MVT::i1)
    return MVT::i8;
  return Element == MVT::i64 ? MVT::i32 : Element;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_VALUETYPES_H
