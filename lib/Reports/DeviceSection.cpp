//===- DeviceSection.cpp - Print the device metadata of a program ---------===//
//
// Most of the output is one line for each field of the program record. The
// tables contain these lines in their order.
//
//===----------------------------------------------------------------------===//

#include "Formats/ObjectSections.h"
#include "Program/ObjectChecks.h"
#include "Reports/InstrProfiler.h"
#include "Reports/MetadataSections.h"
#include "kclc/program.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

using Program = _cl_compiler_ddl_data;
using Kernel = _cl_compiler_kernel_ddl;

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

namespace {

enum class Notation {
  Constant, ///< A component of a constant register.
  General,
  Uniform, ///< A plain number after the letter.
  Signed,
  Unsigned,
  Hexadecimal,
};

template <typename Record> struct Line {
  const char *Key;
  uint32_t Record::*Field;
  Notation How = Notation::Constant;
  const char *End = "\",\n";
};

} // namespace

static std::string getConstantName(uint32_t Register) {
  return getRegisterName("c", Register);
}

static void printValue(raw_ostream &OS, uint32_t Value, Notation How) {
  switch (How) {
  case Notation::Constant:
    OS << getConstantName(Value);
    return;
  case Notation::General:
    OS << getRegisterName("r", Value);
    return;
  case Notation::Uniform:
    OS << 'u' << int32_t(Value);
    return;
  case Notation::Signed:
    OS << int32_t(Value);
    return;
  case Notation::Unsigned:
    OS << Value;
    return;
  case Notation::Hexadecimal:
    OS.write_hex(Value);
    return;
  }
}

template <typename Record, size_t N>
static void printLines(raw_ostream &OS, const Record &R,
                       const Line<Record> (&Lines)[N]) {
  for (const Line<Record> &L : Lines) {
    OS << L.Key;
    printValue(OS, R.*L.Field, L.How);
    OS << L.End;
  }
}

/// Returns the text of \p Value, or \p Otherwise if it has none.
template <size_t N>
static const char *getText(const char *const (&Texts)[N], uint32_t Value,
                           const char *Otherwise = "") {
  return Value < N ? Texts[Value] : Otherwise;
}

/// Prints \p Value as an integer, in hexadecimal, and as a float.
static void printLiteral(raw_ostream &OS, uint32_t Value) {
  OS << Value << " (0x";
  OS.write_hex(Value);
  OS << ", " << format("%g", BitsToFloat(Value)) << ")\"";
}

//===----------------------------------------------------------------------===//
// Program
//===----------------------------------------------------------------------===//

static constexpr char Bytes[] = " bytes\",\n";

static constexpr Line<Program> ProgramLines[] = {
    {"\"Compiled binary obj format version number\": \"",
     &Program::obj_format_version, Notation::Unsigned},
    {"\"Machine code length\": \"", &Program::code_size, Notation::Signed,
     Bytes},
    {"\"divided_global_size_reg register\": \"",
     &Program::divided_global_size_reg},
    {"\"combined_global_size_reg register\": \"",
     &Program::combined_global_size_reg},
    {"\"divided_global_offset_reg register\": \"",
     &Program::divided_global_offset_reg},
    {"\"combined_global_offset_reg register\": \"",
     &Program::combined_global_offset_reg},
    {"\"local_id_reg register\": \"", &Program::local_id_reg,
     Notation::General},
    {"\"divided_num_groups_reg register\": \"",
     &Program::divided_num_groups_reg},
    {"\"combined_num_groups_reg register\": \"",
     &Program::combined_num_groups_reg},
    {"\"group_id_offset_reg register\": \"", &Program::group_id_offset_reg},
    {"\"enqueued_local_size_reg register\": \"",
     &Program::enqueued_local_size_reg},
    {"\"local_linear_id_reg register\": \"", &Program::local_linear_id_reg,
     Notation::General},
    {"\"divided_group_id_reg register\": \"", &Program::divided_group_id_reg,
     Notation::Uniform},
    {"\"local_size_reg register\": \"", &Program::local_size_reg,
     Notation::Uniform},
    {"\"local_offset_reg in register\": \"", &Program::local_offset_reg,
     Notation::Uniform},
    {"\"work_dimension_reg register\": \"", &Program::work_dimension_reg},
};

