//===- LDSTAnalyzer.h - Base class of load and store checks -----*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_CHECK_MEMORY_LDSTANALYZER_H
#define KCLC_ASSEMBLY_CHECK_MEMORY_LDSTANALYZER_H

#include "Assembly/Check/InstructionAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

/// An address in one of the forms that instructions can encode.
struct MemoryAddress {
  Optional<RegisterOperand> Base, Index;
  bool IsInA1 = false; ///< The base is address register a1.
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
  /// Returns the modifier with the data type, or null.
  const Modifier *getTypeModifier() const { return given(Slot::DataType).M; }

  bool expectOperands(unsigned Number);
  /// Returns a decimal immediate that isn't marked as half precision.
  static Optional<int64_t> getNumber(const Operand &O);
  static Optional<MemoryType> getOperandMemory(const Operand &O);

  // Address operands, in the order of the functions: "[base + offset]"; "[base
  // + offset]" or "[offset]"; "[a1 + offset]", where either may be missing;
  // "[a1]" or "[offset]"; "[base + index + offset]".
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
