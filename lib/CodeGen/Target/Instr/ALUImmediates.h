//===- ALUImmediates.h - Immediates of ALU instructions ---------*- C++ -*-===//
//
// Sources of ALU instructions can encode small integers and the indexes of
// twelve floating-point constants. All other constants have to be in registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_ALUIMMEDIATES_H
#define KCLC_CODEGEN_TARGET_INSTR_ALUIMMEDIATES_H

#include "CodeGen/Target/Instr/InstrKind.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class APFloat;

namespace KGPU {

/// Returns the index by which a source encodes \p Value. It is the same for the
/// negated value, since the source's modifier has the sign.
Optional<unsigned> getNamedConstant(const APFloat &Value);

/// Whether immediates of \p K have only 8 bits, as in some instructions with
/// three sources.
bool hasNarrowImmediates(InstrKind K);
/// Whether a source of \p K can encode \p Value.
bool isLegalImmediate(InstrKind K, int64_t Value);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_ALUIMMEDIATES_H
