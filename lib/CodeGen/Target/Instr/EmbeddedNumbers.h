//===- EmbeddedNumbers.h - Immediates of arithmetic -------------*- C++ -*-===//
//
// Sources of arithmetic have room for small integers and for the numbers of a
// few floating-point constants. All other numbers come from registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_EMBEDDEDNUMBERS_H
#define KCLC_CODEGEN_TARGET_INSTR_EMBEDDEDNUMBERS_H

#include "CodeGen/Target/Instr/InstrKind.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class APFloat;

namespace KGPU {

/// The number that a source has for \p Value or its opposite; the sign is a
/// matter of the source's modifier.
Optional<unsigned> getNamedConstant(const APFloat &Value);

/// Some instructions with three sources have a form of their own for
/// immediates, with fewer bits.
bool hasShortImmediates(InstrKind K);
/// Whether \p Value fits in a source.
bool isEmbedded(InstrKind K, int64_t Value);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_EMBEDDEDNUMBERS_H
