//===- AddressSpaceAlias.h - Kinds of memory do not overlap -----*- C++ -*-===//

#ifndef KCLC_ANALYSIS_ADDRESSSPACEALIAS_H
#define KCLC_ANALYSIS_ADDRESSSPACEALIAS_H

namespace llvm {
class ImmutablePass;

/// Tells LLVM's alias analysis that a store to one kind of memory leaves the
/// others alone, and that nothing writes constant memory, unless the module
/// says otherwise (Mark::WritesConstants).
ImmutablePass *createAddressSpaceAliasPass();

} // namespace llvm

#endif // KCLC_ANALYSIS_ADDRESSSPACEALIAS_H
