//===- NaNAnalysis.h - Find values that are never a NaN ---------*- C++ -*-===//

#ifndef KCLC_IR_NANANALYSIS_H
#define KCLC_IR_NANANALYSIS_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class SelectInst;
class Value;

namespace KGPU {

/// Analyses whether a value is never a NaN, also for PHI nodes, and for values
/// that are only selected after a comparison. All paths share the limit of
/// steps, since each stage of a sorting network doubles the number of paths.
class NaNAnalysis {
public:
  bool isNeverNaN(const Value *V);

private:
  bool isOperandNeverNaN(const SelectInst &Select, bool IfTrue);

  unsigned StepsLeft = 64;
  /// PHI nodes that are never a NaN if none of their incoming values is.
  SmallVector<const Value *, 16> Assumed;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_NANANALYSIS_H
