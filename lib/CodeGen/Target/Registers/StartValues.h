//===- StartValues.h - Registers with initial values ------------*- C++ -*-===//
//
// The runtime or the hardware writes values such as the size of the work-group
// to registers before a program starts. tables/start-values.txt lists them.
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

/// The kinds of programs with such values.
enum class StartedProgram : uint8_t { Kernel, DXCompute, GLCompute };

struct StartRegister {
  uint8_t Category = 0; ///< Symbol category. 0: there is no such register.
  uint8_t Index = 0;    ///< Index in the category's register class.

  explicit operator bool() const { return Category; }
  MCRegister getFirst() const;
};

struct StartValueInfo {
  StringLiteral Global;
  uint8_t NumWords; ///< 0: the size of a pointer to global memory.
  StartRegister Registers[3];

  const StartRegister &in(StartedProgram Program) const {
    return Registers[unsigned(Program)];
  }
};

ArrayRef<StartValueInfo> getStartValues();
const StartValueInfo &getInfo(StartValue Value);
/// Returns the value that the global \p Name represents in kernels, or null if
/// it is another global.
const StartValueInfo *findKernelStartValue(StringRef Name);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_STARTVALUES_H
