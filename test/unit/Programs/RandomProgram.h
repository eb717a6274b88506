//===- RandomProgram.h - OpenCL C functions with no purpose -----*- C++ -*-===//
//
// Whatever compiles the text must get the same results: nothing in it is left
// to the implementation.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNIT_PROGRAMS_RANDOMPROGRAM_H
#define KCLC_TEST_UNIT_PROGRAMS_RANDOMPROGRAM_H

#include <cstdint>
#include <string>

/// A program with the function
///
///   void body(global const uint *in, global uint *out, local uint *mine)
///
/// which reads and writes eight words; the local ones are its own, four of them
/// or as many as it defines MINE to be.
std::string writeRandomProgram(uint64_t Seed);

#endif // KCLC_TEST_UNIT_PROGRAMS_RANDOMPROGRAM_H
