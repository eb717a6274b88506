//===- ProgramBuilder.h - From a program object to its record -------------===//
//
// Every executable passes here, whether a link has just made the object or a
// caller loads one that it stored years ago. Damage anywhere in the object ends
// in an error record, never in a crash.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_PROGRAMBUILDER_H
#define KCLC_PROGRAM_PROGRAMBUILDER_H

#include "Chip/ChipID.h"
#include "kclc/program.h"
#include <string>

/// Builds the record of the object \p Data for the current chip, \p Target.
/// \p Log is the request's build log so far; reasons for a refusal are added
/// to it and the record keeps a copy.
///
/// With \p Copy the caller keeps \p Data; without it the bytes, made by
/// new char[], belong to this function in every outcome. \p PrintfMetadata may
/// be null; its length stands in its third word.
///
/// Null only when there are no bytes; an error code in the record otherwise
/// tells that there is no program.
_cl_compiler_program *generateExecutableFromBinary(
    const char *Data, uint32_t Size, std::string &Log, E_KGPU_ASICCHIPID Target,
    uint32_t TargetAttributes, bool Copy, const void *PrintfMetadata);

#endif // KCLC_PROGRAM_PROGRAMBUILDER_H