static constexpr Line<Program> BufferLines[] = {
    {"\"printf buffer register\": \"", &Program::printf_buffer_device_reg},
    {"\"Exclusive lock register\": \"", &Program::device_ex_lock_const_reg},
    {"\"Atomic lock register\": \"", &Program::device_atomic_lock_const_reg},
    {"\"PM base and end\": \"", &Program::private_mem_base_const_reg,
     Notation::Constant, " "},
    {"", &Program::private_mem_end_const_reg},
    {"\"LM base and end\": \"", &Program::local_mem_base_const_reg,
     Notation::Constant, " "},
    {"", &Program::local_mem_end_const_reg},
    {"\"KEK command_queue register\": \"", &Program::kek_command_queue_reg},
    {"\"KEK event_queue register\": \"", &Program::kek_event_queue_reg},
    {"\"KEK event_profiling_buffer register\": \"",
     &Program::kek_event_profiling_buffer_reg},
    {"\"Fake LM base\": \"", &Program::fake_local_mem_base_const_reg},
    {"\"UCHE Trap base\": \"", &Program::uche_trap_base_reg},
    {"\"First 32-bit reg used to store literal constants\": \"",
     &Program::literal_base_reg},
    {"\"Number of 32-bit constants registers used for literals\": \"",
     &Program::num_literal_regs, Notation::Signed},
};

static constexpr const char *PrecisionHints[] = {
    "Invalid", "Half Operations-dominated", "Full Operations-dominated",
    "Force single fiber per wave"};

static constexpr const char *Workarounds[] = {
    "\"Address register 0 used\",\n", "\"Function call used\",\n",
    "\"Local atomic used\",\n", "\"Disable instruction preload\",\n"};
static constexpr const char *ProgramAttributes[] = {
    "", "\"has per-kernel centric layout\",\n", "\"enable bindless mode \",\n"};

/// Prints the texts of the bits that are set, or \p None.
template <size_t N>
static void printBits(raw_ostream &OS, uint32_t Bits,
                      const char *const (&Texts)[N], const char *None) {
  if (!Bits)
    OS << None;
  for (unsigned I = 0; I < N; ++I)
    if (Bits >> I & 1)
      OS << Texts[I];
}

static void printAggregate(raw_ostream &OS, uint32_t Index,
                           const _cl_compiler_const_aggregate &A) {
  OS << "   \"constantAgg[" << Index << "]\": {\n"
     << "      \"Ptr to data in global memory is in register\" : \""
     << getConstantName(A.reg) << "\"\n"
     << "      \"Number of 32-bit chunks\": " << A.num_words << '"'
     << (A.num_words ? "," : "") << '\n';
  for (uint32_t I = 0; I < A.num_words; ++I) {
    OS << "         \"literals32[" << I << "]\": \"";
    printLiteral(OS, A.words[I]);
    OS << (I + 1 == A.num_words ? "" : ",") << '\n';
  }
  OS << "   },\n";
}

static void printProgram(raw_ostream &OS, const Program &P) {
  printLines(OS, P, ProgramLines);
  OS << "\"Precision hint\": \""
     << getText(PrecisionHints, P.precision_hint, "Invalid") << "\",\n";
  printLines(OS, P, BufferLines);
  for (int32_t I = 0; I < int32_t(P.num_literal_regs); ++I) {
    OS << "  \"literals32[" << I << "]\": \"";
    printLiteral(OS, P.literals32[I]);
    OS << ",\n";
  }
  OS << "\"Number of constant aggregates stored by reference in global "
        "memory\": \""
     << P.num_const_aggregates << "\",\n";
  for (uint32_t I = 0; I < P.num_const_aggregates; ++I)
    printAggregate(OS, I, P.constantAgg[I]);
  OS << "\"The footprint of 32-bit constant register\": \""
     << int32_t(P.constant_footprint) << "\",\n\"HW Workarounds\": ";
  printBits(OS, P.hw_workarounds, Workarounds, "\"NONE\",\n");
  OS << "\"Program Attributes\": ";
  printBits(OS, P.program_attributes, ProgramAttributes, "\"NONE\",\n");
  OS << "\"Number of kernels\": \"" << int32_t(P.num_kernels) << "\",\n";
}

