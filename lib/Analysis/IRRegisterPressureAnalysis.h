//===- IRRegisterPressureAnalysis.h - Registers that IR needs ---*- C++ -*-===//
//
// Estimates how many registers of 32 bits the values need that are alive in a
// block, long before code is generated. The option -irpressure-after asks for
// it, to follow the figures through the passes. The module holds the last ones:
//
//   !kgpu.ir.register.pressure = !{!0}       one record for each function
//   !0 = !{void ()* @f, !1, ...}             and in it one for each block:
//   !1 = !{!"name", i32 most at once, i32 used here from elsewhere or live
//          through, i32 live through, i32 the first less the third and last,
//          i32 defined here and live behind it}
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H
#define KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H

namespace llvm {
class FunctionPass;

FunctionPass *createIRRegisterPressureAnalysisPass();

} // namespace llvm

#endif // KCLC_ANALYSIS_IRREGISTERPRESSUREANALYSIS_H
