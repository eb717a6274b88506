//===- GeneratedLaunch.cpp - Generate arguments for a kernel --------------===//

#include "GeneratedLaunch.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;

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

static json::Object generateArgument(const _cl_compiler_kernel_arg_dil &A) {
  const StringRef Type = A.type_name ? A.type_name : "";
  const StringRef Scalar = getScalar(Type);
  const bool IsFraction =
      Scalar == "half" || Scalar == "float" || Scalar == "double";
  switch (A.type) {
  case CL_COMPILER_ARG_POINTER:
    if (A.address_qualifier == CL_COMPILER_ADDRESS_LOCAL)
      return json::Object{{"kind", "local"}, {"bytes", 16 * NumItems}};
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
        {"init", json::Array{"values", IsFraction ? 1 : int(NumItems)}}};
  }
}

json::Object model::generateLaunch(const _cl_compiler_program &Program,
                                   unsigned Number, StringRef File) {
  const _cl_compiler_kernel_dil &Kernel = Program.kernels[Number];
  const uint32_t *Required = Kernel.reqd_work_group_size;
  // One-dimensional kernels compute the same in each row.
  json::Array Local{16, 4}, Global{32, 8}, Arguments;
  if (Required[0]) {
    Local = json::Array{Required[0], Required[1], Required[2]};
    Global = json::Array{2 * Required[0], 2 * Required[1], Required[2]};
  }
  for (unsigned N = 0; N < Kernel.num_args; ++N)
    Arguments.push_back(generateArgument(Kernel.args[N]));
  return json::Object{{"file", File},
                      {"kernel", Kernel.name},
                      {"global", std::move(Global)},
                      {"local", std::move(Local)},
                      {"args", std::move(Arguments)}};
}
