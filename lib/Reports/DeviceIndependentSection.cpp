//===- DeviceIndependentSection.cpp - Print the declarations of kernels ---===//

#include "Formats/ObjectFormat.h"
#include "Reports/MetadataSections.h"
#include "Reports/ScriptTables.h"
#include "Support/Version.h"
#include "kclc/program.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

/// Returns the text of \p Value. The last entry is for all values without a
/// text.
static const char *getText(ArrayRef<const char *> Texts, uint32_t Value) {
  return Value < Texts.size() ? Texts[Value] : Texts.back();
}

static constexpr const char *Languages[] = {"OpenCL", "Renderscript",
                                            "Unknown"};
static constexpr const char *AddressQualifiers[] = {
    "undefined", "private", "local", "global", "constant", "undefined"};
static constexpr const char *AccessQualifiers[] = {
    "undefined", "read only", "write only", "read write", "undefined"};
static constexpr const char *Types[] = {
    "unknown", "primitive",   "pointer",      "image",     "sampler",
    "pipe",    "box_size",    "weight_image", "bvh_image", "queue",
    "tensor",  "accl_tensor", "unknown"};
static constexpr const char *TypeQualifiers[] = {"none",
                                                 "const",
                                                 "restrict",
                                                 "const restrict",
                                                 "volatile",
                                                 "const volatile",
                                                 "restrict volatile",
                                                 "const restrict volatile",
                                                 "pipe",
                                                 "unknown"};

/// The size of a name includes the terminator.
static bool hasName(uint32_t Size) { return int32_t(Size) >= 2; }

static void dumpArgument(raw_ostream &OS,
                         const _cl_compiler_kernel_arg_dil &A) {
  if (hasName(A.name_size))
    OS << "      \"Name\": \"" << A.name << "\",\n";
  else
    OS << "      \"Name\": \"<unknown>\"\n";
  if (hasName(A.type_name_size))
    OS << "      \"Type name\": \"" << A.type_name << "\",\n";
  else
    OS << "      \"Type Name\": \"<unknown>\",\n";
  OS << "      \"Name length\": \"" << A.name_size << "\",\n"
     << "      \"Type name length\": \"" << A.type_name_size << "\",\n"
     << "      \"Type size\": \"" << A.size << " bytes\",\n"
     << "      \"Address qualifier\": \""
     << getText(AddressQualifiers, A.address_qualifier) << "\",\n"
     << "      \"CL access qualifier\": \""
     << getText(AccessQualifiers, A.access_qualifier) << "\",\n"
     << "      \"Type\": \"" << getText(Types, A.type) << "\",\n"
     << "      \"Type Qualifier\": \""
     << getText(TypeQualifiers, A.type_qualifier) << "\"\n     }";
}

static void dumpKernel(raw_ostream &OS, const _cl_compiler_kernel_dil &K,
                       const ScriptTables &Script) {
  OS << "   \"Name\": \"" << (hasName(K.name_size) ? K.name : "<unknown>")
     << "\",\n   \"Name length\": \"" << int32_t(K.name_size) << '"';
  for (unsigned I = 0; I < 3; ++I)
    OS << ",\n   \"reqd_work_group_size[" << I << "]\": \""
       << K.reqd_work_group_size[I] << '"';
  OS << ",\n   \"Number of args\": \"" << K.num_args
     << "\",\n   \"Kernel attributes\": \""
     << (K.attributes ? K.attributes : "") << '"';
  if (K.rs_kernel_info)
    ScriptTables::printLaunch(OS, *K.rs_kernel_info, K.num_args);
  for (uint32_t I = 0; I < K.num_args; ++I) {
    OS << ",\n   \"Argument[" << I << "]\": {\n";
    dumpArgument(OS, K.args[I]);
  }
  if (K.num_args)
    OS << '\n';
  if (K.rs_global_words)
    Script.printAccesses(
        OS, makeArrayRef(K.rs_global_words, K.num_rs_global_words));
  OS << "},\n";
}

void DumpDICLMetadata(raw_ostream &OS, const _cl_compiler_program &Program) {
  OS << "  \"Compiler ver\" : \"" << CompilerVersion
     << "\",\n  \"Object ver\": \"" << KGPUObj::OBJ_FORMAT_VER
     << "\",\n  \"OpenCL object ver\": \"" << KGPUObj::OPENCL_OBJ_VERSION
     << "\",\n  \"Source language\" : \""
     << getText(Languages, Program.obj_kind_marker) << '"';
  const ScriptTables Script(Program.rs_globals);
  Script.print(OS);
  OS << ",\n  \"Number of kernels\": \"" << int32_t(Program.num_kernels) << '"';
  for (uint32_t I = 0; I < Program.num_kernels; ++I) {
    OS << (I ? "" : ",\n") << "\"Kernel[" << I << "]\": {\n";
    dumpKernel(OS, Program.kernels[I], Script);
  }
  if (Program.printf_buffer_metadata)
    OS << ",\n\"Address of printf_buffer metadata\": \""
       << static_cast<const void *>(Program.printf_buffer_metadata)
       << "\",\n\"printf_buffer size\": \""
       << Program.printf_buffer_metadata_size << "\"\n";
}
