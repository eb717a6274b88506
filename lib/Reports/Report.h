//===- Report.h - Print a report of a program -------------------*- C++ -*-===//

#ifndef KCLC_REPORTS_REPORT_H
#define KCLC_REPORTS_REPORT_H

#include "kclc/program.h"
#include <string>

/// Returns the status of the build, its log, and the metadata.
std::string writeMetadataFileToString(const _cl_compiler_program *Program);

/// Writes the metadata, the disassembly and the instruction statistics to
/// \p Text. The thread must have selected the chip of \p Program. After an
/// internal error, the caller has to release \p Text.
void writeReport(const _cl_compiler_program &Program, std::string &Text);

#endif // KCLC_REPORTS_REPORT_H
