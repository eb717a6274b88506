#include "../../host/FloatModes.h"
#include "Compiler.h"
#include "gtest/gtest.h"
#include <cfenv>
#include <sys/stat.h>

using namespace std::string_literals;

TEST(Request, CompileGivesBitcodeLogAndCode) {
  Compiler C;
  Handle Good = C.compile(Kernel);
  EXPECT_EQ(cl_compiler_get_error_code(Good.get()), CL_COMPILER_SUCCESS);
  EXPECT_EQ(logOf(Good), "Pass");

  Handle Bad = C.compile("kernel void k() { undeclared(); }");
  EXPECT_EQ(cl_compiler_query_handle_type(Bad.get()),
            CL_COMPILER_HANDLE_COMPILED);
  EXPECT_EQ(cl_compiler_get_error_code(Bad.get()), CL_COMPILER_BUILD_ERROR);
  EXPECT_NE(logOf(Bad).find("undeclared"), std::string::npos);

  const char *Twice = "int f() { return 1; } int f() { return 2; }";
  EXPECT_NE(logOf(C.compile(Twice)).find("note: "), std::string::npos);
  EXPECT_EQ(logOf(C.compile(Twice, "-n")).find("note: "), std::string::npos);

  Handle Refused = C.compile(Kernel, "-no-such-option");
  EXPECT_EQ(cl_compiler_get_error_code(Refused.get()),
            CL_COMPILER_OPTION_ERROR);
  EXPECT_EQ(logOf(Refused),
            "Unsupported OpenCL user option specified: '-no-such-option'\n");
}

// They are declared when a program names the first of them, whatever for.
TEST(Request, TypesOfTheLanguageAreThere) {
  Compiler C;
  for (const std::string Type :
       {"event_t", "clk_event_t", "queue_t", "reserve_id_t", "sampler_t",
        "atomic_flag", "atomic_int", "atomic_uint", "atomic_long",
        "atomic_ulong", "atomic_float", "atomic_size_t", "atomic_ptrdiff_t",
        "atomic_intptr_t", "atomic_uintptr_t"}) {
    EXPECT_EQ(
        logOf(C.compile(("typedef " + Type + " t;").c_str(), "-cl-std=CL2.0")),
        "Pass");
    EXPECT_NE(logOf(C.compile(("typedef struct s " + Type + ";").c_str(),
                              "-cl-std=CL2.0"))
                  .find("typedef redefinition"),
              std::string::npos)
        << Type;
  }
}

