#include "Compiler.h"
#include "kclc/program.h"
#include "gtest/gtest.h"
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

static uint32_t kindOf(const Handle &H) {
  return cl_compiler_query_handle_type(H.get());
}
static uint32_t codeOf(const Handle &H) {
  return cl_compiler_get_error_code(H.get());
}

TEST(Link, LibrariesHoldAllInputs) {
  Compiler C;
  Handle Helper = C.compile("int helper(int i) { return i * 3; }");
  Handle User = C.compile("int helper(int i);"
                          "kernel void k(global int *p) { *p = helper(*p); }");
  Handle Library = C.link({&Helper, &User}, "-create-library");
  EXPECT_EQ(kindOf(Library), CL_COMPILER_HANDLE_LIBRARY);
  EXPECT_EQ(codeOf(Library), CL_COMPILER_SUCCESS);
  EXPECT_EQ(logOf(Library), "Pass");
  // It is an input like any other, also after it has been stored.
  Handle Loaded = load(store(Library));
  EXPECT_EQ(codeOf(C.link({&Loaded}, "-create-library")), CL_COMPILER_SUCCESS);

  Handle Twice = C.link({&Helper, &Library}, "-create-library");
  EXPECT_EQ(kindOf(Twice), CL_COMPILER_HANDLE_LIBRARY);
  EXPECT_EQ(codeOf(Twice), CL_COMPILER_LINK_ERROR);
  EXPECT_NE(logOf(Twice).find("symbol multiply defined"), std::string::npos);
}

// An instance keeps the module of its last compile and links that; from other
// handles it reads the bitcode.
TEST(Link, KeptModulesGiveTheSameProgram) {
  Compiler C;
  unsigned Count = 0;
  for (const auto &File :
       std::filesystem::recursive_directory_iterator(KERNELS)) {
    if (File.path().extension() != ".cl")
      continue;
    std::stringstream Source;
    Source << std::ifstream(File.path()).rdbuf();
    for (const char *Options : {"-cl-std=CL2.0", "-cl-std=CL2.0 -O0"}) {
      Handle Compiled = C.compile(Source.str().c_str(), Options);
      const std::string Kept = store(C.link({&Compiled}, ""));
      EXPECT_EQ(Kept, store(C.link({&Compiled}, ""))) << File.path();
      Count += !Kept.empty();
    }
  }
  EXPECT_GT(Count, 20u);
}

// What optimisation has left for the link gets done without it, too.
TEST(Link, OptimisedModulesNeedNoOptimisation) {
  Compiler C;
  const char *Sources[][2] = {
      // No kernel reaches the function before the link.
      {"float4 read(read_only image2d_t i, int2 c) { return read_imagef(i, c); "
       "}"
       "kernel void other() {}",
       "float4 read(read_only image2d_t i, int2 c);"
       "kernel void k(global float4 *o, read_only image2d_t i) {"
       "  o[0] = read(i, (int2)1); }"},
      {"kernel void k(global float4 *o, read_only image2d_t i) {"
       "  void (^read)(int) = ^(int x) { o[x] = read_imagef(i, (int2)x); };"
       "  read(1); }",
       ""}};
  for (const auto &[First, Second] : Sources) {
    Handle A = C.compile(First, "-cl-std=CL2.0 -O1"),
           B = C.compile(Second, "-cl-std=CL2.0");
    EXPECT_EQ(logOf(C.link({&A, &B}, "-O0")), "Pass") << First;
  }
}

TEST(Link, ProgramsWithoutPrintfPrintNothing) {
  Compiler C;
  Handle Compiled = C.compile(Kernel);
  Handle Program = C.link({&Compiled}, "");
  uint32_t Printed[] = {64, 0, 0};
  char Text[] = "text";
  EXPECT_EQ(cl_compiler_interpret_printf_buffer(
                Printed,
                cl_compiler_handle_to_executable(Program.get())
                    ->printf_buffer_metadata,
                Text, sizeof(Text)),
            0);
  EXPECT_STREQ(Text, "");
}

