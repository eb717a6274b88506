//===- MachOpdSet.h - Decoded hardware operand ------------------*- C++ -*-===//
//
// The decoded form of an operand of the hardware's instruction, which may
// consist of several operands of the machine instruction (KGPUInstrInfoBase.h):
// a list of registers or immediates, a memory reference, a basic block or a
// global address.
//
// An instruction with a repeat count accesses its operand in each execution.
// The set then has an element for each execution, although there is only one
// machine operand.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_MACHOPDSET_H
#define KCLC_CODEGEN_TARGET_INSTR_MACHOPDSET_H

#include "Support/Recovery.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/Register.h"

namespace llvm {

class ConstantFP;
class GlobalValue;
class MachineBasicBlock;

class MachOpdSet {
public:
  enum OpdKind : uint8_t {
    None, ///< The instruction has no such operand.
    Reg,
    Imm,
    FPImm,
    Memory,
    Global,
    Block,
    LocalMemory ///< An ALU source in local memory.
  };

  struct MemoryRef {
    Register Base; ///< HW_FR for a stack slot
    Register Index;
    int32_t Offset;
    int FrameIndex; ///< -1 unless it is a stack slot
    bool HasIndex;
  };
  struct GlobalRef {
    const GlobalValue *Value;
    int32_t Offset;
  };

  OpdKind Kind = None;
  bool RptBroadcast = false; ///< All elements are equal to the first one.
  bool RptRegInc = false;    ///< The elements are consecutive registers.
  unsigned NumElems = 0;
  /// The machine operand with the first element, or with the memory base.
  unsigned FirstOpd = 0;

  MachOpdSet() : Mem() {}

  bool isReg() const { return Kind == Reg; }
  bool isImm() const { return Kind == Imm; }
  bool isMemory() const { return Kind == Memory; }
  unsigned getNumElems() const { return NumElems; }

  Register getReg(unsigned I) const { return Register(getElem(I)); }
  int32_t getImm(unsigned I) const { return int32_t(getElem(I)); }
  const ConstantFP *getFPImm(unsigned I) const;
  const MemoryRef &getMemory() const { return Mem; }
  const GlobalRef &getGlobal() const { return Address; }
  MachineBasicBlock *getBlock() const { return MBB; }

  /// Whether the operand is a register or local memory that is addressed
  /// relative to A0. The offset is also the address of a direct local access.
  bool isRegRelAddr() const { return Relative; }
  int16_t getRelOffset() const { return RelOffset; }

private:
  friend class KGPUInstrInfoBase;

  uint32_t getElem(unsigned I) const {
    if (RptRegInc || RptBroadcast)
      return first() + (RptBroadcast ? 0 : I);
    KCLC_ASSERT(I < NumElems && "idx is out of range");
    return Elems[I];
  }
  uint32_t first() const {
    KCLC_ASSERT(!Elems.empty() && "idx is out of range");
    return Elems[0];
  }

  bool Relative = false;
  int16_t RelOffset = 0;
  SmallVector<uint32_t, 10> Elems;
  union {
    const ConstantFP *FPElems[4]; ///< No operand has more.
    MemoryRef Mem;
    GlobalRef Address;
    MachineBasicBlock *MBB;
  };
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_MACHOPDSET_H
