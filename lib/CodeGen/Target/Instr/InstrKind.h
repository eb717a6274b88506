//===- InstrKind.h - Properties of opcodes ----------------------*- C++ -*-===//
//
// Queries that only depend on the opcode have an InstrKind as parameter, to
// which opcodes and instructions convert. Properties are bits of
// MCInstrDesc::TSFlags, whose layout depends on the instruction class. Families
// are sets of opcodes without such a bit, from tables/families.txt.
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
/// Returns the opcode that \p Map has for \p Opcode, or 0 if it has none.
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
  /// Whether this is one of LLVM's generic opcodes, such as COPY.
  bool isGeneric() const { return Desc->Opcode <= KGPU::LastGenericOpcode; }

  /// Returns the class of the instruction word. For generic instructions this
  /// is KIC_FLOW: use KGPUInstrInfoBase::getInstrClass where that matters.
  KGPUInstrClass getClass() const {
    return KGPUInstrClass(Desc->TSFlags >> 6 & 0xF);
  }
  /// Returns the opcode in the instruction word, which is only unique within
  /// its class.
  unsigned getISAOpcode() const { return Desc->TSFlags & 0x3F; }

  /// Whether the modifier word can have a repeat count.
  bool isRepeatable() const { return Desc->TSFlags >> 10 & 1; }
  /// Whether MachineSink must not move the instruction to another block.
  bool isNeverSunk() const { return Desc->TSFlags >> 63; }

  /// Whether the opcode has the class of \p P and all of its properties.
  bool has(InstrProperty P) const {
    return (Desc->TSFlags & (ClassBits | P.Bits)) ==
           (uint64_t(P.Class) << 6 | P.Bits);
  }
  /// Whether the opcode has the class of \p P and at least one of its
  /// properties.
  bool hasAny(InstrProperty P) const {
    return getClass() == P.Class && Desc->TSFlags & P.Bits;
  }
  /// Returns the value of \p Field. The opcode must have the field's class.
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
