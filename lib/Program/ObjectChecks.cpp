//===- ObjectChecks.cpp - Check a program for the current chip ------------===//

#include "Program/ObjectChecks.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "Formats/InstructionWord.h"
#include "Formats/ObjectSections.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/ADT/Twine.h"
#include "llvm/Support/MathExtras.h"
#include <bitset>

using namespace llvm;

// Decides whether an object fits the current chip, and checks that the registers assigned in a
// finished program record don't conflict. checkForValidKGPUOBJFile looks only at the object's
// header and answers with a bool. VerifyMetadata works on the record: for each kernel it creates a
// Findings and a ConstantRAM, and the mark functions enter the constant registers of one group of
// values after another, so that a second use of a register is noticed. Problems are collected in
// Findings, and finish() must come last because it is what ends the request.
static bool isArchitectureSupported(uint32_t Architecture) {
  switch (Architecture) {
  case Mk4:
    return getTargetFeatureFlag(KF_HAS_MK4_ENCODING);
  case Mk5:
    return getTargetFeatureFlag(KF_HAS_MK5_ENCODING);
  case Mk6:
    return getTargetFeatureFlag(KF_HAS_MK6_ENCODING);
  default:
    return false;
  }
}

bool checkForValidKGPUOBJFile(const clcifOBJBufType &Object,
                              uint32_t TargetAttributes, uint32_t &Version) {
  constexpr uint32_t OldestVersion = 21;
  constexpr uint32_t NewestVersion =
      KGPUObj::OBJ_FORMAT_VER + KGPUObj::OPENCL_OBJ_VERSION;
  const auto *Header = recordAt<KGPUObjHeader>(getObjectBytes(Object), 0);
  if (!Header)
    return false;
  // Set before the checks below, so that the caller gets the version of a rejected object too.
  Version = getEffectiveVersion(*Header);
  const uint32_t Flags = Header->Flags;
  const bool For32 = Flags & KGPUObjHeader::App32Bit;
  const bool For64 = Flags & KGPUObjHeader::App64Bit;
  const bool App64 = is64BitApplication(TargetAttributes);
  // The two application flags exclude a width only if they are set. An object with neither passes
  // for both widths, and one with both is rejected for both.
  return Header->FormatVersion >= OldestVersion &&
         Header->FormatVersion <= NewestVersion && Version <= NewestVersion &&
         isArchitectureSupported(Header->Architecture) &&
         Header->ProgramKind == uint32_t(KGPUProgramKind::OpenCL) &&
         bool(Flags & KGPUObjHeader::Device64Bit) ==
             is64BitDevice(TargetAttributes) &&
         !(For32 && App64) && !(For64 && !App64);
}

namespace {
/// Errors and warnings about a kernel, one per line.
class Findings {
public:
  // Text added directly, without require(), doesn't set HasErrors. It is a warning, which is seen
  // only if an error of the same kernel makes finish() report.
  void add(const Twine &Finding) {
    if (!Text.empty())
      Text += '\n';
    // The Twine refers to temporaries of the caller, so it is rendered here and not stored.
    Finding.toVector(Text);
  }
  /// Adds \p Finding as an error unless \p Ok. Errors end the request in
  /// finish(), so that its message contains all findings.
  void require(bool Ok, const Twine &Finding) {
    if (Ok)
      return;
    add(Finding);
    HasErrors = true;
  }
  void requireAligned(uint32_t Register, uint32_t Alignment,
                      const char *Finding) {
    // An alignment of 0 stands for no restriction, and testing it first avoids a division by zero.
    require(Alignment == 0 || Register % Alignment == 0, Finding);
  }
  void finish() {
    if (HasErrors)
      KCLC_UNREACHABLE(Text.c_str());
  }

private:
  SmallString<256> Text;
  bool HasErrors = false;
};
} // namespace

namespace {
/// The constant registers that a kernel uses, in slots of 16 bits.
class ConstantRAM {
public:
  // Footprint counts full registers, so 100 of them give an End of 200. The product is computed in
  // 64 bits and can't wrap.
  ConstantRAM(uint32_t Footprint, Findings &Found)
      : End(2 * uint64_t(Footprint)), Found(Found) {}

  /// Marks \p Count registers as used, beginning with \p First. A \p Full one
  /// has two slots. Reports registers that are used already or don't exist.
  void set(uint32_t First, uint32_t Count, bool Full = true);

private:
  static constexpr unsigned NumSlots = 4096;

  // One bit for each 16-bit slot, so that a full register collides with either of its halves.
  std::bitset<NumSlots> Used;
  const uint64_t End;
  Findings &Found;
};
} // namespace

