/*
 * Feeds option strings to ParseCLUserOptions and checks the parsed fields, the result and the
 * exact log. Parsed makes the call in its constructor and is itself the target, so one object
 * offers the options next to Good and Log. Text in the log does not imply failure: errors clear
 * Good, whereas warnings leave it set.
 */
#include "Driver/Options/UserOptions.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace clang;
using Texts = std::vector<std::string>;

namespace {
struct Parsed : BuildOptions {
  Parsed(llvm::StringRef Text, bool IsLink = false) {
    // The stream is local to the constructor, so its text is in Log before a test reads it.
    llvm::raw_string_ostream OS(Log);
    Good = ParseCLUserOptions(Text, IsLink, *this, OS);
  }
  bool Good;
  std::string Log;
};
} // namespace

TEST(UserOptions, RejectionsSayWhy) {
  static const struct {
    const char *Text, *Log;
  } Cases[] = {
      {"-w -D", "Must provide a macro after -D, instead hit end of options "
                "string\n"},
      {"-U -w",
       "Must provide a macro after -U, instead found another option\n"},
      {"-I", "Must provide a path after -I, instead hit end of options "
             "string\n"},
      {"-kstr-src-filename -w", "Must provide a filename after "
                                "-kstr-src-filename, instead found another "
                                "option\n"},
      {"-cl-std=CL2.1", "Must provide a valid CL version after "
                        "-cl-std=[CL1.1|CL1.2|CL2.0|CL3.0]\n"},
      {"-kstr-register-footprint", "Must provide a reg foot print number after "
                                   "-kstr-register-footprint= option\n"},
      {"-kstr-internal-sched-rule=", "Must provide a sched rule after "
                                     "-kstr-sched-rule= option\n"},
      {"-kstr-internal-sched-rule=11",
       "Must provide a number instead of Default(0), MinNops(1), MinRegs(2),"
       "Balanced(3), LimitRegs(4), VsFs(5),PreserveMinRegs(6), "
       "WindowMinRegs(7)\n"},
      {"-kstr-enable-single-pool=sometimes",
       "Invalid option for -kstr-enable-single-pool[=true|false|always]\n"},
      {"-kstr-unroll-count=4294967296",
       "Invalid number '4294967296' after -kstr-unroll-count= option\n"},
      {"-create-library", "Invalide compilation option\n"},
      {"-enable-link-options", "-enable-link-options needs -create-library\n"},
      {"-w\n", "Unsupported OpenCL user option specified: '-w\n'\n"},
      {"\xff\x01", "Unsupported OpenCL user option specified: '\xff\x01'\n"},
  };
  // IsLink keeps its default, false, under which -create-library is rejected; the link test below
  // accepts it together with -enable-link-options.
  for (const auto &Case : Cases) {
    Parsed P(Case.Text);
    EXPECT_FALSE(P.Good) << Case.Text;
    EXPECT_EQ(P.Log, Case.Log);
  }
}

TEST(UserOptions, ValuesInQuotesMayHoldBlanks) {
  // Quotes around a whole value are removed, as in "B C" and -I"c", but those inside a value stay,
  // as after A=. The last quote is not closed: it stays in the value and is logged, without
  // failing the parse.
  Parsed P("-DA=\"1  \t2\" -D \"B C\" -UX -I \"a b\" -I\"c\" -D \"d");
  EXPECT_TRUE(P.Good) << P.Log;
  EXPECT_EQ(P.Definitions, (Texts{"A=\"1  \t2\"", "B C", "\"d"}));
  EXPECT_EQ(P.Removals, Texts{"X"});
  EXPECT_EQ(P.IncludeFolders, (Texts{"a b", "c"}));
  EXPECT_EQ(P.Log, "Not enough tokens to finish quotation mark match\n");
}

TEST(UserOptions, LinkReadsOverTheOptionsOfTheSources) {
  // -D, -U and -I are accepted when linking but leave their lists empty, while
  // -cl-fast-relaxed-math and -create-library take effect.
  Parsed P("-DFOO=1 -D \"A B\" -U X -I \"a b\" -cl-fast-relaxed-math "
           "-enable-link-options -create-library",
           true);
  EXPECT_TRUE(P.Good) << P.Log;
  EXPECT_TRUE(P.Definitions.empty() && P.Removals.empty() &&
              P.IncludeFolders.empty());
  EXPECT_TRUE(P.UnsafeMath && P.CreateLibrary);
}

TEST(UserOptions, LaterOptionsWinAndNumbersAreRead) {
  // Odd numbers are tolerated here with a warning: rule 25 counts as 2, whereas 11 after
  // -kstr-internal-sched-rule= is an error above. The single pool option without a value counts as
  // 1.
  Parsed P("-Os -O3 -kstr-register-footprint-hint=-12x "
           "-kstr-register-footprint=abc -kstr-enable-single-pool "
           "-kstr-accelerate-16-bit=false -kstr-unroll-threshold=-7 "
           "-kstr-sched-rule=25 -kstr-enable-clbindless-mode7 -cl-std=CL3.0");
  EXPECT_TRUE(P.Good);
  EXPECT_EQ(P.Log,
            "warning: '-12x' after -kstr-register-footprint-hint= counts as 0\n"
            "warning: 'abc' after -kstr-register-footprint= counts as 0\n"
            "warning: '-kstr-sched-rule=25' counts as -kstr-sched-rule=2\n");
  // -Os and -O3 go to different fields, so both remain in force.
  EXPECT_EQ(P.OptLevel, 3u);
  EXPECT_TRUE(P.OptimizeForSize);
  EXPECT_EQ(P.BackEnd[OPT_REGISTER_FOOTPRINT], 0);
  EXPECT_EQ(P.BackEnd[OPT_SINGLE_POOL_MODE], 1);
  EXPECT_EQ(P.Accelerate16Bit, Tristate::Off);
  EXPECT_EQ(P.UnrollThreshold, -7);
  EXPECT_EQ(P.BackEnd[OPT_SCHED_RULE], 2);
  EXPECT_EQ(P.BackEnd[OPT_BINDLESS_MODE], 7);
  EXPECT_EQ(P.next().LanguageVersion, 300u);
  // next() yields another level than P itself, which has 3.
  EXPECT_EQ(P.next().OptLevel, 2u);
}