TEST(Request, EveryArgumentMayBeBad) {
  Compiler C;
  auto ExpectRefusal = [](const Handle &H, const char *Reason) {
    EXPECT_EQ(cl_compiler_query_handle_type(H.get()), CL_COMPILER_HANDLE_NONE);
    EXPECT_EQ(cl_compiler_get_error_code(H.get()), CL_COMPILER_NO_RESULT);
    EXPECT_NE(logOf(H).find(Reason), std::string::npos) << logOf(H);
    EXPECT_EQ(store(H), "");
  };
  ExpectRefusal(C.compile(Kernel, "", cl_compiler_target(0x01020304)),
                "No GPU has the number 0x01020304");
  ExpectRefusal(C.compile(nullptr), "No source text was given\n");
  ExpectRefusal(Handle(cl_compiler_compile_source(
                    C.Instance, Chip, 0, nullptr, 1, nullptr, nullptr, Kernel,
                    1, CL_COMPILER_SOURCE_TEXT, nullptr)),
                "A header has no text or no name\n");
  // What callers pass on that failed to measure a text or a file.
  for (unsigned long Length : {-1ul, -2ul, 1ul << 62}) {
    ExpectRefusal(Handle(cl_compiler_compile_source(
                      C.Instance, Chip, 0, nullptr, 0, nullptr, nullptr, Kernel,
                      Length, CL_COMPILER_SOURCE_SIZED_TEXT, nullptr)),
                  "The source text is too long\n");
    ExpectRefusal(
        Handle(cl_compiler_handle_from_binary(Kernel, Length, Chip, 0)),
        "No stored program is that large\n");
    EXPECT_FALSE(cl_compiler_validate_precompiled_binary_obj_format_version(
        Kernel, Length, Chip, 0));
  }
  const Handle Compiled = C.compile(Kernel);
  char *Bytes = nullptr;
  unsigned long Size = 1;
  cl_compiler_handle_create_binary(Compiled.get(), nullptr, &Size);
  EXPECT_EQ(Size, 0u);
  cl_compiler_handle_create_binary(Compiled.get(), &Bytes, nullptr);
  EXPECT_EQ(Bytes, nullptr);
  char Object[64] = {};
  EXPECT_EQ(
      cl_compiler_repackage_binary(Object, sizeof(Object), nullptr, &Size), -1);
  EXPECT_EQ(
      cl_compiler_repackage_binary(Object, sizeof(Object), &Bytes, nullptr),
      -1);
  EXPECT_NE(cl_compiler_interpret_printf_buffer(Object, Object, nullptr,
                                                sizeof(Object)),
            0);
  EXPECT_NE(cl_compiler_interpret_printf_buffer(nullptr, Object, Object, 1), 0);
  EXPECT_EQ(LoadKCLC(nullptr), -1);

  EXPECT_EQ(cl_compiler_disassemble(nullptr), nullptr);
  EXPECT_EQ(cl_compiler_program_get_ddl_data(nullptr), nullptr);
  cl_compiler_destroy_llvm_instance(nullptr);

  Handle H(cl_compiler_compile_source(nullptr, Chip, 0, nullptr, 0, nullptr,
                                      nullptr, Kernel, 1,
                                      CL_COMPILER_SOURCE_TEXT, nullptr));
  EXPECT_EQ(cl_compiler_get_error_code(H.get()), CL_COMPILER_BUILD_ERROR);
  EXPECT_EQ(logOf(H), "Failed to enter: Null compiler context.\n");

  for (const std::string &Source : {""s, "\0 \0 constant int x = 1;\0"s}) {
    H.reset(cl_compiler_compile_source(C.Instance, Chip, 0, nullptr, 0, nullptr,
                                       nullptr, Source.data(), Source.size(),
                                       CL_COMPILER_SOURCE_SIZED_TEXT, nullptr));
    EXPECT_EQ(cl_compiler_get_error_code(H.get()), 0u) << logOf(H);
  }
  EXPECT_EQ(logOf(C.compile(Kernel)), "Pass");
}

TEST(Request, OptionsThatEndEarlyAreNamed) {
  Compiler C;
  for (auto Kind : {CL_COMPILER_SOURCE_TEXT, CL_COMPILER_SOURCE_SIZED_TEXT})
    EXPECT_EQ(logOf(Handle(cl_compiler_compile_source(
                  C.Instance, Chip, 0, "-DN=1\n-DB=2", 0, nullptr, nullptr,
                  Kernel, std::strlen(Kernel) + 1, Kind, nullptr))),
              "warning: the option of 'N=1' ends with its line; the next line "
              "is ignored\n");
}

TEST(Request, LanguageVersionsRemainUntilTheNext) {
  Compiler C;
  const auto IsVersion2 = [&](const char *Options) {
    return logOf(C.compile("#if __OPENCL_C_VERSION__ != 200\n#error\n#endif",
                           Options)) == "Pass";
  };
  EXPECT_FALSE(IsVersion2(""));
  EXPECT_TRUE(IsVersion2("-cl-std=CL2.0"));
  EXPECT_TRUE(IsVersion2(""));
  EXPECT_FALSE(IsVersion2("-cl-std=CL1.2"));
}