void ConstantRAM::set(uint32_t First, uint32_t Count, bool Full) {
  // Values that the program doesn't use have no register, so callers can pass their fields without
  // a test.
  if (First == CL_COMPILER_NO_REGISTER)
    return;
  // First counts full registers even if the values are half ones. For First 10 and Count 3, full
  // values take slots 20 to 25, half values slots 20 to 22.
  const uint64_t Begin = 2 * uint64_t(First);
  for (uint64_t Slot = Begin, E = Begin + uint64_t(Count) * (Full ? 2 : 1);
       Slot != E; ++Slot) {
    const bool IsOutside = Slot > End || Slot >= NumSlots;
    // The bitset is read only if the slot isn't outside, because indexing it beyond NumSlots is
    // undefined.
    Found.require(!IsOutside && !Used[Slot],
                  Twine(IsOutside ? "Constant RAM overflows: "
                                  : "Overlapped Constant RAM at ") +
                      (Full ? "c" : "hc") +
                      Twine(Full ? (Slot + 1) / 2 : Slot));
    // One message is enough for each overlap.
    if (IsOutside || Used[Slot])
      return;
    Used.set(Slot);
  }
}

static void checkRegisterLimits(const _cl_compiler_kernel_ddl &Kernel,
                                Findings &Found) {
  // Limits are in scalars, and a register has four. With 40 full and 10 half registers, the
  // combined size is 2 * 10 + 4 * 40 = 180, which is within 192: a half register takes the room of
  // two full scalars.
  constexpr uint32_t MaxScalars = 192, MaxResumeCounter = 64;
  const uint32_t Full = Kernel.num_full_regs, Half = Kernel.num_half_regs;
  Found.require(Kernel.resume_counter_limit <= MaxResumeCounter,
                "Invalide ResumeCounterLimit");
  Found.require(4 * Full <= MaxScalars,
                "# of full precision (4x32bits) GPR regs used exceeds limit");
  Found.require(4 * Half <= MaxScalars,
                "# of half precision (4x16bits) GPR regs used exceeds limit");
  Found.require(2 * Half + 4 * Full <= MaxScalars,
                "Total space of the full GPR and half GPR exceeds limit");
  // The hint comes from getPrecisionHint. Kernels with the single fiber hint are checked in the
  // same way as full ones.
  if (Kernel.precision_hint == CL_COMPILER_PRECISION_HALF)
    Found.require(Half + 2 * Full <=
                      getTargetFeatureValue(KV_MAX_SCALAR_GPRS) / 2,
                  "# of GPRs exceeds limit in half mode");
  else
    Found.require(Full + (Half + 1) / 2 <= 64,
                  "# of GPRs exceeds 64 in full mode");
}

static void markArgument(const _cl_compiler_kernel_arg_dil &Arg,
                         const _cl_compiler_kernel_arg_ddl &Location,
                         bool Is64Bit, ConstantRAM &RAM, Findings &Found) {
  // type_name is null if the object had an empty one, because setText() leaves the field alone
  // then.
  Found.require(Arg.type_name, Twine("Unknown kernel arg type : ") +
                                   (Arg.name ? Arg.name : ""));
  if (Arg.type != CL_COMPILER_ARG_PRIMITIVE &&
      Arg.type != CL_COMPILER_ARG_POINTER)
    return;
  // Here the argument's data is in constant registers, and Location.reg isn't looked at. The count
  // is rounded up to the alignment: 5 registers take 8 if it is 4.
  if (const _cl_compiler_runtime_consts *Consts = Location.runtime_consts) {
    const uint32_t Alignment =
        getTargetFeatureValue(KV_RUNTIME_CONST_ALIGNMENT);
    Found.requireAligned(Consts->first_reg, Alignment,
                         "Runtime Constant mis-aligned");
    RAM.set(Consts->first_reg, alignTo(Consts->count, Alignment));
  } else if (!Location.promote_pointer_to_buffer) {
    // Only a global pointer on a 64-bit device is marked with two registers. Arguments that were
    // promoted to buffers are not marked.
    const bool Wide =
        Is64Bit && Arg.address_qualifier == CL_COMPILER_ADDRESS_GLOBAL;
    RAM.set(Location.reg, Wide ? 2 : 1);
  }
}

static void markGlobalAccesses(const _cl_compiler_kernel_ddl &Kernel,
                               const _cl_compiler_global_vars *Globals,
                               ConstantRAM &RAM, Findings &Found) {
  for (const _cl_compiler_global_access &Access :
       makeArrayRef(Kernel.global_accesses, Kernel.num_global_accesses)) {
    // The index is tested before it is used, and the walk ends at the first bad one.
    const bool Exists = Globals && Access.variable < Globals->count;
    Found.require(Exists, "Global variable index OOB");
    if (!Exists)
      return;
    const _cl_compiler_global_var &Var = *Globals->vars[Access.variable];
    // A reference takes one register, whatever the size of the variable. A value takes one for
    // each element, which are half registers unless an element has 4 bytes.
    if (Access.kind == CL_COMPILER_GLOBAL_BY_REFERENCE ||
        Access.kind == CL_COMPILER_GLOBAL_TO_ALLOCATION)
      RAM.set(Var.reg, 1);
    else if (Access.kind == CL_COMPILER_GLOBAL_BY_VALUE)
      RAM.set(Var.reg, Var.num_elements, Var.dst_size == 4);
  }
}

