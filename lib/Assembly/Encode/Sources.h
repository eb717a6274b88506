//===- Sources.h - Operands in the words of ALU and moves -------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_ENCODE_SOURCES_H
#define KCLC_ASSEMBLY_ENCODE_SOURCES_H

#include "Assembly/Check/OperandKinds.h"
#include "Assembly/Text/Vocabulary.h"
#include "Formats/InstructionWord.h"

namespace llvm {
namespace KGPU {
namespace Asm {

/// The number of a register where nothing but a register can stand.
unsigned getRegisterNumber(const RegisterOperand &R);

/// The 12 bits of a register that is one of several kinds of sources.
unsigned getSourceRegister(const RegisterOperand &R, unsigned Generation);

/// Source \p Number of a two-source or EFU instruction.
void encodeSource(uint64_t &Word, unsigned Number, const ALUSource &Source,
                  unsigned Generation);

/// Source \p Number of a three-source instruction. \p HasMasks: its immediates
/// are masks of 12 bits.
void encodeThirdSource(uint64_t &Word, unsigned Number, const ALUSource &Source,
                       bool HasMasks, unsigned Generation);

/// The bits of an infinite number or of "nan"; other named numbers have none
/// outside the ALU.
Optional<uint32_t> getSpecialFloat(NamedFloat Float, bool IsFull);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_ENCODE_SOURCES_H
