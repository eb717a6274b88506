//===- StartValues.h - What registers hold from the start -------*- C++ -*-===//
//
// tables/start-values.txt lists the values that the runtime or the hardware
// puts into registers before a program starts.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERS_STARTVALUES_H
#define KCLC_CODEGEN_TARGET_REGISTERS_STARTVALUES_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/MC/MCRegister.h"

namespace llvm {
namespace KGPU {

enum class StartValue : uint8_t {
#define KCLC_START_VALUES
#include "StartValues.inc"
#undef KCLC_START_VALUES
};

/// Programs that get start values.
enum class StartedProgram : uint8_t { Kernel, DXCompute, GLCompute };

struct StartRegister {
  uint8_t Category = 0; ///< of the symbol; 0: there is no such register
  uint8_t Index = 0;    ///< in the category's register class

  explicit operator bool() const { return Category; }
  MCRegister getFirst() const;
};

struct StartValueInfo {
  StringLiteral Global;
  uint8_t NumWords; ///< 0: those of a pointer to global memory
  StartRegister Registers[3];

  const StartRegister &in(StartedProgram Program) const {
    return Registers[unsigned(Program)];
  }
};

ArrayRef<StartValueInfo> getStartValues();
const StartValueInfo &getInfo(StartValue Value);
/// What the global \p Name stands for in kernels; null for other globals.
const StartValueInfo *findKernelStartValue(StringRef Name);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_STARTVALUES_H
