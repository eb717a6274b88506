// Predefined macros and headers in memory; concurrent and abandoned compiles.

#include "Compile.h"
#include "Support/Recovery.h"
#include "gtest/gtest.h"
#include <cstdio>
#include <fstream>
#include <thread>

using namespace llvm;

TEST(Macros, FollowVersionAndChip) {
  const auto Defines = [](const char *Name, const clang::FrontEndOptions &O) {
    const std::string Source =
        std::string("#ifndef ") + Name + "\n#error none\n#endif";
    return compile(Source, O).empty();
  };
  const struct {
    const char *Name;
    unsigned From;
  } Macros[] = {{"cl_khr_fp16", 100},
                {"cles_khr_int64", 110},
                {"cl_khr_depth_images", 120},
                {"cl_kstr_inline_asm", 120},
                {"cl_khr_subgroups", 200},
                {"cl_kstr_subgroup_shuffle", 200},
                {"__opencl_c_int64", 300},
                {"__opencl_c_images", 300},
                {"__opencl_c_atomic_scope_device", 300},
                {"cl_khr_fp64", ~0u},
                {"cl_khr_gl_msaa_sharing", ~0u},
                {"cl_khr_subgroup_clustered_reduce", ~0u},
                {"cl_clang_storage_class_specifiers", ~0u}};
  for (unsigned Version : {100, 110, 120, 200, 300})
    for (const auto &M : Macros)
      EXPECT_EQ(Defines(M.Name, makeOptions(Version)), Version >= M.From)
          << M.Name << " in " << Version;

  // An older chip has no accelerator for tensors.
  const auto Old = makeOptions(200, KGPUPointerWidths::Device32App32,
                               getKnownChips().front());
  EXPECT_FALSE(Defines("cl_kstr_accl_tensor", Old));
  EXPECT_TRUE(Defines("cl_kstr_accl_tensor", makeOptions(200)));
}

TEST(Macros, HaveTheirValues) {
  const char *Source = R"(
#if __OPENCL_VERSION__ != 200 || __OPENCL_C_VERSION__ != 120 || \
    CL_VERSION_3_0 != 300 || !__ENDIAN_LITTLE__ || CHAR_MIN != -128 || \
    __BYTE_ORDER__ != __ORDER_LITTLE_ENDIAN__ || \
    CL_DEVICE_MAX_GLOBAL_VARIABLE_SIZE != 65536
#error wrong value
#endif
#define CHECK(X) _Static_assert(X, #X)
CHECK(CLK_DEFAULT_SAMPLER == 2 && KSTR_CLK_FILTER_BICUBIC == 48);
CHECK(__CLK_ANISOTROPIC_RATIO_MASK == -134217728);
CHECK(memory_scope_all_devices == 4 && memory_order_seq_cst == 5);
CHECK(vec_step(float3) == 4 && sizeof(ndrange_t) == 64);
CHECK(sizeof(long) == 8 && sizeof(size_t) == sizeof(global int *));
CHECK(sizeof(local int *) == 4 && sizeof(private int *) == sizeof(size_t));
struct Shared { void *p; int a, b; union { void *q; int c; }; int d[3]; };
CHECK(sizeof(struct Shared) == (sizeof(size_t) == 8 ? 40 : 28));
CHECK(__builtin_offsetof(struct Shared, b) == sizeof(size_t) + 4);
struct __attribute__((packed)) Packed { char c; void *p[3]; char d; };
CHECK(sizeof(struct Packed) == 3 * sizeof(size_t) + 2);
constant float special[] = {NAN, INFINITY, HUGE_VALF, MAXFLOAT, M_PI_F};
constant cl_image_format_t format = {1, CLK_RGBA, CLK_FLOAT};
#pragma OPENCL EXTENSION cl_khr_fp16 : enable
CHECK((int)HALF_MAX == 65504 && (int)M_PI_H == 3 && HALF_MAX_EXP == 16);
CHECK(CLK_DEPTH_STENCIL != CLK_DEPTH && CLK_UNORM_INT24 > CLK_UNORM_INT32);
)";
  for (auto Widths :
       {KGPUPointerWidths::Device32App32, KGPUPointerWidths::Device64App64,
        KGPUPointerWidths::Device64App32, KGPUPointerWidths::Device32App64})
    EXPECT_EQ(compile(Source, makeOptions(120, Widths)), "");
}

TEST(Macros, RemovalsFollowDefinitions) {
  clang::FrontEndOptions Options = makeOptions(200);
  Options.Definitions = {"A=1", "B"};
  Options.Removals = {"A"};
  EXPECT_EQ(compile("#if defined(A) || B != 1\n#error wrong\n#endif", Options),
            "");
}

TEST(Macros, ConflictWithProgramMacros) {
  const auto Expect = [](const char *Source, const char *Definition,
                         const char *Message) {
    clang::FrontEndOptions Options = makeOptions(200);
    Options.Definitions = {Definition};
    const std::string Log = compile(Source, Options);
    EXPECT_NE(Log.find(Message), std::string::npos) << Source << Log;
  };
  const char *Places = "#define FLT_DIG 7\n#define __FLT_DIG__ 7";
  Expect(Places, "A", "cl_kernel_min_h:21:9: note: previous definition");
  Expect(Places, "A",
         ":9: note: previous definition is here\n#define __FLT_DIG__ 6");
  Expect("int f(atomic_int *x) { return ATOMIC_VAR_INIT(x); }", "A",
         "note: expanded from macro 'ATOMIC_VAR_INIT'");
  // The kernel header is read after the macros of the command line.
  const char *Value =
      "#if FLT_DIG == 6 && __FLT_DIG__ == 7\n#error right\n#endif";
  Expect(Value, "FLT_DIG=7", "FLT_DIG' macro redefined");
  Expect(Value, "__FLT_DIG__=7", "error: right");
  Expect("#if __has_builtin(__builtin_convertvector)\n#error right\n#endif",
         "A", "error: right");
}

