//===- WideCounters.h - Loop counters of a word -----------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_UNROLL_WIDECOUNTERS_H
#define KCLC_TRANSFORMS_UNROLL_WIDECOUNTERS_H

namespace llvm {
class Pass;

/// Lets loops count words where they count bytes or shorts to extend them.
Pass *createWideCountersPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_WIDECOUNTERS_H
