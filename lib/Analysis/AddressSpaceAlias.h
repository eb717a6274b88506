//===- AddressSpaceAlias.h - Alias analysis by address space ----*- C++ -*-===//

#ifndef KCLC_ANALYSIS_ADDRESSSPACEALIAS_H
#define KCLC_ANALYSIS_ADDRESSSPACEALIAS_H

namespace llvm {
class ImmutablePass;

/// Tells alias analysis that accesses to different address spaces don't alias.
/// Exceptions are generic pointers, and address spaces that the module places
/// in the same memory. Constant memory is never written, unless the module has
/// Mark::WritesConstants.
ImmutablePass *createAddressSpaceAliasPass();

} // namespace llvm

#endif // KCLC_ANALYSIS_ADDRESSSPACEALIAS_H
