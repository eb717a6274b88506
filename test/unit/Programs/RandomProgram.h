//===- RandomProgram.h - Generate random OpenCL C programs ------*- C++ -*-===//
//
// The results don't depend on optimisations or on the target.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNIT_PROGRAMS_RANDOMPROGRAM_H
#define KCLC_TEST_UNIT_PROGRAMS_RANDOMPROGRAM_H

#include <cstdint>
#include <string>

/// Returns a program with the function
///
///   void body(global const uint *in, global uint *out, local uint *mine)
///
/// which reads and writes eight words. "mine" has MINE words for this
/// work-item, by default four.
std::string writeRandomProgram(uint64_t Seed);

#endif // KCLC_TEST_UNIT_PROGRAMS_RANDOMPROGRAM_H
