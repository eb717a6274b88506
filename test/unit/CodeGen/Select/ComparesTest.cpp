/*
 * Checks integer and float comparisons, and the ways in which their i1 results are consumed. A
 * shared helper turns one predicate into three programs: an extension to i32, a select and a
 * branch that ends in a phi. Later tests compare with constants, combine truth values before using
 * them, and choose between the targets of a switch.
 */
#include "RunFixture.h"

using namespace llvm;

/// Extends the result of a comparison, and uses it in a select and a branch.
template <typename T, typename Function>
static void checkPredicate(std::string Compare, Function Expected) {
  std::string Type = getIRTypeName<T>();
  std::string Test = "%c = " + Compare + " " + Type + " %a, %b\n";
  auto Result = OF(Expected(A, B) ? 1u : 0u);
  check<uint32_t, T>(Test + "%r = zext i1 %c to i32", Result);
  check<T, T>(Test + "%r = select i1 %c, " + Type + " %a, " + Type + " %b",
              OF(Expected(A, B) ? A : B));
  // A phi has to name its predecessors, so the comparison gets a block with a known label, %start.
  check<uint32_t, T>("br label %start\nstart:\n" + Test +
                         "br i1 %c, label %yes, label %join\n"
                         "yes:\n  br label %join\n"
                         "join:\n  %r = phi i32 [ 0, %start ], [ 1, %yes ]",
                     Result);
}

// Equality doesn't depend on the sign and is checked for U only. The ordered predicates need the
// C++ type that matches their signedness.
template <typename U> static void checkIntegers() {
  using S = std::make_signed_t<U>;
  checkPredicate<U>("icmp eq", OF(A == B));
  checkPredicate<U>("icmp ne", OF(A != B));
  checkPredicate<U>("icmp ult", OF(A < B));
  checkPredicate<U>("icmp uge", OF(A >= B));
  checkPredicate<S>("icmp slt", OF(A < B));
  checkPredicate<S>("icmp sle", OF(A <= B));
  checkPredicate<S>("icmp sgt", OF(A > B));
}

TEST(Select, IntegerCompares) {
  checkIntegers<uint8_t>();
  checkIntegers<uint16_t>();
  checkIntegers<uint32_t>();
}

TEST(Select, FloatCompares) {
  // Only a NaN differs from itself.
  auto IsNaN = OF(A != A || B != B);
  struct {
    const char *Name;
    std::function<bool(float, float)> Compare;
  } Cases[] = {
      {"eq", OF(A == B)}, {"gt", OF(A > B)},  {"ge", OF(A >= B)},
      {"lt", OF(A < B)},  {"le", OF(A <= B)}, {"ne", OF(A != B)},
  };
  for (const auto &Case : Cases) {
    // Ordered predicates are false if an operand is NaN, unordered ones true. C++ alone doesn't
    // give this: NaN != 1 is true, yet "fcmp one" has to be false, and NaN == 1 is false, yet
    // "fcmp ueq" has to be true.
    checkPredicate<float>(std::string("fcmp o") + Case.Name,
                          OF(!IsNaN(A, B) && Case.Compare(A, B)));
    checkPredicate<float>(std::string("fcmp u") + Case.Name,
                          OF(IsNaN(A, B) || Case.Compare(A, B)));
  }
  checkPredicate<float>("fcmp ord", OF(!IsNaN(A, B)));
  checkPredicate<float>("fcmp uno", IsNaN);
}

TEST(Select, ComparesWithConstants) {
  check<u32, u32>("%c = icmp ugt i32 %a, 511\n%r = zext i1 %c to i32",
                  OF(A > 511));
  check<u32, u32>("%c = icmp ugt i32 %a, 512\n%r = zext i1 %c to i32",
                  OF(A > 512));
  check<u32, u32>("%c = icmp ne i32 %a, -1\n%r = zext i1 %c to i32",
                  OF(A != ~0u));
  check<u32, int32_t>("%c = icmp slt i32 %a, -2\n%r = zext i1 %c to i32",
                      OF(A < -2));
  check<u32, float>("%c = fcmp olt float %a, -0.5\n%r = zext i1 %c to i32",
                    OF(A < -0.5f));
  check<u32, float>("%c = fcmp ogt float %a, 255.0\n%r = zext i1 %c to i32",
                    OF(A > 255));
}

TEST(Select, TruthValues) {
  const char *Tests = "%c = icmp ult i32 %a, %b\n%d = icmp ugt i32 %b, 100\n";
  auto With = [&](const char *Op, const char *Use) {
    return std::string(Tests) + Op + "\n" + Use;
  };
  // Each use yields 1 for true and 0 for false. In the last one sext makes true -1, and 0 - -1 is
  // 1.
  for (const char *Use :
       {"%r = zext i1 %e to i32", "%r = select i1 %e, i32 1, i32 0",
        "%s = sext i1 %e to i32\n%r = sub i32 0, %s"}) {
    check<u32, u32>(With("%e = and i1 %c, %d", Use), OF(A < B && B > 100));
    check<u32, u32>(With("%e = or i1 %c, %d", Use), OF(A < B || B > 100));
    check<u32, u32>(With("%e = xor i1 %c, %d", Use), OF((A < B) != (B > 100)));
    check<u32, u32>(With("%e = xor i1 %c, true", Use), OF(A >= B));
    check<u32, u32>(With("%e = select i1 %c, i1 %d, i1 false", Use),
                    OF(A < B && B > 100));
  }
  // The truncation keeps the lowest bit only: a = 5 selects b, a = 6 selects 7.
  check<u32, u32>("%e = trunc i32 %a to i1\n%r = select i1 %e, i32 %b, i32 7",
                  OF(A & 1 ? B : 7));
}

// A phi needs an entry for each incoming edge, not for each block. In the second program the
// default and two cases lead from %start to %join, so %start is listed three times, with equal
// values. In the first, two cases share %one, which has a single edge to %join.
TEST(Select, Switches) {
  check<u32, u32>(R"(br label %start
start:
  switch i32 %a, label %other [ i32 1, label %one i32 128, label %two i32 -2, label %one ]
one:
  br label %join
two:
  br label %join
other:
  br label %join
join:
  %r = phi i32 [ 10, %one ], [ %b, %two ], [ 30, %other ])",
                  OF(A == 1 || A == -2u ? 10
                     : A == 128         ? B
                                        : 30));
  // Both values of a byte that has its top bit set.
  check<u32, uint8_t>(R"(br label %start
start:
  switch i8 %a, label %join [ i8 -1, label %join i8 100, label %join i8 5, label %five ]
five:
  br label %join
join:
  %r = phi i32 [ 1, %start ], [ 1, %start ], [ 1, %start ], [ 5, %five ])",
                      OF(A == 5 ? 5 : 1));
}
