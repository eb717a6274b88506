//===- ProgramBuilder.h - Create the program record of an object ----------===//
//
// Runtimes use a program through its record. The object comes from the linker,
// or from an application that stored it years ago: if it is corrupt, the result
// is an error record.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_PROGRAMBUILDER_H
#define KCLC_PROGRAM_PROGRAMBUILDER_H

#include "Chip/ChipID.h"
#include "kclc/program.h"
#include <string>

/// Creates the record of the object \p Data for \p Target, the chip that the
/// thread has selected. \p Log is the build log of the request so far. Errors
/// are appended to it, and the record gets a copy.
///
/// With \p Copy, the caller keeps \p Data. Otherwise this function takes
/// ownership of it, even if it fails, and \p Data must have been allocated with
/// new char[]. \p PrintfMetadata may be null; its third word is its size.
///
/// Returns null only if there is no data. If the object can't be used, the
/// record contains an error code instead of a program.
_cl_compiler_program *generateExecutableFromBinary(
    const char *Data, uint32_t Size, std::string &Log, E_KGPU_ASICCHIPID Target,
    uint32_t TargetAttributes, bool Copy, const void *PrintfMetadata);

#endif // KCLC_PROGRAM_PROGRAMBUILDER_H
