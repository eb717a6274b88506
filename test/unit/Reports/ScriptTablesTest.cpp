//===- ScriptTablesTest.cpp - Test reports of compute scripts -------------===//

#include "Reports/MetadataSections.h"
#include "kclc/program.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;

static void append(std::string &Table, std::initializer_list<uint32_t> Words) {
  for (uint32_t Word : Words)
    for (unsigned I = 0; I < 4; ++I)
      Table += char(Word >> 8 * I);
}

static void addFunction(std::string &Table, StringRef Name) {
  append(Table, {uint32_t(8 + Name.size()), uint32_t(Name.size())});
  Table += Name;
}

/// \p Users is a bit mask of the functions that use the global.
static void addGlobal(std::string &Table, StringRef Name, uint32_t Kind,
                      uint32_t Access, uint32_t Users) {
  const uint32_t Bits = 44 + Name.size() + 1;
  append(Table, {Bits + 4, 20, 2, 4, 8, 0, Kind, Access, 64, 0, Bits});
  Table += Name;
  Table += '\0';
  append(Table, {Users});
}

static std::string print(const _cl_compiler_program &Program) {
  std::string Text;
  raw_string_ostream OS(Text);
  DumpDICLMetadata(OS, Program);
  const char Language[] = "\"OpenCL\"";
  return OS.str().substr(OS.str().find(Language) + strlen(Language));
}

TEST(ScriptTables, Program) {
  std::string Functions, Globals;
  append(Functions, {0, 2});
  addFunction(Functions, "init");
  addFunction(Functions, "step");
  append(Globals, {0, 3});
  addGlobal(Globals, "seed", 3, 0, 3);
  addGlobal(Globals, "unused", 25, 2, 0);
  addGlobal(Globals, "image", 27, 1, 2);

  _cl_compiler_rs_globals Tables = {
      reinterpret_cast<const uint8_t *>(Globals.data()),
      reinterpret_cast<const uint8_t *>(Functions.data())};
  _cl_compiler_rs_kernel_info Info = {};
  Info.num_inputs = 2;
  Info.first_input = 1;
  Info.flags = CL_COMPILER_SCRIPT_UNSAFE_WRITE;
  Info.output = Info.user_data = Info.random_seed = 4; // No argument.
  Info.z_offset = 3;
  Info.parent_kernel = -1;
  uint32_t Words[] = {0b101, 0};
  _cl_compiler_kernel_dil Kernel = {};
  Kernel.rs_kernel_info = &Info;
  Kernel.rs_global_words = Words;
  Kernel.num_rs_global_words = 2;
  _cl_compiler_program Program = {};
  Program.rs_globals = &Tables;
  EXPECT_EQ(print(Program), R"(,
  "Invokable functions which access outside global memory" :
   "init , step",
  "Globals accessed by Renderscript Invokable functions": {
   "seed" :"init,step",

   "image" :"step"
},
  "Number of kernels": "0")");

  Program.num_kernels = 1;
  Program.kernels = &Kernel;
  const std::string Text = print(Program);
  const size_t Launch = Text.find(",\n      \"attr\"");
  ASSERT_NE(Launch, std::string::npos);
  EXPECT_EQ(Text.substr(Launch), R"--(,
      "attr": "unsafe write",
      "rs_input_arg": "1",
      "rs_input_stride_arg": "0",
      "rs_input_elementSize_arg": "0",
      "rs_input_arg": "4",
      "rs_input_stride_arg": "3",
      "rs_input_elementSize_arg": "3",
   "Access Globals:" {
,
       "seed  (attr":" PASS_BY_VALUE | sam_id | read_only)",
         "Reg"       :  "c20",
         "#Elements" :  "2",
         "Src Size"  :  "4 bytes",
         "Dst Size"  :  "8 bytes",
         "Alloc Size"  :  "64 bytes",
       "image  (attr":" PASS_BY_VALUE | rs_allocation | write_only)",
         "Reg"       :  "c20",
         "#Elements" :  "2",
         "Src Size"  :  "4 bytes",
         "Dst Size"  :  "8 bytes",
         "Alloc Size"  :  "64 bytes"
},
}},
)--");
}
