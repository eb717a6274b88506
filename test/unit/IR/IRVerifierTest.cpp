/*
 * Feeds one-function modules to the IR verifier and compares its complaints with the expected
 * text. A helper parses each module, keeps the message lines of the report and joins them, so that
 * an empty string stands for a valid module. Most inputs are declarations with a single deviation
 * from the intrinsic's signature, name suffix or attributes.
 */
#include "IR/Intrinsics/IRVerifier.h"
#include "Parse.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

// The lines of the report that aren't IR, without line breaks.
static std::string verify(const std::string &Text) {
  KContext C;
  auto M = parse(C, Text);
  std::string Report, Messages;
  raw_string_ostream Stream(Report);
  // The result is true if the module is broken.
  bool Broken = KGPU::verifyModule(*M, &Stream);
  SmallVector<StringRef, 8> Lines;
  // The lines point into Report, which must not change while they are in use.
  StringRef(Stream.str()).split(Lines, '\n');
  // Messages are recognized by their first word. A new kind of message that starts differently has
  // to be added here.
  for (StringRef Line : Lines)
    if (Line.startswith("Intrinsic") || Line.startswith("Overloaded") ||
        Line.startswith("Attribute"))
      Messages += Line.str() + "|";
  // The verdict and the messages must agree, so a broken module whose message was filtered out
  // also fails.
  EXPECT_EQ(Broken, !Messages.empty());
  return Messages;
}

