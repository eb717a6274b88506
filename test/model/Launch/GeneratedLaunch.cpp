//===- GeneratedLaunch.cpp - Generate arguments for a kernel --------------===//

#include "GeneratedLaunch.h"
#include "Timing.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;
using model::CycleCounts;
using model::LaunchTrial;

static constexpr unsigned NumItems = 256;

/// Returns the scalar type of "float4*", and int for structures.
static StringRef getScalar(StringRef Type) {
  const StringRef Name = Type.take_while(isAlpha);
  return StringSwitch<StringRef>(Name)
      .Cases("char", "uchar", "short", "ushort", "int", "uint", Name)
      .Cases("long", "ulong", "half", "float", "double", Name)
      .Case("size_t", "uint")
      .Default("int");
}

static unsigned getBytes(StringRef Scalar) {
  return StringSwitch<unsigned>(Scalar)
      .Cases("char", "uchar", 1)
      .Cases("short", "ushort", "half", 2)
      .Cases("long", "ulong", "double", 8)
      .Default(4);
}

static json::Object generateImage(StringRef Type) {
  StringRef Shape = Type.drop_front(Type.find("image") + 5).split("_t").first;
  const bool IsDepth = Shape.consume_back("_depth");
  json::Object Image{
      {"kind", "image"},     {"shape", Shape},
      {"access", "scratch"}, {"width", 64},
      {"height", 64},        {"depth", 4},
      {"layers", 4},         {"init", json::Array{"random", 1, 0, 1, 0}}};
  if (IsDepth) {
    Image["order"] = "DEPTH";
    Image["channels"] = "FLOAT";
    Image["init"] = json::Array{"random", 1, 0, 1.0 / 64, 64};
  }
  return Image;
}

static bool isInteger(const _cl_compiler_kernel_arg_dil &A) {
  const StringRef Scalar = getScalar(A.type_name ? A.type_name : "");
  return A.type == CL_COMPILER_ARG_PRIMITIVE && Scalar != "half" &&
         Scalar != "float" && Scalar != "double";
}

static bool isLocal(const _cl_compiler_kernel_arg_dil &A) {
  return A.type == CL_COMPILER_ARG_POINTER &&
         A.address_qualifier == CL_COMPILER_ADDRESS_LOCAL;
}

/// \p Size is the value of an integer, or the size of local memory in bytes.
static json::Object generateArgument(const _cl_compiler_kernel_arg_dil &A,
                                     unsigned Size) {
  const StringRef Type = A.type_name ? A.type_name : "";
  const StringRef Scalar = getScalar(Type);
  switch (A.type) {
  case CL_COMPILER_ARG_POINTER:
    if (isLocal(A))
      return json::Object{{"kind", "local"}, {"bytes", Size}};
    // The values are valid indexes, divisors and counts. The pointer is in the
    // buffer, since some kernels read a border before the first element.
    return json::Object{
        {"kind", "buffer"},       {"access", "scratch"},
        {"type", Scalar},         {"count", 4 * NumItems * NumItems},
        {"start", 16 * NumItems}, {"init", json::Array{"random", 1, 1, 1, 63}}};
  case CL_COMPILER_ARG_IMAGE:
    return generateImage(Type);
  case CL_COMPILER_ARG_SAMPLER:
    return json::Object{{"kind", "sampler"}};
  case CL_COMPILER_ARG_PIPE:
    return json::Object{
        {"kind", "pipe"}, {"packet", A.size}, {"capacity", NumItems}};
  default:
    return json::Object{
        {"kind", "value"},
        {"type", Scalar},
        {"count", std::max(1u, A.size / getBytes(Scalar))},
        {"init", json::Array{"values", isInteger(A) ? Size : 1}}};
  }
}

namespace {
/// Searches arguments with which most work-items have work.
class LaunchGenerator {
public:
  LaunchGenerator(const _cl_compiler_kernel_dil &Kernel, StringRef File,
                  LaunchTrial Run);
  json::Object generate();

private:
  struct Choice {
    std::vector<unsigned> Sizes; ///< For generateArgument().
    unsigned Offset = 0;         ///< Global offset in each dimension.
  };

  json::Object getEntry(const Choice &C) const;
  void setIntegers(unsigned Value, size_t First = 0, size_t End = ~size_t(0));
  bool attempt();
  bool findIntegers();
  void reduceLocalMemory();

