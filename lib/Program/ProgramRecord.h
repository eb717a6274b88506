//===- ProgramRecord.h - Create and release program records -----*- C++ -*-===//
//
// Runtimes get a program as a record with the layout in kclc/program.h. It
// belongs to one executable handle, and doesn't change until it is released.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_PROGRAMRECORD_H
#define KCLC_PROGRAM_PROGRAMRECORD_H

#include "kclc/program.h"
#include "llvm/ADT/StringRef.h"

/// Creates a record with an error code instead of a program. It has no build
/// log if \p Log is empty.
_cl_compiler_program *createErrorProgram(uint32_t ErrorCode,
                                         llvm::StringRef Log);

/// Releases \p Program with all its members, and sets the pointer to null.
void cl_free_linked_program(_cl_compiler_program *&Program);

/// Returns null for an error record.
inline const clcifOBJBufType *
cl_get_linked_program_object(const _cl_compiler_program *Program) {
  return Program->obj_buffer;
}

/// Returns a zero-terminated copy of \p Text, to be owned by a record.
const char *copyText(llvm::StringRef Text);

#endif // KCLC_PROGRAM_PROGRAMRECORD_H
