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

/// Whether \p MI does no more than its opcode says.
inline bool isPlain(const MachineInstr &MI) {
  constexpr uint64_t Notes =
      Mod::AddressArithmetic.mask() | Mod::Uniformity.mask();
  return (KGPUInstrInfo::getModifierVal(MI) & ~Notes) == Mod::Default;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_PLAININSTRUCTIONS_H
