//===- ObjectChecks.h - Check a program for the current chip ----*- C++ -*-===//
//
// Both checks use the features of the chip that the thread has selected.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_OBJECTCHECKS_H
#define KCLC_PROGRAM_OBJECTCHECKS_H

#include "kclc/program.h"
#include <string>

/// Whether \p Object can run on the current chip with the pointer widths of
/// \p TargetAttributes. Sets \p Version to the effective format version, even
/// if it returns false, unless the object is too short for a header.
bool checkForValidKGPUOBJFile(const clcifOBJBufType &Object,
                              uint32_t TargetAttributes, uint32_t &Version);

/// Checks the register limits of a program, and that no two of its values share
/// a constant register. An error that the hardware can't tolerate ends the
/// request as an internal error.
void VerifyMetadata(const _cl_compiler_program &Program);

/// Returns the name of \p Register: "r2.y" for prefix "r" and register 9, or
/// "not_allocated".
std::string getRegisterName(const char *Prefix, uint32_t Register);

#endif // KCLC_PROGRAM_OBJECTCHECKS_H
