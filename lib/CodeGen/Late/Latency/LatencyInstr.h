//===- LatencyInstr.h - Register accesses of an instruction -----*- C++ -*-===//
//
// Lists the register accesses of a machine instruction, for the pass that
// inserts waits (LatencyHandler.cpp): which registers it reads and writes, by
// which unit of the hardware, and how many cycles after the instruction issues.
//
// Some of these registers aren't among its operands. With a repeat count, an
// instruction writes the next register in each repetition, and may also read
// the next one. With relative addressing, it can use any register of an array.
//
// Some instructions have to wait for others without a common register: a
// broadcast from local memory waits for the stores before it. For these, the
// list contains events, which are accesses without a register.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_LATENCYINSTR_H
#define KCLC_CODEGEN_LATE_LATENCY_LATENCYINSTR_H

#include "CodeGen/Schedule/LatencyCalculator.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class MachineInstr;

namespace KGPU {

/// One access to a register, or an event without a register.
struct LatencyAccess {
  LatencyReg Reg;
  LatencyDepType Type;
  bool IsDef;
  /// Whether later instructions still have to wait for earlier accesses to the
  /// register. With relative addressing, for instance, the instruction may
  /// write another one.
  bool IsPartial = false;
  /// In cycles from the issue of the instruction.
  uint8_t Offset = 0;
};

/// Which registers an instruction accesses, by which unit and when.
class LatencyInstr {
public:
  /// Doesn't include null registers, which discard results.
  LatencyInstr(MachineInstr &MI, bool IsInPreamble) : MI(MI) {
    describe(IsInPreamble);
  }

  MachineInstr &getInstr() const { return MI; }

  /// Events first, then uses, then defs.
  ArrayRef<LatencyAccess> accesses() const { return Accesses; }
  /// The cycles until the next instruction issues; 0 for units that run beside
  /// the ALU.
  unsigned cycles() const { return Cycles; }

private:
  struct Timing;

  void addEvent(LatencyDepType Type);
  void add(MCRegister Reg, LatencyDepType Type, bool IsDef, unsigned Offset = 0,
           bool IsPartial = false);
  void addUses(LatencyDepType Type);
  void addDefs(LatencyDepType Type);

  void describe(bool IsInPreamble);
  void describeInternal();
  void describeALU(bool IsInPreamble);
  void addALUSource(unsigned N, LatencyDepType Type, const Timing &Time);
  void addALUResults(LatencyDepType Type, const Timing &Time);
  void describeEFU();
  void describeTexture(LatencyDepType Src, LatencyDepType Dst);
  void describeMemory();
  void describeRay();

  MachineInstr &MI;
  SmallVector<LatencyAccess, 8> Accesses;
  unsigned Cycles = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_LATENCYINSTR_H
