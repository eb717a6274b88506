//===- UserOptions.cpp - Parse the option string of a request -------------===//

#include "Driver/Options/UserOptions.h"
#include "Driver/Options/StrTokenizer.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/raw_ostream.h"
#include <algorithm>
#include <cstdlib>
#include <limits>

using namespace clang;
using namespace llvm;

namespace {

// Turns the option string of a request into fields of BuildOptions. parse() takes a token, finds
// the first row of a static table that matches it and calls the row's handler, which sets fields
// or back-end entries and may take further tokens from the same tokenizer for a separate or quoted
// value. A handler returns false to stop the parse, after fail() has written the reason, whereas
// warn() lets it go on. Options act in the order of the text: a later one overwrites a field that
// an earlier one set, while macros, removals and include folders accumulate.
class OptionParser {
public:
  // A newline isn't a delimiter, so it stays inside a token, where keepFirstLine() can find it.
  OptionParser(StringRef Text, bool IsLink, BuildOptions &Options,
               raw_ostream &Log)
      : Options(Options), IsLink(IsLink), Tokens(Text, " \r\t"), Log(Log) {}

  // Uses up the tokens, so a parser handles its string once.
  bool parse();

  BuildOptions &Options;
  // Makes append() drop macros, removals and include folders, and lets createLibrary() succeed.
  const bool IsLink;
  // Checked only after the last token, so that -create-library may come before or after
  // -enable-link-options.
  bool EnablesLinkOptions = false;

  /// Returns the current option.
  StringRef option() const { return Option; }
  // Returns false so that a handler can return the call directly or put it after a condition and
  // "||".
  bool fail(const Twine &Message) {
    Log << Message << '\n';
    return false;
  }
  /// Writes a warning instead of an error where existing applications depend on
  /// it.
  void warn(const Twine &Message) { Log << "warning: " << Message << '\n'; }

  /// Reads the value of an option from the next token, or from several if it is
  /// quoted. \p ValueName is the name of the value in messages.
  bool readSeparate(StringRef ValueName, std::string &Value);
  /// Reads the value from the same token, after an option name of two
  /// characters.
  void readJoined(std::string &Value) {
    // -DN=4 gives N=4. A lone -D doesn't get here, because an exact row takes it first.
    Value = Option.drop_front(2).str();
    completeQuotes(Value);
  }
  /// Truncates \p Value at the first newline, as Clang does for macros, with a
  /// warning. Clang warns, too, but the log of a successful build doesn't
  /// always contain that.
  void keepFirstLine(std::string &Value);
  /// Returns the value after "="; empty if there is none.
  StringRef getValue() const {
    // The tokenizer skips empty parts and the rest after a second "=" isn't read, so both a=b=c
    // and a==b give b, and a= gives an empty value.
    STLStrTokenizer Parts(Option, "=");
    return Parts.NextToken() && Parts.NextToken() ? Parts.token() : StringRef();
  }

private:
  void completeQuotes(std::string &Value);

