//===- PlainInstructions.h - Arithmetic without modifiers -------*- C++ -*-===//
//
// Most folds take instructions together only if their words ask for nothing
// beside the operation. Notes of the compiler don't count.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H

#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"

namespace llvm {
namespace KGPU {

/// Whether \p MI does no more than its opcode says, and what \p Allowed asks
/// for.
inline bool isPlain(const MachineInstr &MI, uint64_t Allowed = 0) {
  constexpr uint64_t Notes =
      Mod::AddressArithmetic.mask() | Mod::Uniformity.mask();
  return (KGPUInstrInfo::getModifierVal(MI) & ~(Notes | Allowed)) ==
         Mod::Default;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H
