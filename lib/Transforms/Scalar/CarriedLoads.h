//===- CarriedLoads.h - What an earlier iteration has read ------*- C++ -*-===//
//
// Loops that look for the largest number often keep only its place, and read
// the number again each time:
//
//   for (int i = 1; i < n; i++)            float b = a[m];
//     if (a[i] > a[m])                     for (int i = 1; i < n; i++) {
//       m = i;                       ->      float v = a[i];
//                                            if (v > b) { m = i; b = v; }
//                                          }
//
// Here the loop carries the number along, unless something may change it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_CARRIEDLOADS_H
#define KCLC_TRANSFORMS_SCALAR_CARRIEDLOADS_H

namespace llvm {
class FunctionPass;

/// Needs selects for short branches, and loops that test at their end.
FunctionPass *createCarriedLoadsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_CARRIEDLOADS_H
