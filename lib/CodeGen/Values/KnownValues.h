//===- KnownValues.h - What is known of numbers in registers ----*- C++ -*-===//
//
// IR has folded all that it can see. What selection adds around it may still do
// less than it looks: a mask of bits that are zero, a comparison of numbers
// whose ranges lie apart.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_VALUES_KNOWNVALUES_H
#define KCLC_CODEGEN_VALUES_KNOWNVALUES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/Register.h"
#include "llvm/Support/KnownBits.h"

namespace llvm {
class MachineFunction;
class MachineInstr;
class MachineRegisterInfo;

namespace KGPU {

/// The known bits of all integers in general registers of a function in SSA
/// form, as it is when this is made.
class KnownValues {
public:
  explicit KnownValues(const MachineFunction &MF);

  /// Of \p Width bits; nothing is known of other registers.
  KnownBits get(Register Reg, unsigned Width) const;
  /// To be called when \p Reg gets another value.
  void forget(Register Reg) { Values.erase(Reg); }
  /// Of what \p MI reads as its source \p Src, without its modifier.
  KnownBits getSource(const MachineInstr &MI, unsigned Src,
                      unsigned Width) const;
  /// The bits of the result of \p MI, or 0 when it is none of these registers.
  unsigned getWidth(const MachineInstr &MI) const;

private:
  KnownBits compute(const MachineInstr &MI, unsigned Width) const;
  KnownBits computeTwo(const MachineInstr &MI, unsigned Width) const;
  KnownBits join(const MachineInstr &Phi, unsigned Width) const;
  KnownBits convert(const MachineInstr &MI, unsigned Width) const;

  const MachineRegisterInfo &MRI;
  DenseMap<Register, KnownBits> Values; ///< without those of which nothing is
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_VALUES_KNOWNVALUES_H