//===----------------------------------------------------------------------===//
// Arguments, samplers and globals of a kernel
//===----------------------------------------------------------------------===//

static constexpr const char *PassBy[] = {"PASS_BY_VALUE", "PASS_BY_REFERENCE"};
static constexpr const char *ChannelOrders[] = {"CL_R", "CL_RG", "CL_RGBA"};
static constexpr const char *ChannelTypes[] = {
    "CL_SIGNED_INT8",   "CL_SIGNED_INT16",   "CL_SIGNED_INT32",
    "CL_UNSIGNED_INT8", "CL_UNSIGNED_INT16", "CL_UNSIGNED_INT32",
    "CL_HALF_FLOAT",    "CL_FLOAT"};

static bool isImage(uint32_t Type) {
  switch (Type) {
  case CL_COMPILER_ARG_IMAGE:
  case CL_COMPILER_ARG_WEIGHT_IMAGE:
  case CL_COMPILER_ARG_BVH_IMAGE:
  case CL_COMPILER_ARG_TENSOR:
  case CL_COMPILER_ARG_ACCL_TENSOR:
    return true;
  default:
    return false;
  }
}

/// Prints a register, or "None" if it isn't allocated. The keys of both cases
/// may differ.
static void printOptionalRegister(raw_ostream &OS, const char *Key,
                                  const char *KeyOfNone, uint32_t Reg) {
  if (int32_t(Reg) >= 0)
    OS << Key << getConstantName(Reg) << '"';
  else
    OS << KeyOfNone << "None\"";
}

static void printArgument(raw_ostream &OS, const Kernel &K,
                          const _cl_compiler_kernel_arg_ddl &A,
                          const _cl_compiler_kernel_arg_dil &Source) {
  constexpr uint32_t Enqueues =
      CL_COMPILER_CL2_ENQUEUE_PARENT | CL_COMPILER_CL2_ENQUEUE_CHILD;
  OS << "      \"Name\": \""
     << (Source.name_size >= 2 ? Source.name : "<unknown>") << '"';
  const bool IsSampler = Source.type == CL_COMPILER_ARG_SAMPLER;
  if (isImage(Source.type) || IsSampler) {
    OS << ",\n      \"" << (IsSampler ? "Sampler" : "Image") << " ID used\": \""
       << int32_t(A.reg) << '"';
    if (K.cl2_features & Enqueues)
      OS << ",\n      \"Register used\": \"c" << int32_t(A.aux_reg) << '"';
    else
      OS << (IsSampler ? ",\n       " : ",\n      ")
         << "\"Register used\": \"None\"";
  } else {
    OS << ",\n      \"Register used\": \"" << getConstantName(A.reg) << '"';
    if (A.promote_pointer_to_buffer)
      OS << ",\n      \"Image ID used for promoted buffer\": \""
         << int32_t(A.texture_slot_for_promoted_buffer)
         << "\",\n      \"Channel Order for promoted buffer\": \""
         << getText(ChannelOrders, A.channel_order_for_promoted_buffer)
         << "\",\n      \"Channel Data Type for promoted buffer\": \""
         << getText(ChannelTypes, A.channel_data_type_for_promoted_buffer)
         << '"';
  }
  OS << ",\n      \"Pass by flag\": \""
     << getText(PassBy, A.pass_by, "CL_KERNEL_ARG_PASS_BY_VALUE_AND_REFERENCE")
     << '"';
  if (A.arg_attributes == 1)
    OS << ",\n      \"SubGroupUniform slot number\": \""
       << A.subgroup_uniform_slot << '"';
  printOptionalRegister(
      OS, ",\n      \"Const Register allocated for Sampler\": \"",
      ",\n      \"Const Register for Sampler\": \"", A.sampler_const_reg);
  if (A.runtime_consts)
    OS << ",\n      \"Runtime #Constants\": \"" << A.runtime_consts->count
       << "\",\n      \"Runtime Constant 1st Reg\": \""
       << A.runtime_consts->first_reg << '"';
  else
    OS << ",\n      \"Runtime Constants\": \"None\"";
  constexpr char Tensor[] = ",\n      \"Const Register for Tensor Height\": \"";
  printOptionalRegister(OS, Tensor, Tensor, A.tensor_height_const_reg);
  OS << "\n   }";
}