/// Checks the uniform registers, which hold values that differ between
/// work-groups.
static void checkUniformRegisters(const _cl_compiler_ddl_data &Data,
                                  Findings &Found) {
  // In the notation of getRegisterName, these are r48.x to r55.w. A register outside the range is
  // added as a warning, not as an error.
  constexpr uint32_t First = 192, Last = 223;
  const std::pair<uint32_t, const char *> Registers[] = {
      {Data.local_offset_reg, "Invalid local_offset_reg"},
      {Data.divided_group_id_reg, "Invalid divided_group_id_reg"},
      {Data.local_size_reg, "Invalid local_size_and_work_dimension_reg"}};
  for (const auto &[Register, Finding] : Registers)
    if (Register < First || Register > Last)
      Found.add(Finding);
}

static void markWorkItemValues(const _cl_compiler_ddl_data &Data,
                               ConstantRAM &RAM) {
  // These values have one component for each of the three dimensions.
  for (uint32_t Register :
       {Data.divided_global_size_reg, Data.combined_global_size_reg,
        Data.divided_global_offset_reg, Data.combined_global_offset_reg,
        Data.divided_num_groups_reg, Data.combined_num_groups_reg,
        Data.group_id_offset_reg})
    RAM.set(Register, 3);
  RAM.set(Data.work_dimension_reg, 1);

  for (uint32_t Register :
       {Data.device_ex_lock_const_reg, Data.device_atomic_lock_const_reg,
        Data.private_mem_base_const_reg, Data.private_mem_end_const_reg,
        Data.local_mem_base_const_reg, Data.local_mem_end_const_reg,
        Data.kek_command_queue_reg, Data.kek_event_queue_reg,
        Data.kek_event_profiling_buffer_reg})
    RAM.set(Register, 1);
  RAM.set(Data.enqueued_local_size_reg, 3);
  RAM.set(Data.fake_local_mem_base_const_reg, 1);
  RAM.set(Data.uche_trap_base_reg, 1);
}

void VerifyMetadata(const _cl_compiler_program &Program) {
  const _cl_compiler_ddl_data &Data = *Program.ddl_data;
  const bool Is64Bit = is64BitDevice(Program.target_attributes);
  const uint32_t Alignment = getTargetFeatureValue(KV_CONST_REG_ALIGNMENT);
  for (uint32_t I = 0; I < Data.num_kernels; ++I) {
    const _cl_compiler_kernel_ddl &Kernel = Data.kernels[I];
    Findings Found;
    // Each kernel starts with empty constant RAM, so two kernels may use the same registers.
    // Values of the whole program are therefore marked again for each kernel.
    ConstantRAM constant_ram(Data.constant_footprint, Found);
    checkRegisterLimits(Kernel, Found);
    for (uint32_t A = 0; A < Program.kernels[I].num_args; ++A)
      markArgument(Program.kernels[I].args[A], Kernel.args[A], Is64Bit,
                   constant_ram, Found);
    constant_ram.set(Data.literal_base_reg, Data.num_literal_regs);
    for (const _cl_compiler_const_aggregate &Aggregate :
         makeArrayRef(Data.constantAgg, Data.num_const_aggregates)) {
      constant_ram.set(Aggregate.reg, 1);
      Found.requireAligned(Aggregate.reg, Alignment,
                           "Aggregate is mis-aligned");
    }
    markGlobalAccesses(Kernel, Data.global_vars, constant_ram, Found);
    constant_ram.set(Kernel.wave_size_minus_one_reg, 1);
    constant_ram.set(Kernel.atomic_opt_shift_reg, 1);
    constant_ram.set(Data.printf_buffer_device_reg, 1);
    // requireAligned() would take the number for a missing register as a real one, so it is
    // excluded here.
    if (Data.printf_buffer_device_reg != CL_COMPILER_NO_REGISTER)
      Found.requireAligned(Data.printf_buffer_device_reg, Alignment,
                           "printf_buffer_device_reg mis-aligned");
    markWorkItemValues(Data, constant_ram);
    checkUniformRegisters(Data, Found);
    // A kernel with errors ends the request here, before later kernels are checked.
    Found.finish();
  }
}

std::string getRegisterName(const char *Prefix, uint32_t Register) {
  if (Register == CL_COMPILER_NO_REGISTER)
    return "not_allocated";
  // Registers are numbered by component: 14 with prefix "c" gives 14 / 4 = 3 and 14 % 4 = 2, which
  // is "c3.z".
  return Prefix + std::to_string(Register / 4) + "." + "xyzw"[Register % 4];
}
