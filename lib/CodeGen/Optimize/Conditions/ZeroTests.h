//===- ZeroTests.h - Logical results compared with 0 ------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_ZEROTESTS_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_ZEROTESTS_H

namespace llvm {
class MachineFunction;
namespace KGPU {
/// Lets "x & y" write the predicate of a branch that wants to know whether it
/// is 0. Expects no further use for "and" as a part of other instructions.
bool foldZeroTests(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_ZEROTESTS_H