static void printSamplers(raw_ostream &OS, const Kernel &K) {
  const int32_t Count = K.num_sampler_literals;
  OS << ",\n   \"# of sampler literals\": \"" << Count << '"';
  for (int32_t I = 0; I < Count; ++I) {
    OS << ",\n   \"Sampler[" << I << "]\": {\n      \"ID used\": \""
       << K.sampler_literals[I].id << "\",\n      \"Descriptor\": \"0x";
    OS.write_hex(K.sampler_literals[I].descriptor);
    OS << "\"\n   }";
  }
}

static const char *getAccessText(uint32_t Kind) {
  switch (Kind) {
  case CL_COMPILER_GLOBAL_BY_VALUE:
    return " PASS_BY_VALUE";
  case CL_COMPILER_GLOBAL_BY_REFERENCE:
    return " PASS_BY_REF";
  case CL_COMPILER_GLOBAL_TO_ALLOCATION:
    return " PASS_BY_REF | rs_allocation";
  default:
    return " Error";
  }
}

static void printGlobal(raw_ostream &OS, const _cl_compiler_global_var &G,
                        uint32_t Kind) {
  constexpr char Indent[] = ",\n         ";
  OS << "       \"" << G.name << "  attr\": \"" << getAccessText(Kind) << '"'
     << Indent << "\"Reg\"       :  \"c" << G.reg << '"' << Indent
     << "\"#Elements\" :  \"" << G.num_elements << '"' << Indent
     << "\"Src Size\"  :  \"" << G.src_size << " bytes\"";
  if (Kind != CL_COMPILER_GLOBAL_BY_REFERENCE &&
      Kind != CL_COMPILER_GLOBAL_TO_ALLOCATION)
    OS << Indent << "\"Dst Size\"  :  \"" << G.dst_size << " bytes\"";
  if (G.init_values) {
    const uint32_t Words = G.num_elements * G.src_size / 4;
    OS << Indent << "\"Initial values\"  : \"" << Words << " DWs\"";
    for (uint32_t I = 0; I < Words; ++I) {
      OS << Indent << "  \"init[" << I << "]\": \"(0x";
      OS.write_hex(G.init_values[I]);
      OS << ")\"";
    }
    OS << '\n';
  }
  if (!G.num_fixups)
    return;
  OS << "           \"Fixup Table\" : {";
  for (uint32_t I = 0; I < G.num_fixups; ++I)
    OS << (I ? ",\n" : "")
       << "             \"BaseVarIndex\" : " << G.fixups[I].base_variable
       << "\"             \"Offset\"       : " << G.fixups[I].offset
       << "\"             \"initLocToMod\" : " << G.fixups[I].init_location
       << '"';
  OS << '}';
}

static void printGlobals(raw_ostream &OS, const Program &P, const Kernel &K) {
  OS << "   \"Access Globals\": {\n";
  for (uint32_t I = 0; I < K.num_global_accesses; ++I) {
    const _cl_compiler_global_access &Access = K.global_accesses[I];
    if (!P.global_vars || Access.variable >= P.global_vars->count)
      continue;
    printGlobal(OS, *P.global_vars->vars[Access.variable], Access.kind);
    OS << (I + 1 == K.num_global_accesses ? "" : ",\n");
  }
  OS << "\n   }";
}

