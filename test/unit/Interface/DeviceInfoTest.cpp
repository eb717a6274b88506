// The device information that cl_compiler.h lists for runtimes: programs that
// use all of it have to compile and link on every generation.

#include "Compiler.h"
#include "gtest/gtest.h"
#include <sstream>

static constexpr struct {
  unsigned Chip, MaxParameterBytes;
} Devices[] = {{0x06010000, 1728},
               {0x06030000, 3776},
               {0x07020000, 3776},
               {0x44021400, 3776}};

TEST(DeviceInfo, ProgramsSeeAllExtensionsAndFeatures) {
  constexpr const char *Extensions =
      "3d_image_writes byte_addressable_store depth_images "
      "extended_bit_ops fp16 global_int32_base_atomics "
      "global_int32_extended_atomics int64_base_atomics "
      "int64_extended_atomics integer_dot_product kernel_clock "
      "local_int32_base_atomics local_int32_extended_atomics mipmap_image "
      "srgb_image_writes subgroup_ballot subgroup_extended_types "
      "subgroup_non_uniform_arithmetic subgroup_non_uniform_vote "
      "subgroup_rotate subgroup_shuffle subgroup_shuffle_relative";
  constexpr const char *Features =
      "3d_image_writes atomic_order_acq_rel atomic_order_seq_cst "
      "atomic_scope_all_devices atomic_scope_device device_enqueue "
      "generic_address_space images int64 "
      "integer_dot_product_input_4x8bit "
      "integer_dot_product_input_4x8bit_packed kernel_clock_scope_device "
      "kernel_clock_scope_sub_group kernel_clock_scope_work_group pipes "
      "program_scope_global_variables read_write_images subgroups "
      "work_group_collective_functions";
  std::string Source = "#ifndef cles_khr_int64\n#error\n#endif\n";
  for (const auto &[Prefix, Names] :
       {std::pair("cl_khr_", Extensions), std::pair("__opencl_c_", Features)}) {
    std::istringstream Words(Names);
    for (std::string Word; Words >> Word;)
      Source +=
          "#ifndef " + (Prefix + Word) + "\n#error " + Word + "\n#endif\n";
  }
  Compiler C;
  for (const auto &D : Devices)
    EXPECT_EQ(logOf(C.compile(Source.c_str(), "-cl-std=CL3.0",
                              cl_compiler_target(D.Chip))),
              "Pass");
}

/// Returns \p Count copies of \p Text, in which "#" is the number of the copy.
static std::string repeat(std::string Text, unsigned Count) {
  std::string Result;
  for (unsigned N = 0; N != Count; ++N)
    for (char Letter : Text)
      Result += Letter == '#' ? std::to_string(N) : std::string(1, Letter);
  return Result;
}

TEST(DeviceInfo, KernelsMayReachEachLimit) {
  Compiler C;
  for (const auto &D : Devices) {
    const auto Chip = cl_compiler_target(D.Chip);
    // The address of the buffer is a parameter, too.
    const unsigned NumValues = D.MaxParameterBytes / 4 - 1;
    const std::string Sources[] = {
        "kernel void values(global int *p" + repeat(", int a#", NumValues) +
            ") {" + repeat("*p = *p * 3 + a#;", NumValues) + "}",
        "kernel void reads(global float4 *p" +
            repeat(", read_only image2d_t a#", 128) + ") {" +
            repeat("*p += read_imagef(a#, (int2)(1));", 128) + "}",
        "kernel void writes(global float4 *p" +
            repeat(", read_write image2d_t a#", 32) +
            repeat(", write_only image2d_t b#", 32) + ") {" +
            repeat("write_imagef(a#, (int2)(1), *p);", 32) +
            repeat("write_imagef(b#, (int2)(1), *p);", 32) + "}",
        "kernel void samplers(global float4 *p, read_only image2d_t i" +
            repeat(", sampler_t a#", 16) + ") {" +
            repeat("*p += read_imagef(i, a#, (float2)(1));", 16) + "}",
        "kernel void memory(global int *p) { local int a[8192];"
        "a[*p] = 1; barrier(CLK_LOCAL_MEM_FENCE); *p = a[*p + 1]; }"};
    for (const std::string &Source : Sources) {
      const Handle Compiled = C.compile(Source.c_str(), "-cl-std=CL2.0", Chip);
      EXPECT_EQ(logOf(Compiled), "Pass");
      EXPECT_EQ(logOf(C.link({&Compiled}, "", Chip)), "Pass");
    }
  }
}
