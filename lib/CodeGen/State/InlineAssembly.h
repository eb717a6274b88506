//===- InlineAssembly.h - Operands of assembly in kernels -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_STATE_INLINEASSEMBLY_H
#define KCLC_CODEGEN_STATE_INLINEASSEMBLY_H

#include "llvm/ADT/DenseMap.h"
#include <string>
#include <vector>

namespace llvm {
class MachineInstr;

namespace KGPU {

/// The machine operands of one constraint.
struct OperandInfo {
  unsigned First = 0;
  unsigned Count = 0;
  std::vector<std::string> Codes;
  /// The statement does not say what it waits for: leave it alone.
  bool DisableLatencyFill = false;
};

/// The instruction itself has bare operands. Selection states here, for each
/// number that the text can refer to, which ones belong to it.
using InlineAsmOperands =
    DenseMap<const MachineInstr *, std::vector<OperandInfo>>;

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_INLINEASSEMBLY_H
