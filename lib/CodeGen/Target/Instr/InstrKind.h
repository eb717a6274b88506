//===- InstrKind.h - What an instruction is, operands aside -----*- C++ -*-===//
//
// Queries that depend on the opcode alone take an InstrKind, which is made from
// an opcode or from an instruction. Properties have a bit in the descriptor's
// target word, whose layout depends on the instruction class; families are sets
// of opcodes that the hardware gives no bit, listed in tables/families.txt.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_INSTRKIND_H
#define KCLC_CODEGEN_TARGET_INSTR_INSTRKIND_H

#include "CodeGen/Target/KGPUTargetDesc.h"
#include "Formats/InstructionWord.h"
#include "llvm/CodeGen/MachineInstr.h"

namespace llvm {

/// One or more properties of an instruction class, or a field of several bits.
struct InstrProperty {
  KGPUInstrClass Class;
  uint64_t Bits;

  constexpr InstrProperty operator|(InstrProperty Other) const {
    return {Class, Bits | Other.Bits};
  }
};

namespace KGPU {
#include "KGPUProperties.inc"

/// Sets of opcodes, and maps from an opcode to its relative in another family.
enum class Family : unsigned {
#define KGPU_SET_NAMES
#include "KGPUFamilies.inc"
};
enum class OpcodeMap : unsigned {
#define KGPU_MAP_NAMES
#include "KGPUFamilies.inc"
};

bool isInFamily(unsigned Opcode, Family F);
/// The relative of \p Opcode, or 0 when it has none.
unsigned mapOpcode(unsigned Opcode, OpcodeMap Map);

} // namespace KGPU

class InstrKind {
public:
  InstrKind(unsigned Opcode) : Desc(&KGPUInsts[Opcode]) {}
  InstrKind(const MCInstrDesc &Desc) : Desc(&Desc) {}
  InstrKind(const MachineInstr &MI) : Desc(&MI.getDesc()) {}
  InstrKind(const MachineInstr *MI) : Desc(&MI->getDesc()) {}

  unsigned getOpcode() const { return Desc->Opcode; }
  const MCInstrDesc &getDesc() const { return *Desc; }
  /// One of LLVM's own opcodes, such as COPY.
  bool isGeneric() const { return Desc->Opcode <= KGPU::LastGenericOpcode; }

  /// The class of the machine word. Generic instructions count as flow: use
  /// KGPUInstrInfoBase::getInstrClass where that matters.
  KGPUInstrClass getClass() const {
    return KGPUInstrClass(Desc->TSFlags >> 6 & 0xF);
  }
  /// The hardware's opcode, which is only unique within a class.
  unsigned getISAOpcode() const { return Desc->TSFlags & 0x3F; }

  /// Obeys the repeat count of its modifier word.
  bool isRepeatable() const { return Desc->TSFlags >> 10 & 1; }
  /// Must stay in its block.
  bool isNeverSunk() const { return Desc->TSFlags >> 63; }

  /// Of the properties' class, with all of them.
  bool has(InstrProperty P) const {
    return (Desc->TSFlags & (ClassBits | P.Bits)) ==
           (uint64_t(P.Class) << 6 | P.Bits);
  }
  /// Of the properties' class, with at least one of them.
  bool hasAny(InstrProperty P) const {
    return getClass() == P.Class && Desc->TSFlags & P.Bits;
  }
  /// The value of a field; only valid in the field's class.
  unsigned get(InstrProperty Field) const {
    return (Desc->TSFlags & Field.Bits) >> countTrailingZeros(Field.Bits);
  }

  template <typename... Opcodes> bool is(Opcodes... Any) const {
    return ((Desc->Opcode == Any) || ...);
  }
  bool isIn(KGPU::Family F) const { return KGPU::isInFamily(Desc->Opcode, F); }

private:
  static constexpr uint64_t ClassBits = 0xF << 6;
  const MCInstrDesc *Desc;
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_INSTRKIND_H
