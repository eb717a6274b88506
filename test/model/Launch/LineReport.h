//===- LineReport.h - Which source lines cost time ------------------------===//

#ifndef KCLC_MODEL_LINEREPORT_H
#define KCLC_MODEL_LINEREPORT_H

#include "CycleReport.h"
#include "kclc/program.h"

namespace model {

/// The most expensive lines of a program with debug information, by what limits
/// it when the processor is full.
void printLines(const CycleCounts &C, const Footprint &Needs,
                const _cl_compiler_program &Program, llvm::raw_ostream &OS);

} // namespace model

#endif // KCLC_MODEL_LINEREPORT_H