//===----------------------------------------------------------------------===//
// Kernels
//===----------------------------------------------------------------------===//

static constexpr Line<Kernel> KernelLines[] = {
    {"   \"1st instr is offset from the start of machine code\": \"",
     &Kernel::entry_offset, Notation::Signed, Bytes},
    {"   \"total size of kernel include its sub functions\": \"",
     &Kernel::code_size, Notation::Signed, Bytes},
    {"   \"# of full precision (4x32bits) GPR regs used\": \"",
     &Kernel::num_full_regs, Notation::Signed},
    {"   \"# of half precision (4x16bits) GPR regs used\": \"",
     &Kernel::num_half_regs, Notation::Signed},
    {"   \"# of full precision (1x32bits) GPR regs used\": \"",
     &Kernel::num_full_regs_1x32, Notation::Signed},
    {"   \"Stack size per work-item\": \"", &Kernel::stack_size,
     Notation::Signed, Bytes},
    {"   \"Max flow control nesting depth\": \"",
     &Kernel::max_flow_control_depth, Notation::Signed, " calls\",\n"},
    {"   \"Resume counter limit\": \"", &Kernel::resume_counter_limit,
     Notation::Unsigned},
    {"   \"WaveSizeMinusOne\": \"", &Kernel::wave_size_minus_one_reg},
    {"   \"AtomicOptShift\": \"", &Kernel::atomic_opt_shift_reg},
    {"   \"Local memory required\": \"", &Kernel::local_memory_size,
     Notation::Signed, Bytes},
    {"   \"Precision hint\": \"", &Kernel::precision_hint, Notation::Signed,
     " ("},
};

static constexpr Line<Kernel> WaveLines[] = {
    {"\",\n   \"Max Concurrent Subgroups\": \"",
     &Kernel::max_concurrent_subgroups, Notation::Unsigned},
    {"   \"Per-wave constant size\": \"", &Kernel::per_wave_const_size,
     Notation::Unsigned, Bytes},
    {"   \"Workgroup rasterization\": \"0x", &Kernel::workgroup_rasterization,
     Notation::Hexadecimal},
};

static constexpr const char *Features[] = {"ATOMIC_LOCK ",
                                           "GENERIC_ADDR_SPACE ",
                                           "SUBGROUPS ",
                                           "UNIFORM_NDRANGE ",
                                           "PIPES ",
                                           "ENQUEUE_KERNEL (Parent)",
                                           "ENQUEUE_KERNEL (Child)",
                                           "INTERNAL_LM "};

/// Indexed by the bit in the kernel's attributes.
static constexpr const char *AttributeKeys[] = {
    "Has Barrier",
    "Has Image_Write",
    "Has aligned PM access",
    "Has 1K WG Size Limit",
    "Has Single Pool",
    "Has 8k creg mode",
    "Has atomic.cmpxchg.l",
    "Use WMM",
    "No  subgroup ifp",
    "Has atomic",
    "Has promoted pointer to texture",
    "Enable SPML Mode",
    "Enable Early Preamble",
    "Enable Copy accross wave"};

static constexpr Line<Kernel> ModeLines[] = {
    {"   \"Wave Pair Mode\": \"", &Kernel::wave_pair_mode, Notation::Unsigned},
    {"   \"Kernel shader_hysteresis_wave_pairing_hint (used when wave pair "
     "mode is 0)\": \"",
     &Kernel::shader_hysteresis_hint, Notation::Unsigned},
    {"   \"Local kernel Dimision (0:3D, 1:1D, 2:2D)\": \"",
     &Kernel::local_kernel_dim, Notation::Unsigned},
    {"   \"Workitem rasterization order (0:linear, 1:tiled)\": \"",
     &Kernel::workitem_rasterization_order, Notation::Unsigned},
    {"   \"HWCodeCRC\": \"", &Kernel::hw_code_crc, Notation::Unsigned},
    {"   \"Constant ram mode (0: 2KB of constants, 4KB of private LM; 1: 3KB "
     "of constants, 2KB of private LM; 2: 4KB of constants, no private LM; 3: "
     "8KB of constants, no private LM)\": \"",
     &Kernel::constant_ram_mode, Notation::Unsigned},
    {"   \"Per Workitem LM size\": \"", &Kernel::per_work_item_lm_size,
     Notation::Unsigned},
};

