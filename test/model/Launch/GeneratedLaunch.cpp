//===- GeneratedLaunch.cpp - Generate arguments for a kernel --------------===//

#include "GeneratedLaunch.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;

static constexpr unsigned NumItems = 256, LocalAlignment = 128;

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
class LaunchGenerator {
public:
  LaunchGenerator(const _cl_compiler_kernel_dil &Kernel, StringRef File,
                  function_ref<bool(const json::Object &)> CanRun);
  json::Object generate();

private:
  json::Object getEntry() const;
  bool halve(bool (*IsKind)(const _cl_compiler_kernel_arg_dil &),
             unsigned MinSize);

  const _cl_compiler_kernel_dil &Kernel;
  const ArrayRef<_cl_compiler_kernel_arg_dil> Arguments;
  const StringRef File;
  const function_ref<bool(const json::Object &)> CanRun;
  // One-dimensional kernels compute the same in each row.
  std::vector<unsigned> Local{16, 4}, Global{32, 8};
  std::vector<unsigned> Sizes; ///< For generateArgument().
};
} // namespace

LaunchGenerator::LaunchGenerator(
    const _cl_compiler_kernel_dil &Kernel, StringRef File,
    function_ref<bool(const json::Object &)> CanRun)
    : Kernel(Kernel), Arguments(Kernel.args, Kernel.num_args), File(File),
      CanRun(CanRun) {
  const uint32_t *Required = Kernel.reqd_work_group_size;
  if (Required[0]) {
    Local = {Required[0], Required[1], Required[2]};
    Global = {2 * Required[0], 2 * Required[1], Required[2]};
  }
  for (const _cl_compiler_kernel_arg_dil &A : Arguments)
    Sizes.push_back(isLocal(A) ? 16 * NumItems : std::max(NumItems, Global[0]));
}

json::Object LaunchGenerator::getEntry() const {
  json::Array Generated;
  for (const auto &[Argument, Size] : zip(Arguments, Sizes))
    Generated.push_back(generateArgument(Argument, Size));
  return json::Object{{"file", File},
                      {"kernel", Kernel.name},
                      {"global", Global},
                      {"local", Local},
                      {"args", std::move(Generated)}};
}

/// Halves the size of all arguments of a kind that are larger than \p MinSize.
/// Returns false if there are none.
bool LaunchGenerator::halve(bool (*IsKind)(const _cl_compiler_kernel_arg_dil &),
                            unsigned MinSize) {
  bool HasChanged = false;
  for (const auto &[Argument, Size] : zip(Arguments, Sizes))
    if (IsKind(Argument) && Size > MinSize) {
      Size /= 2;
      HasChanged = true;
    }
  return HasChanged;
}

json::Object LaunchGenerator::generate() {
  const std::vector<unsigned> Largest = Sizes;
  while (!CanRun(getEntry()))
    if (!halve(isInteger, 1)) {
      Sizes = Largest;
      return getEntry();
    }
  // Work-items whose ID isn't below an argument often have no work.
  for (const auto &[Argument, Size] : zip(Arguments, Sizes))
    if (isInteger(Argument) && Size < Global[0]) {
      const unsigned Smaller = std::exchange(Size, Global[0]);
      if (!CanRun(getEntry()))
        Size = Smaller;
    }
  // A kernel with more local memory than it needs would have fewer waves.
  std::vector<unsigned> Enough;
  do
    Enough = Sizes;
  while (halve(isLocal, LocalAlignment) && CanRun(getEntry()));
  Sizes = Enough;
  return getEntry();
}

json::Object
model::generateLaunch(const _cl_compiler_program &Program, unsigned Number,
                      StringRef File,
                      function_ref<bool(const json::Object &)> CanRun) {
  return LaunchGenerator(Program.kernels[Number], File, CanRun).generate();
}