TEST(Link, UnusableInputsAreRefused) {
  Compiler C;
  Handle Good = C.compile(Kernel);
  Handle Empty = C.link({}, "");
  EXPECT_EQ(kindOf(Empty), CL_COMPILER_HANDLE_NONE);
  std::string Bytes = store(Good);
  Bytes[Bytes.size() / 2] ^= 4;
  const struct {
    Handle Input;
    const char *Log;
  } Cases[] = {
      {load(Bytes), "Damaged bitcode\n"},
      {nullptr, "Not a compiled program or library\n"},
      {C.link({}, ""), "Not a compiled program or library\n"},
      {C.compile(Kernel, "-DN=1", Chip, CL_COMPILER_TARGET_64),
       "Compiled for other pointer sizes\n"},
  };
  for (const auto &Case : Cases) {
    EXPECT_EQ(kindOf(C.link({&Case.Input}, "")), CL_COMPILER_HANDLE_NONE);
    Handle H = C.link({&Good, &Case.Input}, "");
    EXPECT_EQ(kindOf(H), CL_COMPILER_HANDLE_EXECUTABLE);
    EXPECT_EQ(codeOf(H), CL_COMPILER_LINK_ERROR);
    EXPECT_EQ(logOf(H), Case.Log);
  }

  const Handle NoArray(cl_compiler_link_program(C.Instance, Chip, 0, "", 2,
                                                /*Inputs=*/nullptr));
  EXPECT_EQ(logOf(NoArray),
            "A link request has a number of inputs, but no array\n");
}

// Older chips lack the atomics that newer ones are given for this.
TEST(Link, TellsOfProgramsForOtherChips) {
  Compiler C;
  constexpr auto Newest = cl_compiler_target(0x44021400),
                 Oldest = cl_compiler_target(0x06010000);
  const char *Warning =
      "warning: what was compiled for d220v1 may not work on k610v1\n";
  const Handle Simple = C.compile(Kernel, "-DN=1", Newest),
               Atomic = C.compile("kernel void k(local atomic_ulong *p) "
                                  "{ atomic_fetch_add(p, 1ul); }",
                                  "-cl-std=CL2.0", Newest);
  EXPECT_EQ(logOf(C.link({&Simple}, "", Oldest)), Warning);
  EXPECT_EQ(logOf(C.link({&Atomic}, "", Oldest)).find(Warning), 0u);
  const auto Patch = cl_compiler_target(Oldest + 1);
  const Handle Old = C.compile(Kernel, "-DN=1", Oldest);
  EXPECT_EQ(logOf(C.link({&Old}, "", Patch)), "Pass");
}

TEST(Link, ExplainsMistakesInAssembly) {
  Compiler C;
  const struct {
    int Code;
    const char *Source, *Log;
  } Cases[] = {
      {CL_COMPILER_LINK_ERROR,
       R"(kernel void k(global int *p) {
            __asm__("nop\n\tadd.s %0, %1" : "=r"(*p) : "r"(1));
          })",
       "BC-src-code:2:29: error: <INLINE_ASSEMBLY>:2 error "
       "IncorrectOperandCount: add.s expects 1 destination and 2 source "
       "operands\n"},
      {CL_COMPILER_NO_RESULT,
       R"(kernel void k(global int *p) {
            __asm__("mov.u32u32 %0.double, 1" : "=r"(*p));
          })",
       "BC-src-code:2:22: error: Unrecognized trailing reg specifier: "
       "'.double'\n"},
  };
  for (const auto &Case : Cases) {
    Handle Module = C.compile(Case.Source);
    EXPECT_EQ(codeOf(Module), CL_COMPILER_SUCCESS) << logOf(Module);
    Handle Program = C.link({&Module}, "");
    EXPECT_EQ(codeOf(Program), Case.Code);
    EXPECT_EQ(logOf(Program).find(Case.Log), 0u) << logOf(Program);
  }
}

// Values lose their names early, except for debugging.
TEST(Link, ProgramsNameTheirArguments) {
  Compiler C;
  for (const char *Options : {"", "-O0", "-g"}) {
    Handle Source = C.compile(
        "kernel void k(global int *result, sampler_t how, int2 where) {"
        "  result[where.x] = where.y; }",
        Options);
    Handle Program = C.link({&Source}, "");
    ASSERT_EQ(codeOf(Program), CL_COMPILER_SUCCESS);
    const auto &K = *cl_compiler_handle_to_executable(Program.get())->kernels;
    ASSERT_EQ(K.num_args, 3u);
    EXPECT_STREQ(K.args[0].name, "result");
    EXPECT_STREQ(K.args[1].name, "how");
    EXPECT_STREQ(K.args[2].name, "where");
  }
}

