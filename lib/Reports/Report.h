//===- Report.h - All there is to know of a program -------------*- C++ -*-===//

#ifndef KCLC_REPORTS_REPORT_H
#define KCLC_REPORTS_REPORT_H

#include "kclc/program.h"
#include <string>

/// Whether the build succeeded, its log, and the sections of metadata.
std::string writeMetadataFileToString(const _cl_compiler_program *Program);

/// The summary, the machine code and its statistics. The thread's chip is the
/// program's. An internal error leaves \p Text to the caller.
void writeReport(const _cl_compiler_program &Program, std::string &Text);

#endif // KCLC_REPORTS_REPORT_H