TEST(Headers, AreFoundByName) {
  clang::FrontEndOptions Options = makeOptions(200);
  Options.Headers = {{"a.h", "int first;"},
                     {"a.h", "#error second"},
                     {"dir/b.h", "int b = wrong;"}};
  EXPECT_EQ(compile("#include \"a.h\"\n#include <a.h>", Options), "");
  for (const char *Name : {"A.h", "b.h", "../a.h", "/a.h"})
    EXPECT_NE(compile("#include \"" + std::string(Name) + "\"", Options)
                  .find("file not found"),
              std::string::npos)
        << Name;
  EXPECT_NE(compile("#include \"dir/b.h\"", Options).find("dir/b.h:1:9: error"),
            std::string::npos);
  // The kernel header can be included, but every program has it already.
  EXPECT_EQ(compile("#include \"x/__Z36kstrm_internazlied_cl_kernel_min.h\"",
                    Options),
            "");
}

TEST(Headers, IncludeEachOther) {
  clang::FrontEndOptions Options = makeOptions(200);
  Options.Headers = {{"top.h", "int top;"},
                     {"same.h", "int outer;"},
                     {"dir/same.h", "int inner;"},
                     {"dir/a.h", "#include \"same.h\"\n"
                                 "#include \"./deep/../same2.h\"\n"
                                 "#include \"../top.h\"\n"},
                     {"dir/same2.h", "int second;"},
                     {"/abs/a.h", "#include \"b.h\"\n"},
                     {"/abs/b.h", "int absolute;"}};
  EXPECT_EQ(compile("#include <dir/a.h>\n#include \"/abs/a.h\"\n"
                    "int f() { return top + inner + second + absolute; }",
                    Options),
            "");
}

TEST(Headers, AreFoundInWorkingDirectory) {
  const char *Name = "header-of-a-test.h";
  std::ofstream(Name) << "int here;";
  clang::FrontEndOptions Options = makeOptions(200);
  const std::string Source =
      "#include \"" + std::string(Name) + "\"\nint f() { return here; }";
  EXPECT_EQ(compile(Source, Options), "");
  Options.Headers = {{Name, "float4 here;"}}; // which comes first
  EXPECT_NE(compile(Source, Options).find("error"), std::string::npos);
  std::remove(Name);
}

TEST(Compile, ThreadsAreIndependent) {
  const char *Source =
      "#pragma OPENCL EXTENSION cl_kstr_scheduler_hint : enable\n"
      "__attribute__((kstr_scheduler_hint(1))) kernel void k(global float4 *p)"
      "{ p[get_global_id(0)] = fmax(p[0], sin(p[1])) + convert_float4(*(global "
      "int4 *)p); }";
  const auto Print = [&](unsigned Thread) {
    const auto Options =
        makeOptions(200,
                    Thread % 2 ? KGPUPointerWidths::Device64App64
                               : KGPUPointerWidths::Device32App32,
                    getKnownChips()[Thread / 2 * 20]);
    KContext Context;
    clang::FrontEnd FrontEnd(Options, Context, errs());
    auto Module = FrontEnd.compile({Source, "k.cl"});
    std::string Text;
    raw_string_ostream(Text) << *Module;
    return Text;
  };
  std::vector<std::thread> Threads;
  std::string First[8], Differs[8];
  for (unsigned I = 0; I != 8; ++I)
    Threads.emplace_back([&, I] {
      First[I] = Print(I);
      for (unsigned Round = 0; Round != 20; ++Round)
        if (Print(I) != First[I])
          Differs[I] = "differs";
    });
  for (std::thread &T : Threads)
    T.join();
  for (unsigned I = 0; I != 8; ++I) {
    EXPECT_EQ(First[I], Print(I));
    EXPECT_EQ(Differs[I], "");
  }
}

namespace {
/// The first write to this stream aborts the request.
struct FailingStream : raw_ostream {
  FailingStream() : raw_ostream(/*unbuffered=*/true) {}
  void write_impl(const char *, size_t) override {
    KCLC_UNREACHABLE("log failed");
  }
  uint64_t current_pos() const override { return 0; }
};
} // namespace

TEST(Compile, CanBeAbandoned) {
  const clang::FrontEndOptions Options = makeOptions(200);
  const char *Source = "kernel void k(global int *p) { for (;;) { int a; { "
                       "*p = max(*p, wrong); } } }";
  for (unsigned I = 0; I != 3; ++I) {
    FailingStream Log;
    auto Context = std::make_unique<KContext>();
    std::unique_ptr<clang::FrontEnd> FrontEnd;
    EXPECT_FALSE(sys::runRecoverable(
        [&] {
          FrontEnd = std::make_unique<clang::FrontEnd>(Options, *Context, Log);
          FrontEnd->compile({Source, "k.cl"});
        },
        [&] {
          FrontEnd.reset();
          Context.reset();
        }));
  }
  EXPECT_EQ(compile("kernel void k() {}", Options), "");
}