// Whatever one module declares, another one has to define alike.
TEST(Link, NamesWhatTheInputsDisagreeOn) {
  Compiler C;
  Handle User = C.compile(
      "int f(int x); int g(int x); int h(global float *x, int i);"
      "extern constant int table[4]; extern global int state;"
      "typedef struct { int x; } S; kernel void less(S s);"
      "kernel void k(global int *p) {"
      "  S s = {3}; less(s);"
      "  *p = g(f(*p)) + h((global float *)p, 1) + table[1] + state; }",
      "-cl-std=CL2.0");
  Handle Rest = C.compile("int g(int x, int y) { return x; } global int state;"
                          "int h(global int *x, uint i) { return x[i]; }"
                          "typedef struct { int x, y; } S;"
                          "kernel void less(S s) {}",
                          "-cl-std=CL2.0");
  Handle H = C.link({&User, &Rest}, "");
  EXPECT_EQ(codeOf(H), CL_COMPILER_LINK_ERROR);
  EXPECT_EQ(logOf(H), "Undefined variable 'table'\n"
                      "Undefined function 'f'\n"
                      "Wrong arguments in a call of function 'g'\n"
                      "Wrong arguments in a call of function 'less'\n");
}

// Before OpenCL C 2.0, the pointer in the structure leads to private memory.
TEST(Link, RefusesPointersInStructuresOfOlderSources) {
  Compiler C;
  Handle New =
      C.compile("typedef struct { int *p; } S; int f(S s); int g(S *s);"
                "kernel void k(global int *p) {"
                "  int x = 1; S s = {&x}; *p = f(s) + g(&s); }",
                "-cl-std=CL2.0");
  Handle Old = C.compile("typedef struct { int *p; } S;"
                         "int f(S s) { return *s.p; }"
                         "int g(S *s) { return *s->p; }",
                         "-cl-std=CL1.2");
  EXPECT_EQ(logOf(C.link({&New, &Old}, "")),
            "Wrong arguments in a call of function 'f'\n"
            "Wrong arguments in a call of function 'g'\n");
}

// C compiles the call, with a warning.
TEST(Link, NamesTheFunctionThatLacksArguments) {
  Compiler C;
  Handle Source = C.compile("int f(x) int x; { return x; }"
                            "kernel void k(global int *p) { *p = f(); }",
                            "-O0");
  EXPECT_EQ(logOf(C.link({&Source}, "-O0")),
            "Wrong arguments in a call of function 'f'\n");
}

TEST(Link, RefusesWhatTheCodeGeneratorCannotDo) {
  Compiler C;
  const struct {
    const char *Source, *Log;
  } Cases[] = {
      {"kernel void k(global int *p) { for (;;) ++*p; }",
       "error: No exit point found in function: k (Infinite loop is not "
       "allowed in user code)\n"},
      {"kernel void k(global int *p) { local int a[1 << 28];"
       "a[*p] = 1; barrier(CLK_LOCAL_MEM_FENCE); *p = a[p[1]]; }",
       "error: Kernel 'k' needs 1073741824 bytes of local memory, but there "
       "are only 32768\n"},
      {"kernel void k(global int *p) { int a[1 << 18], b[9];"
       "a[*p] = b[*p] = *p; *p = a[p[1]] + b[p[2]]; }",
       "error: Kernel 'k' needs 1048872 bytes of private memory for each "
       "work-item, but there are only 1048576\n"},
      {"#pragma OPENCL EXTENSION cl_kstr_subgroup_constant_load : enable\n"
       "kernel __attribute__((kstr_max_concurrent_subgroups(1)))"
       "void k(global int *p) { *p = 1; }",
       "error: Kernel 'k': Max concurrent subgroups attribute lower than HW "
       "supported value\n"},
      // The runtime knows samplers by their slots in the first kernel.
      {"void f(global int4 *o, read_only image1d_t i, sampler_t s) {"
       "  enqueue_kernel(get_default_queue(), 0, ndrange_1D(1),"
       "                 ^{ *o = read_imagei(i, s, 1); }); }"
       "kernel void k(global int4 *o, read_only image1d_t i) {"
       "  enqueue_kernel(get_default_queue(), 0, ndrange_1D(1),"
       "                 ^{ f(o, i, CLK_FILTER_NEAREST); }); }",
       "error: Kernel '__k_block_invoke_kernel' starts a block with a constant "
       "sampler, which only kernels that the host starts can do\n"},
  };
  for (const auto &Case : Cases) {
    Handle Compiled = C.compile(Case.Source, "-cl-std=CL2.0");
    Handle H = C.link({&Compiled}, "");
    EXPECT_EQ(kindOf(H), CL_COMPILER_HANDLE_EXECUTABLE);
    EXPECT_EQ(codeOf(H), CL_COMPILER_LINK_ERROR);
    EXPECT_EQ(logOf(H), Case.Log);
  }
  // The texts of printf need no registers.
  std::string Prints = "kernel void k() {";
  for (int I = 0; I != 300; ++I)
    Prints += "printf(\"" + std::to_string(I) + "\");";
  Handle Compiled = C.compile((Prints + "}").c_str());
  EXPECT_EQ(logOf(C.link({&Compiled}, "")), "Pass");
}