TEST(Request, DeepProgramsCompileOrGetAMessage) {
  const auto Repeat = [](std::string Text, int Count) {
    std::string Result;
    while (Count--)
      Result += Text;
    return Result;
  };
  const struct {
    std::string Expression;
    const char *Log;
  } Cases[] = {
      {Repeat("(int)", 3000) + "p[1]", "Pass"},
      {Repeat("(", 3000) + "p[1]" + Repeat(")", 3000), "Pass"},
      {Repeat("p[1] + ", 3000) + "1", "Pass"},
      {"\n#define A(X) -(-(-(-(X))))\n#define B(X) A(A(A(A(X))))\n"
       "#define C(X) B(B(B(B(X))))\n#define D(X) C(C(C(C(X))))\n"
       "#define E(X) D(D(D(D(X))))\nE(E(E(p[1])))",
       "Pass"},
      {Repeat("(int)", 100000) + "p[1]", "the program nests too deeply"},
      {Repeat("p[1] + ", 100000) + "1", "the program nests too deeply"},
  };
  const auto Run = [&](size_t Longest) {
    Compiler C;
    for (const auto &Case : Cases) {
      if (Case.Expression.size() > Longest)
        continue;
      Handle Compiled = C.compile(
          ("kernel void k(global int *p) { *p = " + Case.Expression + "; }")
              .c_str());
      EXPECT_NE(logOf(Compiled).find(Case.Log), std::string::npos);
      if (!cl_compiler_get_error_code(Compiled.get()))
        EXPECT_EQ(logOf(C.link({&Compiled}, "")), "Pass");
    }
  };
  ASSERT_TRUE(runOnSmallThread([&] { Run(SIZE_MAX); }));
  // Short texts begin on the caller's own stack, if that has room.
  Run(16000);
}

// Clang has pragmas that test its own way to crash, and waits for pipes.
TEST(Request, NoTextEndsOrHoldsTheProcess) {
  const std::string Pipe = testing::TempDir() + "pipe-of-a-test.h";
  std::remove(Pipe.c_str());
  ASSERT_EQ(mkfifo(Pipe.c_str(), 0600), 0);
  std::string Doubled = "#define A0 1\n";
  for (int I = 1; I != 40; ++I)
    Doubled += "#define A" + std::to_string(I) + " A" + std::to_string(I - 1) +
               " + A" + std::to_string(I - 1) + "\n";
  std::string Dimensions;
  for (int I = 0; I != 100000; ++I)
    Dimensions += "[1]";
  const struct {
    std::string Start;
    const char *Log;
  } Cases[] = {
      {"#pragma clang __debug crash\n", "Pass"},
      {"#pragma clang __debug overflow_stack\n", "Pass"},
      {"#pragma clang module build x\n", "Pass"},
      {"#include \"" + Pipe + "\"\n", "file not found"},
      {Doubled + "#if A39\n#endif\n", "The program is too large"},
      {"#define T(X) X X X X X X X X X X\n#define ID(X) X\n"
       "int a = ID(T(T(T(T(T(T(T(1 +))))))));\n",
       "The program is too large"},
      {"#if " + std::string(1000000, '(') + "1" + std::string(1000000, ')') +
           "\n#endif\n",
       "The program nests too deeply or is too large\n"},
      {"int a" + Dimensions + ";\n", "the program nests too deeply"},
      {"constant char a[] = {[0 ... 999999999] = 1};\n",
       "The program is too large"},
      {"constant char a[999999999] = \"a\";\n", "takes 999999999 bytes"},
      {"typedef int long_t __attribute__((ext_vector_type(1000000)));\n"
       "void f(long_t *p) { *p += 1; }\n",
       "a vector has at most"},
  };
  Compiler C;
  for (const auto &Case : Cases)
    EXPECT_NE(logOf(C.compile((Case.Start + Kernel).c_str())).find(Case.Log),
              std::string::npos)
        << Case.Start.substr(0, 100);
  std::remove(Pipe.c_str());
}

TEST(Request, OptionStringsMayHoldAnyBytes) {
  Compiler C;
  uint32_t Seed = 1;
  for (int Round = 0; Round != 300; ++Round) {
    std::string Options = "-DN=1 -D \"";
    for (int I = 0; I != 12; ++I)
      Options += char((Seed = Seed * 1664525 + 1013904223) >> 24 | 1);
    Handle H = C.compile("", Options.c_str());
    ASSERT_NE(H, nullptr) << testing::PrintToString(Options);
  }
  EXPECT_EQ(logOf(C.compile(Kernel)), "Pass");
}

