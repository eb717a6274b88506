//===- IRRegisterPressureAnalysis.h - Estimate register pressure in IR ----===//
//
// For developers of passes: estimates from IR how many 32-bit registers the
// live values of each block need. With -irpressure-after=PASS,..., the analysis
// runs after each of these passes, to compare how they change the register
// pressure. The metadata of the module contains the latest result:
//
//   !kgpu.ir.register.pressure = !{!0}       one record for each function
//   !0 = !{void ()* @f, !1, ...}             with one record for each block:
//   !1 = !{!"name", i32 9, i32 4, i32 2, i32 4, i32 3}
//
// The numbers of a block are, in this order:
//
// - the maximum pressure in the block
// - the live-ins, including some values that PHI nodes use
// - the live-ins that are also live-out
// - all others at the maximum: the first number minus the third and the last
// - the values that the block defines and that are live-out
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H
#define KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H

namespace llvm {
class FunctionPass;

FunctionPass *createIRRegisterPressureAnalysisPass();

} // namespace llvm

#endif // KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H
