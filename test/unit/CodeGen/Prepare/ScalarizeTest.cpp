//===- ScalarizeTest.cpp - Scalarized functions compute the same ----------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "InterpretedIR.h"
#include "llvm/IR/InstIterator.h"
#include <random>

using namespace llvm;

/// Compares the results of \p Body before and after scalarisation. It computes
/// %r, a vector of \p Type, from %a and %b of that type and from the index %i,
/// which is 0 to 3.
static void compare(const std::string &Type, const std::string &Body) {
  const std::string Text =
      "define i64 @f(i64 %x, i64 %y) {\n"
      "entry:\n"
      "%p = alloca [2 x i64]\n%q = alloca [2 x i64]\n"
      "%p0 = getelementptr [2 x i64], [2 x i64]* %p, i32 0, i32 0\n"
      "%p1 = getelementptr [2 x i64], [2 x i64]* %p, i32 0, i32 1\n"
      "%z = mul i64 %x, %y\n"
      "store i64 %x, i64* %p0\nstore i64 %z, i64* %p1\n"
      "%pa = bitcast [2 x i64]* %p to " +
      Type +
      "*\n"
      "%a = load " +
      Type + ", " + Type +
      "* %pa\n"
      "store i64 %y, i64* %p0\n"
      "%b = load " +
      Type + ", " + Type +
      "* %pa\n"
      "%n = trunc i64 %y to i32\n%i = and i32 %n, 3\n" +
      Body + "\n%pr = bitcast [2 x i64]* %q to " + Type +
      "*\n"
      "store " +
      Type + " %r, " + Type +
      "* %pr\n"
      "%q0 = getelementptr [2 x i64], [2 x i64]* %q, i32 0, i32 0\n"
      "%q1 = getelementptr [2 x i64], [2 x i64]* %q, i32 0, i32 1\n"
      "%l = load i64, i64* %q0\n%h = load i64, i64* %q1\n"
      "%s = mul i64 %h, 31\n%sum = add i64 %l, %s\nret i64 %sum\n}\n";
  InterpretedIR Plain(Text), Split(Text, createKGPUScalarizationPass());
  for (Instruction &I : instructions(Split.getFunction()))
    EXPECT_FALSE(I.getType()->isVectorTy() && !isa<CallInst>(I) &&
                 !isa<BitCastInst>(I) && !isa<InsertElementInst>(I))
        << "Not split\n"
        << Text;
  std::mt19937_64 Random(7);
  for (int N = 0; N < 50; ++N) {
    const uint64_t X = Random(), Y = Random();
    ASSERT_EQ(Split.run(X, Y), Plain.run(X, Y)) << Text;
  }
}

TEST(Scalarize, Operations) {
  const char *const Bodies[] = {
      "%r = add <4 x i32> %a, %b",
      "%r = xor <4 x i32> %a, <i32 1, i32 2, i32 3, i32 4>",
      "%c = icmp slt <4 x i32> %a, %b\n"
      "%r = select <4 x i1> %c, <4 x i32> %b, <4 x i32> zeroinitializer",
      "%t = trunc <4 x i32> %a to <4 x i8>\n"
      "%r = sext <4 x i8> %t to <4 x i32>",
      "%t = bitcast <4 x i32> %a to <16 x i8>\n%d = add <16 x i8> %t, %t\n"
      "%r = bitcast <16 x i8> %d to <4 x i32>",
      "%r = shufflevector <4 x i32> %a, <4 x i32> %b, "
      "<4 x i32> <i32 6, i32 0, i32 3, i32 5>",
      "%e = extractelement <4 x i32> %a, i32 %i\n"
      "%r = insertelement <4 x i32> %b, i32 %e, i32 2",
      "%e = extractelement <4 x i32> %a, i32 3\n"
      "%r = insertelement <4 x i32> %b, i32 %e, i32 %i",
  };
  for (const char *Body : Bodies)
    compare("<4 x i32>", Body);
}

TEST(Scalarize, IndexedElementsOf64Bits) {
  compare("<2 x i64>", "%j = and i32 %i, 1\n"
                       "%e = extractelement <2 x i64> %a, i32 %j\n"
                       "%k = xor i32 %j, 1\n"
                       "%r = insertelement <2 x i64> %b, i64 %e, i32 %k");
}

// The second PHI of the loop has the value of the first one in the previous
// iteration. In the last block, a predecessor has two edges.
TEST(Scalarize, PhiNodes) {
  compare("<4 x i32>", R"(
    br label %loop
  loop:
    %turn = phi i32 [ 0, %entry ], [ %next, %loop ]
    %u = phi <4 x i32> [ %a, %entry ], [ %w, %loop ]
    %v = phi <4 x i32> [ <i32 1, i32 2, i32 3, i32 4>, %entry ], [ %u, %loop ]
    %w = add <4 x i32> %u, %v
    %next = add i32 %turn, 1
    %more = icmp ult i32 %turn, %i
    br i1 %more, label %loop, label %choose
  choose:
    switch i32 %i, label %other [ i32 1, label %done
                                  i32 2, label %done ]
  other:
    br label %done
  done:
    %r = phi <4 x i32> [ %v, %choose ], [ %v, %choose ], [ %w, %other ])");
}