TEST(Request, ForkedCompileGivesTheSame) {
  Compiler C;
  const std::string Forked = "-DN=1 -kstr-fork-compilation ";
  EXPECT_EQ(store(C.compile(Kernel, Forked.c_str())), store(C.compile(Kernel)));
  EXPECT_EQ(logOf(C.compile("error", Forked.c_str())),
            logOf(C.compile("error")));

  Handle Compiled = C.compile(Kernel);
  EXPECT_EQ(store(C.link({&Compiled}, "-kstr-fork-compilation")),
            store(C.link({&Compiled}, "")));

  // More than a pipe holds.
  std::string Big = "constant int Table[] = {";
  for (int I = 0; I != 40000; ++I)
    Big += std::to_string(I * 7919) + ",";
  Big += "}; kernel void k(global int *p) { *p = Table[*p]; }";
  std::string Bytes = store(C.compile(Big.c_str(), Forked.c_str()));
  EXPECT_GT(Bytes.size(), 70000u);
  EXPECT_EQ(Bytes, store(C.compile(Big.c_str())));

  for (const char *Failure : {"assert", "deref"}) {
    Handle H = C.compile(
        Kernel, (Forked + "-kstr-fork-compilation-" + Failure).c_str());
    EXPECT_EQ(cl_compiler_query_handle_type(H.get()), CL_COMPILER_HANDLE_NONE);
    EXPECT_NE(logOf(H), "");
  }
  // Errors and libraries come back as well.
  Handle Undefined = C.compile("void f(); kernel void k() { f(); }");
  EXPECT_EQ(logOf(C.link({&Undefined}, "-kstr-fork-compilation")),
            "Undefined function 'f'\n");
  EXPECT_EQ(store(C.link({&Compiled}, "-create-library "
                                      "-kstr-fork-compilation")),
            store(C.link({&Compiled}, "-create-library")));
  EXPECT_EQ(
      logOf(C.compile(Big.c_str(),
                      (Forked + "-kstr-fork-compilation-timeout=0").c_str())),
      "Error: poll() timeout!");
  EXPECT_EQ(logOf(C.compile(
                Kernel, (Forked + "-kstr-fork-compilation-timeout=x").c_str())),
            "Error: -kstr-fork-compilation-timeout needs milliseconds");
}

// Constants are computed with the host's arithmetic.
TEST(Request, CallersFloatingPointModesAreHarmless) {
  Compiler C;
  auto Build = [&] {
    Handle Compiled =
        C.compile("kernel void k(global float *p) { p[0] = native_recip(3.0f);"
                  "p[1] = sin(1.0f); p[2] = native_recip(0x1.8p126f) * 4.0f; }",
                  "");
    return store(Compiled) + store(C.link({&Compiled}, ""));
  };
  const std::string Expected = Build();
  std::fenv_t Before;
  std::fegetenv(&Before);
  std::feclearexcept(FE_ALL_EXCEPT);
  std::fesetround(FE_UPWARD);
  feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW);
  FloatModes::set(FloatModes::get() | FloatModes::FlushDenormals);
  const unsigned Modes = FloatModes::get();
  const std::string Built = Build();
  const int Rounding = std::fegetround();
  EXPECT_EQ(FloatModes::get(), Modes);
  std::fesetenv(&Before);
  EXPECT_EQ(Rounding, FE_UPWARD);
  EXPECT_TRUE(Built == Expected);
}

TEST(Request, TableHoldsTheExportedFunctions) {
  KCLCDesc Table;
  EXPECT_EQ(LoadKCLC(&Table), 0);
  EXPECT_STREQ(Table.query_version_string(), "E031.47.18.39");
  EXPECT_EQ(Table.compile_source, cl_compiler_compile_source);
}
