//===- ObjectChecks.h - Whether a program suits its chip ------------------===//
//
// Both checks ask the record of the thread's current chip.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_OBJECTCHECKS_H
#define KCLC_PROGRAM_OBJECTCHECKS_H

#include "kclc/program.h"
#include <string>

/// Whether \p Object may become a program for the current chip and the pointer
/// widths of \p TargetAttributes. \p Version receives its effective format
/// version, also on refusal, unless the object is too short to have a header.
bool checkForValidKGPUOBJFile(const clcifOBJBufType &Object,
                              uint32_t TargetAttributes, uint32_t &Version);

/// Checks a finished program against the register limits and for values that
/// share a constant register. What the hardware would not survive is an
/// internal error with the finding as its reason.
void VerifyMetadata(const _cl_compiler_program &Program);

/// \p Register as text: "r2.y" for prefix "r" and 9, "not_allocated" for none.
std::string getRegisterName(const char *Prefix, uint32_t Register);

#endif // KCLC_PROGRAM_OBJECTCHECKS_H
