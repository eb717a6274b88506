//===- ConversionChains.h - Integers that change their width twice -*- C++ -*-//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_CONVERSIONCHAINS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_CONVERSIONCHAINS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets one instruction do what several conversions and masks in a row do.
/// Needs SSA form.
bool joinConversions(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_CONVERSIONCHAINS_H
