//===- IRRegisterPressureAnalysis.h - Estimate register pressure in IR ----===//
//
// Estimates how many 32-bit registers the live values of each block need, from
// IR. The option -irpressure-after runs it after the passes that it names, to
// compare their effect. The module contains the latest results:
//
//   !kgpu.ir.register.pressure = !{!0}       one record for each function
//   !0 = !{void ()* @f, !1, ...}             with one record for each block:
//   !1 = !{!"name", i32 peak, i32 live-in, i32 live-through,
//          i32 peak - live-through - last, i32 defined here and live-out}
//
// Live-in includes the values that PHI nodes of the block use.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H
#define KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H

namespace llvm {
class FunctionPass;

FunctionPass *createIRRegisterPressureAnalysisPass();

} // namespace llvm

#endif // KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H
