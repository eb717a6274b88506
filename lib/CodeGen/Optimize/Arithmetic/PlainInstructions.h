//===- PlainInstructions.h - Arithmetic without modifiers -------*- C++ -*-===//
//
// Most folds only combine instructions whose modifier word has its default
// value. Bits that only inform later passes are ignored.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H

#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"

namespace llvm {
namespace KGPU {

/// Whether \p MI has no modifiers besides those in \p Allowed.
inline bool isPlain(const MachineInstr &MI, uint64_t Allowed = 0) {
  constexpr uint64_t Markers =
      Mod::AddressArithmetic.mask() | Mod::Uniformity.mask();
  return (KGPUInstrInfo::getModifierVal(MI) & ~(Markers | Allowed)) ==
         Mod::Default;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H