  // Shared by parse() and the handlers: a token that a handler reads as a value is gone when
  // parse() asks for the next option.
  STLStrTokenizer Tokens;
  // Stays at the option while a handler reads further tokens, so that messages can still name it.
  StringRef Option;
  raw_ostream &Log;
};

/// Counts the double quotes that aren't escaped. A backslash that follows
/// another one doesn't escape.
unsigned countQuotes(StringRef Text) {
  unsigned Count = 0;
  for (size_t I = 0; I != Text.size(); ++I)
    if (Text[I] == '"')
      Count += I == 0 || Text[I - 1] != '\\' || (I > 1 && Text[I - 2] == '\\');
  return Count;
}

// Undoes the split at blanks inside quotes, then removes quotes around the whole value. For A="x
// y", the first token A="x has one quote, so the two blanks and y" are appended, and the even
// count ends the loop. This value keeps its quotes, because it starts with A, whereas "a b" loses
// them.
void OptionParser::completeQuotes(std::string &Value) {
  while (countQuotes(Value) % 2) {
    if (!Tokens.NextToken()) {
      fail("Not enough tokens to finish quotation mark match");
      break;
    }
    // The gap holds the delimiters as written, so several blanks or a tab inside quotes survive.
    Value += Tokens.gap();
    Value += Tokens.token();
  }
  StringRef Text = Value;
  // Each round removes one pair, so nested pairs go as well. A lone quote both starts and ends the
  // text, but is too short to drop two characters from.
  while (Text.startswith("\"") && Text.endswith("\""))
    Text = Text.size() == 1 ? "" : Text.drop_front().drop_back();
  // Text points into Value, so str() has to make a copy before the assignment overwrites the
  // buffer.
  Value = Text.str();
}

void OptionParser::keepFirstLine(std::string &Value) {
  const size_t End = Value.find('\n');
  if (End == std::string::npos)
    return;
  // Cuts first, so that the warning shows what is kept.
  Value.resize(End);
  warn("the option of '" + Value +
       "' ends with its line; the next line is ignored");
}

// A value that starts with "-" counts as the next option and is an error, which catches a
// forgotten value. In quotes it passes, since its first character is then the quote.
bool OptionParser::readSeparate(StringRef ValueName, std::string &Value) {
  auto Missing = [&](const char *Instead) {
    return fail("Must provide a " + ValueName + " after " + Option +
                ", instead " + Instead);
  };
  if (!Tokens.NextToken())
    return Missing("hit end of options string");
  if (Tokens.token().startswith("-"))
    return Missing("found another option");
  Value = Tokens.token().str();
  completeQuotes(Value);
  return true;
}

/// An option. With Joined and Prefix, the name only has to be a prefix of the
/// token. After a Prefix, anything but "=" is probably a misspelling, and
/// results in a warning.
struct Row {
  StringLiteral Name;
  enum { Exact, Joined, Prefix } Match;
  // Gets the row as well, so that one function can serve several options and take the name and
  // value for its messages from there.
  bool (*Apply)(OptionParser &, const Row &);
  /// The name of the value in messages, or the accepted values.
  StringLiteral Value = "";

