//===- KnownValues.h - Known bits of machine registers ----------*- C++ -*-===//
//
// Computes which bits of integer results are known, like LLVM's
// computeKnownBits for IR. Passes over IR have folded what they could, but
// instruction selection adds instructions that can be redundant, such as a mask
// of bits that are 0, or a comparison with a known result.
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

/// The known bits of all virtual general registers of a function in SSA form.
/// They are computed by the constructor and not updated.
class KnownValues {
public:
  explicit KnownValues(const MachineFunction &MF);

  /// The known bits of \p Reg; none if it isn't \p Width bits wide.
  KnownBits get(Register Reg, unsigned Width) const;
  /// Has to be called if a pass changes the value of \p Reg.
  void forget(Register Reg) { Values.erase(Reg); }
  /// The known bits of source \p Src of \p MI, before its source modifier.
  KnownBits getSource(const MachineInstr &MI, unsigned Src,
                      unsigned Width) const;
  /// The width in bits of the virtual general register that \p MI defines; 0 if
  /// it defines none or several.
  unsigned getWidth(const MachineInstr &MI) const;

private:
  KnownBits compute(const MachineInstr &MI, unsigned Width) const;
  KnownBits computeALU2(const MachineInstr &MI, unsigned Width) const;
  KnownBits computePhi(const MachineInstr &Phi, unsigned Width) const;
  KnownBits computeConversion(const MachineInstr &MI, unsigned Width) const;

  const MachineRegisterInfo &MRI;
  DenseMap<Register, KnownBits> Values; ///< Registers with known bits only.
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_VALUES_KNOWNVALUES_H