  const _cl_compiler_kernel_dil &Kernel;
  const ArrayRef<_cl_compiler_kernel_arg_dil> Arguments;
  const StringRef File;
  const LaunchTrial Run;
  // One-dimensional kernels compute the same in each row. Every chip has room
  // for these groups, however many registers the kernel needs.
  std::vector<unsigned> Local{16, 4}, Global{32, 8};
  unsigned Largest; ///< The first value of all integers.
  Choice Current, Best;
  double BestShare = -1; ///< The result of Run for Best, or -1 for a fault.
};
} // namespace

LaunchGenerator::LaunchGenerator(const _cl_compiler_kernel_dil &Kernel,
                                 StringRef File, LaunchTrial Run)
    : Kernel(Kernel), Arguments(Kernel.args, Kernel.num_args), File(File),
      Run(Run) {
  const uint32_t *Required = Kernel.reqd_work_group_size;
  if (Required[0]) {
    Local = {Required[0], Required[1], Required[2]};
    Global = {2 * Required[0], 2 * Required[1], Required[2]};
  }
  Largest = std::max(NumItems, *std::max_element(Global.begin(), Global.end()));
  Current.Sizes.assign(Arguments.size(), 16 * NumItems);
  setIntegers(Largest);
  Best = Current;
}

json::Object LaunchGenerator::getEntry(const Choice &C) const {
  json::Array Generated;
  for (const auto &[Argument, Size] : zip(Arguments, C.Sizes))
    Generated.push_back(generateArgument(Argument, Size));
  return json::Object{{"file", File},
                      {"kernel", Kernel.name},
                      {"global", Global},
                      {"local", Local},
                      {"offset", std::vector<unsigned>(3, C.Offset)},
                      {"args", std::move(Generated)}};
}

/// Changes the integers among the arguments from \p First to \p End.
void LaunchGenerator::setIntegers(unsigned Value, size_t First, size_t End) {
  for (size_t N = First; N < std::min(End, Arguments.size()); ++N)
    if (isInteger(Arguments[N]))
      Current.Sizes[N] = Value;
}

/// Runs the kernel with the current choice, and keeps that if it is the best
/// one. Returns whether no better one is needed.
bool LaunchGenerator::attempt() {
  const Optional<double> Share = Run(getEntry(Current));
  if (Share && *Share > BestShare) {
    BestShare = *Share;
    Best = Current;
  }
  return BestShare >= CycleCounts::UsualShareOfWriters;
}

bool LaunchGenerator::findIntegers() {
  if (none_of(Arguments, isInteger))
    return attempt();
  for (unsigned Value = Largest; Value; Value /= 2) {
    setIntegers(Value);
    if (attempt())
      return true;
  }
  // A guard such as `x >= radius && x < width - radius` needs different ones.
  // Sizes usually come first.
  for (unsigned Value = Largest; Value > 1; Value /= 4)
    for (size_t N = Arguments.size(); N--;) {
      if (!isInteger(Arguments[N]))
        continue;
      for (const size_t End : {Arguments.size(), N + 1}) {
        setIntegers(Value);
        setIntegers(1, N, End);
        if (attempt())
          return true;
      }
    }
  return false;
}

/// A kernel with more local memory than it needs would have fewer waves.
void LaunchGenerator::reduceLocalMemory() {
  constexpr unsigned MinBytes = 128;
  while (true) {
    Current = Best;
    for (const auto &[Argument, Size] : zip(Arguments, Current.Sizes))
      if (isLocal(Argument) && Size > MinBytes)
        Size /= 2;
    if (Current.Sizes == Best.Sizes || !Run(getEntry(Current)))
      return;
    Best = Current;
  }
}

json::Object LaunchGenerator::generate() {
  // Kernels that skip the border of a volume need a third ID above 0.
  if (!findIntegers() && BestShare == 0) {
    Current.Offset = 1;
    findIntegers();
  }
  if (BestShare >= 0)
    reduceLocalMemory();
  return getEntry(Best);
}

json::Object model::generateLaunch(const _cl_compiler_program &Program,
                                   unsigned Number, StringRef File,
                                   LaunchTrial Run) {
  return LaunchGenerator(Program.kernels[Number], File, Run).generate();
}
