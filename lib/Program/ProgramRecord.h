//===- ProgramRecord.h - The record behind an executable handle -----------===//
//
// Layouts are in kclc/program.h. A record belongs to one handle and does not
// change between its construction and its release.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_PROGRAMRECORD_H
#define KCLC_PROGRAM_PROGRAMRECORD_H

#include "kclc/program.h"
#include "llvm/ADT/StringRef.h"

/// A record that only says why there is no program. \p ErrorCode is the
/// caller's code; an empty \p Log leaves the record without one.
_cl_compiler_program *createErrorProgram(uint32_t ErrorCode,
                                         llvm::StringRef Log);

/// Releases \p Program with all it owns and clears the caller's pointer.
void cl_free_linked_program(_cl_compiler_program *&Program);

/// Null for an error record.
inline const clcifOBJBufType *
cl_get_linked_program_object(const _cl_compiler_program *Program) {
  return Program->obj_buffer;
}

/// An owned, terminated copy of \p Text for a field of a record.
const char *copyText(llvm::StringRef Text);

#endif // KCLC_PROGRAM_PROGRAMRECORD_H
