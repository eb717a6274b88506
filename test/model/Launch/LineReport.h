//===- LineReport.h - Print the cycles of source lines --------------------===//

#ifndef KCLC_MODEL_LINEREPORT_H
#define KCLC_MODEL_LINEREPORT_H

#include "CycleReport.h"
#include "kclc/program.h"

namespace model {

/// Prints the most expensive lines of a program with debug information, by the
/// resource that limits its speed on a fully occupied processor.
void printLines(const CycleCounts &C, const Footprint &Needs,
                const _cl_compiler_program &Program, llvm::raw_ostream &OS);

} // namespace model

#endif // KCLC_MODEL_LINEREPORT_H