TEST(Link, FindsRecursionThroughSeveralInputs) {
  Compiler C;
  const char *Sources[][2] = {
      {"int g(int x); int f(int x) { return x ? g(x - 1) : 1; }"
       "kernel void k(global int *p) { *p = f(*p); }",
       "int f(int x); int g(int x) { return f(x) + 1; }"},
      // The caller has declared f with another type.
      {"int g(global int *x); int f(global int *x) { return *x ? g(x) : 1; }"
       "kernel void k(global int *p) { *p = f(p); }",
       "int f(global float *x);"
       "int g(global int *x) { return f((global float *)x) + 1; }"}};
  for (const auto &[First, Second] : Sources) {
    Handle F = C.compile(First), G = C.compile(Second);
    Handle H = C.link({&F, &G}, "");
    EXPECT_EQ(codeOf(H), CL_COMPILER_LINK_ERROR);
    EXPECT_EQ(logOf(H), "Illegal recursion detected in OpenCL program.\n"
                        "'g' calls 'f', which leads back to it\n");
  }
}

TEST(Link, NamedOptionsStandBehindTheOthers) {
  Compiler C;
  for (const char *Bad :
       {"-llvm -stats", "-w -llvm -no-such-option", "-w -llvm -help",
        "-w -llvm -hidden", "-w -llvm @/dev/zero", "-w -llvm -unroll-count=x",
        "-w -llvm value", "-w -llvm -misched-limit=0",
        "-w -llvm -lsr-complexity-limit 1"}) {
    Handle H = C.link({}, Bad);
    EXPECT_EQ(codeOf(H), CL_COMPILER_OPTION_ERROR) << Bad;
    EXPECT_NE(logOf(H), "");
  }
  for (const char *Accepted :
       {"skip-target-runtime-bcfile-load", "cl-use-local-block",
        "cl-no-kernel-looping", "cl-native-callbacks", "inst-coverage",
        "sink-common-insts", "enable-full-half-aliasing",
        "if-convert-threshold=3"})
    EXPECT_EQ(
        codeOf(C.link({}, (std::string("-w -llvm -") + Accepted).c_str())),
        CL_COMPILER_NO_RESULT)
        << Accepted;
  EXPECT_EQ(codeOf(C.link({}, "-w -llvm -h")), CL_COMPILER_OPTION_ERROR);
  // They hold for later requests, until others are set.
  const char *Unused = "kernel void k(int a) { a; }";
  EXPECT_NE(logOf(C.compile(Unused)), "Pass");
  EXPECT_EQ(kindOf(C.link({}, "-w -llvm -Wunused-value")),
            CL_COMPILER_HANDLE_NONE);
  EXPECT_EQ(logOf(C.compile(Unused)), "Pass");
  C.link({}, "-w -llvm -Wunused-value=false");
  EXPECT_NE(logOf(C.compile(Unused)), "Pass");
}

TEST(Link, DumpsStandNextToTheNamedSource) {
  Compiler C;
  Handle Compiled = C.compile(Kernel);
  const std::string Stem = testing::TempDir() + "kclc-dump";
  auto Dumps = [&](const std::string &Options) {
    Handle H =
        C.link({&Compiled}, ("-kstr-src-filename " + Stem + Options).c_str());
    EXPECT_EQ(codeOf(H), CL_COMPILER_SUCCESS) << logOf(H);
    std::string Found;
    for (const char *End : {".bc", "_BC.bc", ".ll"})
      if (std::remove((Stem + End).c_str()) == 0)
        Found += End;
    return Found;
  };
  EXPECT_EQ(Dumps(".cl"), ".bc.ll");
  EXPECT_EQ(Dumps(".bc"), "_BC.bc.ll");
  EXPECT_EQ(Dumps(".bc -kstr-interp-obj"), ".ll");

  // One that cannot be written costs a message, not the program.
  Handle H = C.link({&Compiled}, "-dump-post-opt-bc /dev/full");
  EXPECT_EQ(codeOf(H), CL_COMPILER_SUCCESS);
  EXPECT_EQ(logOf(H), "Failed to write '/dev/full': No space left on device\n");
}
