//===- AddressSpaceAlias.h - Alias analysis by address space ----*- C++ -*-===//
//
// An alias analysis that compares address spaces: accesses to different address
// spaces don't alias. Exceptions are generic pointers, which may alias all but
// constants and uniform registers, and address spaces that overlap according to
// the metadata of the module. In the same address space, it compares addresses
// that are constant integers. Accesses whose ranges the program compares at run
// time don't alias either (Mark::CheckedRange).
//
// Also tells other passes which memory is constant: nothing writes to the
// address space of constants, unless the module has Mark::WritesConstants, or
// to structures that a kernel gets by value.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_ADDRESSSPACEALIAS_H
#define KCLC_ANALYSIS_ADDRESSSPACEALIAS_H

namespace llvm {
class ImmutablePass;

/// Adds the analysis to those that LLVM's passes query.
ImmutablePass *createAddressSpaceAliasPass();

} // namespace llvm

#endif // KCLC_ANALYSIS_ADDRESSSPACEALIAS_H
