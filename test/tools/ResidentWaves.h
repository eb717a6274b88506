//===- ResidentWaves.h - Compute how many waves run at once -----*- C++ -*-===//
//
// The registers of a kernel limit the number of waves on a processor, and its
// local memory the number of work-groups.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_TOOLS_RESIDENTWAVES_H
#define KCLC_TEST_TOOLS_RESIDENTWAVES_H

#include "kclc/program.h"

/// Returns the number of work-items in a wave of \p K on the current chip.
unsigned getWaveSize(const _cl_compiler_kernel_ddl &K);

/// Returns the number of work-items in the largest work-groups that \p K can
/// have on the current chip. Those of a group with barriers have to run at
/// once.
unsigned getMaxGroupSize(const _cl_compiler_kernel_ddl &K);

struct ResidentWaves {
  unsigned Size;   ///< Work-items of a wave.
  unsigned Count;  ///< Waves on a processor.
  unsigned Groups; ///< Work-groups for which there is local memory.
};

/// \p GroupBytes is the local memory of a work-group, with that of arguments.
/// For an unknown \p GroupSize of 0, returns the waves of the largest groups.
ResidentWaves getResidentWaves(const _cl_compiler_program &Program,
                               uint32_t Kernel, unsigned GroupSize,
                               unsigned GroupBytes);

#endif // KCLC_TEST_TOOLS_RESIDENTWAVES_H