TEST(IRVerifier, Declarations) {
  // Numbers in messages count from zero: in { float, i32 } the wrong element is result #1. A
  // declaration can get several messages, in the order of the checks: atomic.inc.oob with an
  // integer for its pointer fails the type check, and then the attribute check, as nocapture is
  // missing too. A pointer to a struct is reported alone, even where the suffix is missing as
  // well. One extra digit after a correct suffix is tolerated, so .f321 passes and .f3212 doesn't.
  // Additional attributes such as willreturn are accepted, but a missing readnone isn't.
  struct {
    const char *Declaration, *Attributes, *Messages;
  } Cases[] = {
      {"float @llvm.kgpu.dp4(<4 x float>, <4 x float>)", "readnone", ""},
      {"float @llvm.kgpu.dp4(<4 x float>, <4 x float>, i32)", "readnone",
       "Intrinsic prototype has incorrect number of arguments!|"},
      {"i32 @llvm.kgpu.fcombine2.f32(float, float)", "",
       "Intrinsic should return void|"},
      {"{ float, float, float } @llvm.kgpu.calc.offset.bary.coords(float, "
       "float, float, float, float, float, float, float, float, float, float, "
       "i1)",
       "readnone",
       "Intrinsic prototype has incorrect number of return types!|"},
      {"{ float, i32 } @llvm.kgpu.calc.offset.bary.coords(float, float, float, "
       "float, float, float, float, float, float, float, float, i1)",
       "readnone", "Intrinsic result type #1 is wrong!|"},
      {"i32 @llvm.kgpu.dp4(<4 x float>, <4 x float>)", "readnone",
       "Intrinsic result type is wrong!|"},
      {"i1 @llvm.kgpu.ball(<2 x i32>)", "convergent nomerge",
       "Intrinsic parameter #0 is a vector and a scalar is required.|"},
      {"<16 x i32> @llvm.kgpu.ttu(<4 x i32>, <4 x i32>, <4 x i32>, i32, i32, "
       "i32, i32)",
       "readnone convergent nomerge",
       "Intrinsic prototype has incorrect number of vector elements!|"},
      {"<16 x i32> @llvm.kgpu.ttu(<3 x float>, <4 x i32>, <4 x i32>, i32, i32, "
       "i32, i32)",
       "readnone convergent nomerge",
       "Intrinsic prototype has incorrect vector element type!|"},
      {"<4 x float> @llvm.kgpu.fceil.v4f32(<4 x float>)", "readnone", ""},
      {"<4 x float> @llvm.kgpu.fceil.f32(<4 x float>)", "readnone",
       "Overloaded intrinsic has incorrect suffix: '.f32'. It should be "
       "'.v4f32'|"},
      {"float @llvm.kgpu.fceil.f321(float)", "readnone", ""},
      {"float @llvm.kgpu.fceil.f3212(float)", "readnone",
       "Overloaded intrinsic has incorrect suffix: '.f3212'. It should be "
       "'.f32'|"},
      {"i32 @llvm.kgpu.fceil.i32(i32)", "readnone",
       "Intrinsic result type is not a floating-point type.|"},
      {"float @llvm.kgpu.imax.f32(float, float)", "readnone",
       "Intrinsic result type is not an integer type.|"},
      {"void @llvm.kgpu.lastuse.f32(float)", "",
       "Intrinsic parameter #0 is not a vector type.|"},
      {"float @llvm.kgpu.absneg.f32(half, i32)", "readnone",
       "Intrinsic parameter #0 does not match return type.|"},
      {"i32 @llvm.kgpu.fcmpx.i32.f32(float, half, i32, i32)", "readnone",
       "Intrinsic parameter #1 does not match parameter %0.|"},
      {"i32 @llvm.kgpu.atomic.inc.oob(float addrspace(1)* nocapture, i32, i32, "
       "i32)",
       "inaccessiblemem_or_argmemonly", ""},
      {"i32 @llvm.kgpu.atomic.inc.oob(i32, i32, i32, i32)",
       "inaccessiblemem_or_argmemonly",
       "Intrinsic parameter #0 is not a pointer and a pointer is required.|"
       "Intrinsic has wrong parameter attributes!|"},
      {"void @llvm.opencl.prefetchf.p1f32([4 x float] addrspace(1)*, i32)", "",
       ""},
      {"void @llvm.opencl.prefetchf.p1f32({ float } addrspace(1)*, i32)", "",
       "Intrinsic has pointer to complex type.|"},
      {"void @llvm.opencl.prefetchf({ i32 } addrspace(1)*, i32)", "",
       "Intrinsic has pointer to complex type.|"},
      {"void @llvm.opencl.vstore.half4(<4 x float>, i32, half*)", "",
       "Overloaded intrinsic has incorrect suffix: ''. It should be "
       "'.p0f16'|"},
      {"float @llvm.kgpu.fceil(float)", "readnone",
       "Overloaded intrinsic has incorrect suffix: ''. It should be '.f32'|"},
      {"i32 @llvm.kgpu.printf(...)", "", ""},
      {"i32 @llvm.kgpu.printf(i8*, ...)", "",
       "Intrinsic prototype has incorrect number of arguments!|"},
      {"float @llvm.kgpu.fceil.f32(float)", "readnone willreturn nofree", ""},
      {"float @llvm.kgpu.fceil.f32(float)", "",
       "Intrinsic has wrong parameter attributes!|"},
      {"void @f(i32 \"kgpu.attr\"=\"kernel _pipe_\")", "",
       "Attribute kernel only applies to the function!|"},
      {"void @f()", "\"kgpu.attr\"=\"kernel _pipe_\"",
       "Attribute _pipe_ does not apply to the function!|"},
  };
  // Every declaration gets nounwind here, so the table lists only the other attributes. The words
  // of "kgpu.attr" are judged one by one: on a parameter only kernel is rejected, on a function
  // only _pipe_.
  for (auto &Case : Cases)
    EXPECT_EQ(verify(std::string("declare ") + Case.Declaration + " nounwind " +
                     Case.Attributes),
              Case.Messages)
        << Case.Declaration;
  // This needs a body, which the table can't express because it only holds declarations.
  EXPECT_EQ(verify("define void @llvm.kstr.barrier(i32) { ret void }"),
            "Intrinsic functions should never be defined!|");
}