  bool matches(StringRef Option) const {
    return Match == Exact ? Option == Name : Option.startswith(Name);
  }
};

// For options that are valid but change nothing here.
bool accept(OptionParser &, const Row &) { return true; }

// Field and value are template arguments, so that each instance is a plain function that fits
// Row::Apply. The default suits flags; the rows for -O0 to -O3 pass a level.
template <auto Member, auto Value = true>
bool set(OptionParser &P, const Row &) {
  P.Options.*Member = Value;
  return true;
}

// Like set(), but for an entry of BackEnd, where a flag is stored as 1 or 0 and other values, such
// as -1, are possible.
template <unsigned Option, int32_t Value = true>
bool setBackEnd(OptionParser &P, const Row &) {
  P.Options.BackEnd[Option] = Value;
  return true;
}

// Options for sources, which a link ignores.

template <auto Member> bool append(OptionParser &P, std::string &Value) {
  // The caller has already read the value, so parse() doesn't mistake the value of an ignored
  // option for another option.
  if (P.IsLink)
    return true;
  P.keepFirstLine(Value);
  (P.Options.*Member).push_back(std::move(Value));
  return true;
}

template <auto Member> bool appendSeparate(OptionParser &P, const Row &R) {
  std::string Value;
  // Nothing is appended if the value is missing.
  return P.readSeparate(R.Value, Value) && append<Member>(P, Value);
}

template <auto Member> bool appendJoined(OptionParser &P, const Row &) {
  std::string Value;
  P.readJoined(Value);
  return append<Member>(P, Value);
}

// Reads the file name only to get past it; otherwise parse() would reject it as an unsupported
// option.
bool acceptFile(OptionParser &P, const Row &R) {
  std::string Unused;
  return P.readSeparate(R.Value, Unused);
}

// Unlike append(), this stores the value in a link, too, and a repeated option replaces the
// earlier value.
template <auto Member> bool setFile(OptionParser &P, const Row &R) {
  return P.readSeparate(R.Value, P.Options.*Member);
}

// Options with a value after "=".

bool missingValue(OptionParser &P, StringRef Name, StringRef Value) {
  return P.fail("Must provide " + Value + " after " + Name + "= option");
}

/// Reads an integer like strtol: ignores text after it, and uses the nearest
/// value that \p T can represent, but no negative one. Warns if the result
/// differs from the text.
template <typename T>
bool readLeadingNumber(OptionParser &P, const Row &R, T &Number) {
  StringRef Text = P.getValue();
  if (Text.empty())
    return missingValue(P, R.Name, R.Value);
  // The copy provides the terminating null that strtoll needs and a StringRef doesn't promise.
  // Clamping as long long, before the conversion to T, keeps a large number from wrapping.
  Number = std::clamp<long long>(std::strtoll(Text.str().c_str(), nullptr, 10),
                                 0, std::numeric_limits<T>::max());
  long long Written;
  // getAsInteger() returns true if the whole text isn't a number, so Written is only compared once
  // it is set. 12abc counts as 12 and -5 as 0, both with a warning.
  if (Text.getAsInteger(10, Written) || Written != Number)
    P.warn("'" + Text + "' after " + R.Name + "= counts as " + Twine(Number));
  return true;
}

template <auto Member> bool setNumber(OptionParser &P, const Row &R) {
  return readLeadingNumber(P, R, P.Options.*Member);
}

template <unsigned Option>
bool setBackEndNumber(OptionParser &P, const Row &R) {
  return readLeadingNumber(P, R, P.Options.BackEnd[Option]);
}

// Stricter than readLeadingNumber(): the whole text has to be a decimal number that fits into 32
// bits. 12abc is an error here, but -5 is valid.
bool readInteger(OptionParser &P, const Row &R, int32_t &Number) {
  StringRef Text = P.getValue();
  if (Text.empty())
    return missingValue(P, R.Name, R.Value);
  return !Text.getAsInteger(10, Number) ||
         P.fail("Invalid number '" + Text + "' after " + R.Name + "= option");
}

// Discards the number, but a malformed one still ends the parse.
bool checkInteger(OptionParser &P, const Row &R) {
  int32_t Unused;
  return readInteger(P, R, Unused);
}

template <auto Member> bool setInteger(OptionParser &P, const Row &R) {
  return readInteger(P, R, P.Options.*Member);
}

/// Sets \p Chosen to the position of the value among those that the row
/// accepts, starting with 1, which is also the default.
template <typename T>
bool readChoice(OptionParser &P, const Row &R, T &Chosen) {
  SmallVector<StringRef, 3> Choices;
  StringRef(R.Value).split(Choices, '|');
  StringRef Text = P.getValue();
  auto *Choice = Text.empty() ? Choices.begin() : find(Choices, Text);
  if (Choice == Choices.end())
    return P.fail("Invalid option for " + R.Name + "[=" + R.Value + "]");
  // For true|false|always, "false" is at index 1 and stored as 2; a missing value is stored as 1.
  // Reordering the list in a row therefore changes the stored numbers.
  Chosen = T(Choice - Choices.begin() + 1);
  return true;
}

template <auto Member> bool setChoice(OptionParser &P, const Row &R) {
  return readChoice(P, R, P.Options.*Member);
}

template <unsigned Option>
bool setBackEndChoice(OptionParser &P, const Row &R) {
  return readChoice(P, R, P.Options.BackEnd[Option]);
}

// Options that set several fields, or only accept some values.

bool setLanguageVersion(OptionParser &P, const Row &) {
  // The row matches whatever follows -cl-std=, so the complete option is compared here. 0 marks a
  // version that isn't in the list.
  unsigned Version = StringSwitch<unsigned>(P.option())
                         .Case("-cl-std=CL1.1", 110)
                         .Case("-cl-std=CL1.2", 120)
                         .Case("-cl-std=CL2.0", 200)
                         .Case("-cl-std=CL3.0", 300)
                         .Default(0);
  if (!Version)
    return P.fail("Must provide a valid CL version after "
                  "-cl-std=[CL1.1|CL1.2|CL2.0|CL3.0]");
  P.Options.LanguageVersion = Version;
  return true;
}

// Unlike -O0, this also turns off inlining. A later -O3 changes the level, but NoInline remains
// set.
bool disableOptimization(OptionParser &P, const Row &) {
  P.Options.OptLevel = 0;
  P.Options.NoInline = true;
  return true;
}

bool optimizeForSize(OptionParser &P, const Row &) {
  P.Options.OptLevel = 2;
  // A later -O level leaves this flag set.
  P.Options.OptimizeForSize = true;
  return true;
}

bool setFastRelaxedMath(OptionParser &P, const Row &) {
  P.Options.UnsafeMath = true;
  // append() may truncate the string and moves from it, so it needs a variable. A link gets
  // UnsafeMath, but not the macro.
  std::string Macro = "__FAST_RELAXED_MATH__";
  return append<&BuildOptions::Definitions>(P, Macro);
}

bool setKstrDebug(OptionParser &P, const Row &) {
  P.Options.BackEnd[OPT_DEBUG_INFO] = P.Options.DebugInfo = true;
  return true;
}

bool setSchedulingRule(OptionParser &P, const Row &R) {
  // Comes first so that the message names -kstr-sched-rule instead of the row's name. It also
  // rules out the only failure of setBackEndNumber(), whose result can then be ignored.
  if (P.getValue().empty())
    return missingValue(P, "-kstr-sched-rule", R.Value);
  setBackEndNumber<OPT_SCHED_RULE>(P, R);
  // The number is stored before this check, so 12 remains in the entry although the parse fails. A
  // negative number has become 0 by now and passes.
  return P.Options.BackEnd[OPT_SCHED_RULE] <= 10 ||
         P.fail("Must provide a number instead of Default(0), MinNops(1), "
                "MinRegs(2),Balanced(3), LimitRegs(4), VsFs(5),"
                "PreserveMinRegs(6), WindowMinRegs(7)");
}

bool createLibrary(OptionParser &P, const Row &) {
  P.Options.CreateLibrary = true;
  return P.IsLink || P.fail("Invalide compilation option");
}

/// Has no effect, since links with a library always accept options. The
/// standard only allows it together with -create-library.
bool enableLinkOptions(OptionParser &P, const Row &) {
  // The assignment also yields the handler's result, true; parse() checks the condition at its
  // end.
  return P.EnablesLinkOptions = true;
}

using O = BuildOptions;
// Short names for the table, in which the order matters. The joined -D also matches a lone -D and
// would read an empty macro, so the exact row precedes it. Likewise, -kstr-register-footprint-hint
// has to precede -kstr-register-footprint, whose name is a prefix of it.
constexpr auto Exact = Row::Exact;
constexpr auto Joined = Row::Joined;
constexpr auto Prefix = Row::Prefix;

/// The first row that matches an option handles it.
constexpr Row Rows[] = {
    {"-D", Exact, appendSeparate<&O::Definitions>, "macro"},
    {"-D", Joined, appendJoined<&O::Definitions>},
    {"-U", Exact, appendSeparate<&O::Removals>, "macro"},
    {"-U", Joined, appendJoined<&O::Removals>},
    {"-I", Exact, appendSeparate<&O::IncludeFolders>, "path"},
    {"-I", Joined, appendJoined<&O::IncludeFolders>},
    {"-cl-opt-disable", Exact, disableOptimization},
    {"-cl-std=", Joined, setLanguageVersion},
    {"-cl-kernel-arg-info", Exact, accept},
    {"-g", Exact, set<&O::DebugInfo>},
    {"-cl-mad-enable", Exact, accept},
    {"-cl-strict-aliasing", Exact, set<&O::StrictAliasing>},
    {"-cl-no-signed-zeros", Exact, set<&O::NoSignedZeros>},
    {"-cl-finite-math-only", Exact, set<&O::FiniteMath>},
    {"-cl-unsafe-math-optimizations", Exact, set<&O::UnsafeMath>},
    {"-cl-fast-relaxed-math", Exact, setFastRelaxedMath},
    {"-cl-single-precision-constant", Exact, set<&O::SinglePrecisionConstants>},
    {"-cl-denorms-are-zero", Exact, set<&O::DenormalsAreZero>},
    {"-cl-uniform-work-group-size", Exact, set<&O::UniformWorkGroupSize>},
    {"-cl-no-subgroup-ifp", Exact, set<&O::NoSubgroupIFP>},
    {"-cl-ray-tracing-kernel", Exact, set<&O::RayTracingKernel>},
    {"-w", Exact, set<&O::IgnoreWarnings>},
    {"-n", Exact, set<&O::SuppressNotes>},
    {"-Werror", Exact, set<&O::WarningsAsErrors>},
    {"-no-inline", Exact, set<&O::NoInline>},
    {"-O0", Exact, set<&O::OptLevel, 0u>},
    {"-O1", Exact, set<&O::OptLevel, 1u>},
    {"-O2", Exact, set<&O::OptLevel, 2u>},
    {"-O3", Exact, set<&O::OptLevel, 3u>},
    {"-Os", Exact, optimizeForSize},
    {"-kstr-relax-cl-vector-ops", Exact, set<&O::RelaxedVectorOperations>},
    {"-kstr-src-filename", Exact, setFile<&O::SourceFileName>, "filename"},
    {"-kstr-cl-src-path", Exact, setFile<&O::CLSourcePath>, "filename"},
    {"-kstr-compiler-cfg", Exact, acceptFile, "filename"},
    {"-kstr-safe-mode-latency", Exact, setBackEnd<OPT_SAFE_MODE_LATENCY>},
    {"-kstr-emit-dwarf", Exact, accept},
    {"-kstr-interp-obj", Exact, setBackEnd<OPT_INTERPRET_OBJECT>},
    {"-kstr-no-scheduler", Exact, setBackEnd<OPT_DISABLE_SCHEDULER>},
    {"-kstr-scheduler", Exact, setBackEnd<OPT_DISABLE_SCHEDULER, false>},
    {"-kstr-preamble", Exact, setBackEnd<OPT_PREAMBLE>},
    {"-kstr-no-preamble", Exact, setBackEnd<OPT_PREAMBLE, false>},
    {"-kstr-readonly-load-vec", Prefix, accept},
    {"-kstr-g", Exact, setKstrDebug},
    {"-kstr-register-footprint-hint", Prefix,
     setBackEndNumber<OPT_REGISTER_FOOTPRINT_HINT>, "a reg foot print number"},
    {"-kstr-register-footprint", Prefix,
     setBackEndNumber<OPT_REGISTER_FOOTPRINT>, "a reg foot print number"},
    {"-kstr-trap-on-aborts", Exact, accept},
    {"-kstr-accelerate-16-bit", Prefix, setChoice<&O::Accelerate16Bit>,
     "true|false"},
    {"-kstr-enable-single-pool", Prefix, setBackEndChoice<OPT_SINGLE_POOL_MODE>,
     "true|false|always"},
    {"-kstr-enable-clbound", Prefix, setBackEnd<OPT_BINDLESS_MODE, -1>},
    {"-kstr-enable-clbindless-mode6", Prefix, setBackEnd<OPT_BINDLESS_MODE, 6>},
    {"-kstr-enable-clbindless-mode7", Prefix, setBackEnd<OPT_BINDLESS_MODE, 7>},
    {"-kstr-relaxed-fma", Prefix, set<&O::RelaxedFMA>},
    {"-kstr-disable-ldst-sign-extend", Exact,
     setBackEnd<OPT_LDST_SIGN_EXTEND, false>},
    {"-kstr-disable-signed-imm-in-alu3", Exact,
     setBackEnd<OPT_SIGNED_IMM_IN_ALU3, false>},
    {"-kstr-disable-promote-pointer-to-texture", Prefix,
     set<&O::PromotePointers, false>},
    {"-kstr-disable-arbitrary-shuffle", Exact,
     set<&O::ArbitraryShuffle, false>},
    {"-kstr-disable-mixed-precision-mad32", Exact,
     setBackEnd<OPT_MIXED_PRECISION_MAD32, false>},
    {"-kstr-read-as-1d-raw-buffer", Prefix, checkInteger, "type mask value"},
    {"-kstr-enable-large-buffer", Prefix, setChoice<&O::LargeBuffer>,
     "true|false"},
    {"-kstr-use-host-compile-time-math", Exact, set<&O::HostCompileTimeMath>},
    {"-kstr-unroll-threshold", Prefix, setInteger<&O::UnrollThreshold>,
     "a threshold value"},
    {"-kstr-pragma-unroll-threshold", Prefix,
     setInteger<&O::UnrollPragmaThreshold>, "a threshold value"},
    {"-kstr-unroll-count", Prefix, setInteger<&O::UnrollCount>,
     "a count value"},
    {"-kstr-unroll-allow-partial", Exact, set<&O::UnrollAllowPartial, 1>},
    {"-disable-lsr", Prefix, setBackEnd<OPT_DISABLE_LSR>},
    {"-kstr-inline-threshold", Prefix, setNumber<&O::InlineThreshold>,
     "a limit value"},
    {"-kstr-if-conversion-shufflevector-cost", Prefix,
     setNumber<&O::IfConversionShuffleVectorCost>, "a limit value"},
    {"-kstr-internal-sched-rule", Prefix, setSchedulingRule, "a sched rule"},
    {"-kstr-sched-rule=2", Prefix, setBackEnd<OPT_SCHED_RULE, 2>},
    {"-f2h-keep-denorm", Exact, set<&O::KeepHalfDenormals>},
    {"-create-library", Exact, createLibrary},
    {"-enable-link-options", Exact, enableLinkOptions},
    // The interface has searched the string for the next four before.
    {"-kstr-fork-compilation-assert", Exact, accept},
    {"-kstr-fork-compilation-deref", Exact, accept},
    {"-kstr-fork-compilation-timeout", Prefix, accept},
    {"-kstr-fork-compilation", Prefix, accept},
    {"-kstr-no-kernel-expansion", Exact, accept},
    {"-kstr-auto-kernel-expansion", Exact, accept},
    {"-kstr-force-kernel-expansion", Exact, accept},
    {"-kstr-remove-rsdebug", Exact, accept},
    {"-kstr-use-scalarrepl-after-loopunroll", Exact, accept},
    {"-kstr-disable-kernel-centric-layout", Exact,
     set<&O::KernelCentricLayout, false>},
    {"-disable-remote-atomic", Exact, set<&O::RemoteAtomics, false>},
    {"-disable-64bit-atomic", Exact, set<&O::Atomics64, false>},
    {"-disable-generic-atomic", Prefix, set<&O::GenericAtomics, false>},
    {"-kstr-enable-aggressive-coalescing", Exact, accept},
    {"-kstr-disable-aggressive-coalescing", Exact, accept},
    {"-verify-bc-only", Exact, setBackEnd<OPT_VERIFY_ONLY>},
    {"-verify-link-options", Exact, accept},
    {"-run-prelink-opt-pass", Exact, set<&O::RunPreLinkOptimization>},
    {"-dump-post-opt-bc", Exact, setFile<&O::PostLinkBitcodeFile>, "filename"},
};

bool OptionParser::parse() {
  while (Tokens.NextToken()) {
    Option = Tokens.token();
    const Row *R =
        find_if(Rows, [&](const Row &R) { return R.matches(Option); });
    if (R == std::end(Rows))
      return fail("Unsupported OpenCL user option specified: '" + Option + "'");
    // -disable-lsrx, for example, matches the row -disable-lsr and gets a warning, but its handler
    // still runs. Joined rows are exempt, since the rest of their token is the value.
    if (R->Match == Prefix && Option != R->Name &&
        !Option.startswith((R->Name + "=").str()))
      warn("'" + Option + "' counts as " + R->Name);
    if (!R->Apply(*this, *R))
      return false;
  }
  // Reads CreateLibrary from Options, so a value that the caller set before the parse counts, too.
  return !EnablesLinkOptions || Options.CreateLibrary ||
         fail("-enable-link-options needs -create-library");
}

} // namespace

// Options isn't reset: fields that no option mentions keep their values, and macros of a second
// call with the same object follow those of the first.
bool clang::ParseCLUserOptions(StringRef Text, bool IsLink,
                               BuildOptions &Options, raw_ostream &BuildLog) {
  return OptionParser(Text, IsLink, Options, BuildLog).parse();
}
