//===- BusiestPlace.h - Where most registers are in use ---------*- C++ -*-===//
//
// The registers of a kernel limit how many of its waves run, and they count up
// to the highest one. So behind the register allocator the highest one decides
// here, and in front of it how many there are. For dumps of machine code.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PRESSURE_BUSIESTPLACE_H
#define KCLC_CODEGEN_PRESSURE_BUSIESTPLACE_H

#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineFunction;
class MachineInstr;

namespace KGPU {

struct BusiestPlace {
  const MachineInstr *Instruction = nullptr; ///< Null without registers.
  /// General registers that hold something for later, or that it writes.
  unsigned Full = 0, Half = 0;
  Register Highest; ///< None while registers are virtual.
};
BusiestPlace findBusiestPlace(const MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_BUSIESTPLACE_H