/// Returns false if the two records of the kernel contradict each other.
static bool printKernel(raw_ostream &OS, const Program &P, const Kernel &K,
                        const _cl_compiler_kernel_dil &Source) {
  OS << "   \"Name\": \""
     << (int32_t(Source.name_size) >= 2 ? Source.name : "<unknown>") << "\",\n";
  printLines(OS, K, KernelLines);
  OS << getText(PrecisionHints, K.precision_hint, "Invalid")
     << ")\",\n   \"# of arguments\": \"" << int32_t(K.num_args) << "\",\n";
  if (K.num_args != Source.num_args) {
    OS << "\"Failure\" : \"Internal consistency failure between Pavix and "
          "device independent sections (num_args)\"\n }\n";
    return false;
  }
  OS << "   \"Used CL2.0 features\": \"";
  printBits(OS, K.cl2_features, Features, "None");
  printLines(OS, K, WaveLines);
  for (uint32_t I = 0; I < K.num_args; ++I) {
    OS << (I ? ",\n" : "") << "   \"Arg[" << I << "]\": {\n";
    printArgument(OS, K, K.args[I], Source.args[I]);
  }
  printSamplers(OS, K);
  OS << ",\n";
  for (unsigned I = 0; I < array_lengthof(AttributeKeys); ++I)
    OS << "   \"" << AttributeKeys[I] << "\": \"" << (K.attributes >> I & 1)
       << "\",\n";
  printLines(OS, K, ModeLines);
  printGlobals(OS, P, K);
  return true;
}

/// Prints the instruction statistics of the code between two byte offsets.
static void printStatistics(raw_ostream &OS, ArrayRef<uint8_t> Code,
                            uint32_t Start, uint32_t End) {
  MultiRun::StaticOBJStats Stats;
  constexpr unsigned WordSize = sizeof(uint64_t);
  for (uint64_t At = Start / WordSize * WordSize;
       At < End && At + WordSize <= Code.size(); At += WordSize)
    KGPUInstrProfiler::profileShaderInstructions(
        support::endian::read64le(&Code[At]), Stats);
  Stats.printJson(OS);
}

void DumpPavixCLMetadata(raw_ostream &OS, const _cl_compiler_program &Source) {
  const Program *P = Source.ddl_data;
  if (!P) {
    OS << "\"Section\" : \"Empty Pavix device dependent section\"\n";
    return;
  }
  OS << "\"Section Pavix device\" : {\n";
  printProgram(OS, *P);
  if (P->num_kernels != Source.num_kernels) {
    OS << "\"Failure\": \"Internal consistency failure in Pavix and device "
          "independent sections (num_kernels)\n";
    return;
  }
  ArrayRef<uint8_t> Code;
  if (Source.obj_buffer)
    if (Optional<ObjectSection> Section =
            findSection(getObjectBytes(*Source.obj_buffer), SECT_HW_CODE))
      Code = Section->Bytes;
  for (uint32_t I = 0; I < P->num_kernels; ++I) {
    const bool IsLast = I + 1 == P->num_kernels;
    OS << "\"Kernel[" << I << "]\": {\n";
    if (!printKernel(OS, *P, P->kernels[I], Source.kernels[I]))
      return;
    printStatistics(OS, Code, P->kernels[I].entry_offset,
                    IsLast ? P->code_size : P->kernels[I + 1].entry_offset);
    OS << "\n}" << (IsLast ? "" : ",") << '\n';
  }
  OS << "}\n";
}
