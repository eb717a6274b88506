//===- LDSTAnalyzer.h - What loads and stores share -------------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_CHECK_MEMORY_LDSTANALYZER_H
#define KCLC_ASSEMBLY_CHECK_MEMORY_LDSTANALYZER_H

#include "Assembly/Check/InstructionAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

/// An address in the forms that the instruction words have.
struct MemoryAddress {
  Optional<RegisterOperand> Base, Index;
  bool IsInA1 = false; ///< the address register a1 is the base
  int64_t Offset = 0;
};

class LDSTAnalyzer : protected InstructionAnalyzer {
protected:
  using InstructionAnalyzer::InstructionAnalyzer;

  // Data types.
  bool analyzeDataType(const Modifier &M);
  bool analyzeModifiers();
  void setDataType(LDSTDataType Type);
  Precision getWidth() const;
  bool hasWideData() const;
  /// Where the text gives the type; null if it does not.
  const Modifier *getTypeModifier() const { return given(Slot::DataType).M; }

  bool expectOperands(unsigned Number);
  /// The number of an operand that is a decimal one, and no half one.
  static Optional<int64_t> getNumber(const Operand &O);
  static Optional<MemoryType> getOperandMemory(const Operand &O);

  // Addresses: a base with an offset; the same or a number; a1, a number or
  // both; either of them; a base with another register and an offset.
  bool getBaseAddress(const Operand &O, MemoryAddress &M);
  bool getLocalAddress(const Operand &O, MemoryAddress &M);
  bool getConstantAddress(const Operand &O, MemoryAddress &M);
  bool getStrictConstantAddress(const Operand &O, MemoryAddress &M);
  bool getIndexedAddress(const Operand &O, MemoryAddress &M);

  LDSTDataType DataType = LDSTDataType::F16;

private:
  bool getBase(const MemoryAccess &M, Optional<RegisterOperand> &Base);
  bool getA1(const Operand &O, MemoryAddress &M);
  bool expectNoIndex(const Operand &O);
  bool getConstantOffset(const MemoryAccess &M, MemoryAddress &Result);
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_MEMORY_LDSTANALYZER_H
