//===- Sources.h - Encode register and immediate operands -------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_ENCODE_SOURCES_H
#define KCLC_ASSEMBLY_ENCODE_SOURCES_H

#include "Assembly/Check/OperandKinds.h"
#include "Assembly/Text/Vocabulary.h"
#include "Formats/InstructionWord.h"

namespace llvm {
namespace KGPU {
namespace Asm {

/// Returns the 8-bit encoding of a register, for fields that only hold
/// registers.
unsigned getRegisterNumber(const RegisterOperand &R);

/// Returns the 12-bit encoding of a register, for fields that may also hold a
/// constant, relative or local-memory operand.
unsigned getSourceRegister(const RegisterOperand &R, unsigned Generation);

/// Encodes source \p Number of a two-source or EFU instruction.
void encodeSource(uint64_t &Word, unsigned Number, const ALUSource &Source,
                  unsigned Generation);

/// Encodes source \p Number of a three-source instruction. \p HasMasks: its
/// immediates are 12-bit masks.
void encodeALU3Source(uint64_t &Word, unsigned Number, const ALUSource &Source,
                      bool HasMasks, unsigned Generation);

/// Returns the bits of an infinity or NaN. Other named constants can only be
/// encoded in ALU instructions.
Optional<uint32_t> getSpecialFloat(NamedFloat Float, bool IsFull);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_ENCODE_SOURCES_H
