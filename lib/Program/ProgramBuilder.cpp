//===- ProgramBuilder.cpp - Create the program record of an object --------===//

#include "Program/ProgramBuilder.h"
#include "Chip/KernelLimits.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "Formats/CLPrintf.h"
#include "Formats/ObjectSections.h"
#include "Program/CLProgramView.h"
#include "Program/DebugInfo.h"
#include "Program/ObjectChecks.h"
#include "Program/ProgramRecord.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
#include <cstring>

using namespace llvm;
using KGPUObj::u32;

namespace {
/// Fills a record. Arrays are stored together with their sizes, so that the
/// record can be released at any point. The functions return false if the
/// object is corrupt.
class ProgramBuilder {
public:
  // Program.obj_buffer must be set already, since it is dereferenced here. Program and Log are
  // kept as references and have to outlive the builder.
  ProgramBuilder(_cl_compiler_program &Program, std::string &Log)
      : Program(Program), Object(getObjectBytes(*Program.obj_buffer)),
        Log(Log) {}

  // Runs the steps in the order in which they depend on each other: the check that sets Version,
  // the reading of View, the device-independent data and then the device-dependent data. If it
  // returns false, the program is partly filled and the caller must release it. Log has the reason
  // only for some failures.
  bool build(const void *PrintfMetadata);

private:
  // Device-independent data.
  /// Returns false if the object is damaged.
  bool setPrintfMetadata(const void *Metadata);
  void setBuildLog();
  void setKernelDescriptions();
  void setArgument(const KGPUObjectKernelArgument &From,
                   _cl_compiler_kernel_arg_dil &To) const;

  // Device-dependent data.
  bool setDeviceData();
  bool setGlobalVariables();
  void setRegisters(const KGPUComputeUGPRMetaData &Uniform);
  bool setConstantAggregates(const ObjectSection &Section);
  bool setLiterals(const ObjectSection &Section);
  bool setKernels(const KGPUShaderMetaData &MetaData);
  void setKernel(const KGPUObjectKernel &From, _cl_compiler_kernel_ddl &To);
  void setKernelCodeSizes();

  _cl_compiler_program &Program;
  // The same object as Program.ddl_data, which owns it. Null until setDeviceData() has found the
  // sections it requires.
  _cl_compiler_ddl_data *Data = nullptr;
  // The bytes of Program.obj_buffer, not a copy.
  ArrayRef<uint8_t> Object;
  std::string &Log;
  // The effective version. It is 0 until build() has checked the header.
  uint32_t Version = 0;
  // Its names and sampler literals point into Object, so what goes into the record has to be
  // copied.
  KGPUObjectCLProgram View = {};
};
} // namespace

static uint8_t *copyBytes(ArrayRef<uint8_t> Bytes) {
  // An empty array becomes null, so that a null pointer always goes with a size of 0 in the
  // record.
  if (Bytes.empty())
    return nullptr;
  auto *Copy = new uint8_t[Bytes.size()];
  std::memcpy(Copy, Bytes.data(), Bytes.size());
  return Copy;
}

/// Returns a copy of \p Count words, or null unless all of them are inside
/// \p Bytes.
static uint32_t *copyWords(ArrayRef<uint8_t> Bytes, uint64_t Offset,
                           uint32_t Count) {
  const u32 *Words = recordAt<u32>(Bytes, Offset, Count);
  // Null means failure to the callers. If zero words are accepted here, the result is an allocated
  // empty array and not null.
  if (!Words)
    return nullptr;
  auto *Copy = new uint32_t[Count];
  std::copy_n(Words, Count, Copy);
  return Copy;
}

template <typename T> static T *makeArray(uint32_t Count) {
  // The parentheses set all elements to zero. Fields that are never assigned are thus 0 or null,
  // also in a record that is released half filled.
  return Count ? new T[Count]() : nullptr;
}

//===----------------------------------------------------------------------===//
// Device-independent data
//===----------------------------------------------------------------------===//

bool ProgramBuilder::setPrintfMetadata(const void *Metadata) {
  constexpr uint32_t FirstVersionWithSection = 25, FirstVersionWithSize = 36;
  if (Metadata) {
    const auto *Bytes = static_cast<const uint8_t *>(Metadata);
    // Metadata from the caller takes precedence over the section. Its length, at byte 8, counts
    // from the start of the block, so the caller must provide at least that many bytes. With a
    // length of 0, the section is used.
    if (uint32_t Length = support::endian::read32le(Bytes + 8)) {
      Program.printf_buffer_metadata = copyBytes({Bytes, Length});
      Program.printf_buffer_metadata_size = Length;
      return true;
    }
  }
  if (Version < FirstVersionWithSection)
    return true;
  Optional<ObjectSection> Section = findSection(Object, SECT_PRINTF_METADATA);
  if (!Section || Section->Count == 0)
    return true;
  // The section begins with a length of 4 bytes that doesn't include itself: for a length of 40,
  // bytes 4 to 43 are copied.
  const u32 *Length = recordAt<u32>(Section->Bytes, 0);
  const auto *Header = recordAt<Printf_Header>(Section->Bytes, sizeof(u32));
  // The output of kernels is decoded without the length of the section.
  if (!Length || !Header || Header->next_printf_buf > *Length ||
      !recordAt<uint8_t>(Section->Bytes, sizeof(u32), *Length))
    return false;
  Program.printf_buffer_metadata =
      copyBytes(Section->Bytes.slice(sizeof(u32), *Length));
  // For versions 25 to 35, the record has the metadata but a size of 0.
  if (Version >= FirstVersionWithSize)
    Program.printf_buffer_metadata_size = *Length;
  return true;
}

void ProgramBuilder::setBuildLog() {
  // The log as it is at this point becomes the build log. Messages that setDeviceData() appends
  // later reach only the error program.
  const StringRef Text = Log.empty() ? StringRef("Pass") : StringRef(Log);
  Program.build_log = copyText(Text);
  // Includes the terminator: "Pass" has a size of 5.
  Program.build_log_size = Text.size() + 1;
}

/// Returns the type name of a vec_type_hint attribute, or an empty string if
/// \p Hint is unknown.
static std::string getHintedTypeName(uint32_t Hint) {
  static const char *const Types[] = {"char",  "uchar", "short", "ushort",
                                      "int",   "uint",  "long",  "ulong",
                                      "float", "half"};
  static const char *const Widths[] = {"", "2", "3", "4", "8", "16"};
  // Hints count from 1, with all widths of a type in a row. Hint 32 gives index 31, and 31 / 6 = 5
  // and 31 % 6 = 1 select "uint" and "2". Hint 0 wraps to a huge index and is rejected below.
  const uint32_t Index = Hint - 1;
  if (Index >= array_lengthof(Types) * array_lengthof(Widths))
    return "";
  return std::string(Types[Index / array_lengthof(Widths)]) +
         Widths[Index % array_lengthof(Widths)];
}

static std::string getAttributeText(const KGPUObjectKernel &Kernel) {
  std::vector<std::string> Parts;
  auto AddSizes = [&Parts](const char *Name, const u32(&Sizes)[3]) {
    // Only three zeros mean that the attribute is absent. Sizes of 64, 1 and 1 are written as
    // "(64, 1, 1)".
    if (Sizes[0] != 0 || Sizes[1] != 0 || Sizes[2] != 0)
      Parts.push_back((Twine(Name) + "(" + Twine(Sizes[0]) + ", " +
                       Twine(Sizes[1]) + ", " + Twine(Sizes[2]) + ")")
                          .str());
  };
  if (Kernel.VecTypeHint != 0)
    Parts.push_back("vec_type_hint(" + getHintedTypeName(Kernel.VecTypeHint) +
                    ")");
  AddSizes("work_group_size_hint", Kernel.WorkGroupSizeHint);
  AddSizes("reqd_work_group_size", Kernel.ReqdWorkGroupSize);
  return join(Parts, " ");
}

static void setText(StringRef From, const char *&To, uint32_t &Size) {
  // Leaves the pointer null and the size 0 for an empty text, so that readers can tell that there
  // is none. Otherwise the size includes the terminator.
  if (From.empty())
    return;
  To = copyText(From);
  Size = From.size() + 1;
}

// The size is in bytes and describes the argument as the application passes it: objects such as
// images and buffers count as one pointer of the device.
static std::pair<uint32_t, uint32_t>
getTypeAndSize(const KGPUObjectKernelArgument &Argument, uint32_t PointerSize) {
  switch (KGPUArgDataType(uint32_t(Argument.DataType))) {
  case KGPUArgDataType::Sampler:
    return {CL_COMPILER_ARG_SAMPLER, 4};
  case KGPUArgDataType::Image:
    return {CL_COMPILER_ARG_IMAGE, PointerSize};
  case KGPUArgDataType::Buffer:
    return {CL_COMPILER_ARG_POINTER, PointerSize};
  case KGPUArgDataType::Pipe:
    return {CL_COMPILER_ARG_PIPE, 16};
  case KGPUArgDataType::Scale:
    return {CL_COMPILER_ARG_BOX_SIZE, 8};
  case KGPUArgDataType::WeightImage:
    return {CL_COMPILER_ARG_WEIGHT_IMAGE, PointerSize};
  case KGPUArgDataType::BVHImage:
    return {CL_COMPILER_ARG_BVH_IMAGE, PointerSize};
  case KGPUArgDataType::Queue:
    return {CL_COMPILER_ARG_QUEUE, 2};
  case KGPUArgDataType::Tensor:
    return {CL_COMPILER_ARG_TENSOR, PointerSize};
  case KGPUArgDataType::AcclTensor:
    return {CL_COMPILER_ARG_ACCL_TENSOR, PointerSize};
  default:
    // Types that aren't listed have no size if their code is above Struct.
    const bool HasSize = Argument.DataType <= uint32_t(KGPUArgDataType::Struct);
    // ArraySize is divided by 8 to get bytes: 128 becomes 16.
    return {CL_COMPILER_ARG_PRIMITIVE, HasSize ? Argument.ArraySize / 8 : 0};
  }
}

void ProgramBuilder::setArgument(const KGPUObjectKernelArgument &From,
                                 _cl_compiler_kernel_arg_dil &To) const {
  const uint32_t PointerSize = is64BitDevice(Program.target_attributes) ? 8 : 4;
  std::tie(To.type, To.size) = getTypeAndSize(From, PointerSize);
  // A qualifier beyond the last known value is ignored, and the field keeps the 0 from
  // makeArray().
  if (From.AddrQualifier <= CL_COMPILER_ADDRESS_CONSTANT)
    To.address_qualifier = From.AddrQualifier;
  if (From.AccessQualifier <= CL_COMPILER_ACCESS_READ_WRITE)
    To.access_qualifier = From.AccessQualifier;
  To.type_qualifier = From.ArgTypeQualifier;
  setText(From.ArgName, To.name, To.name_size);
  setText(From.ArgTypeName, To.type_name, To.type_name_size);
}

void ProgramBuilder::setKernelDescriptions() {
  Program.num_kernels = View.Kernels.size();
  Program.kernels = makeArray<_cl_compiler_kernel_dil>(Program.num_kernels);
  for (uint32_t I = 0; I < Program.num_kernels; ++I) {
    const KGPUObjectKernel &From = View.Kernels[I];
    _cl_compiler_kernel_dil &To = Program.kernels[I];
    setText(From.KernelName, To.name, To.name_size);
    std::copy_n(From.ReqdWorkGroupSize, 3, To.reqd_work_group_size);
    const std::string Attributes = getAttributeText(From);
    // The pointer stays null for a kernel without attributes.
    if (!Attributes.empty())
      To.attributes = copyText(Attributes);
    To.num_args = From.Arguments.size();
    To.args = makeArray<_cl_compiler_kernel_arg_dil>(To.num_args);
    for (uint32_t A = 0; A < To.num_args; ++A)
      setArgument(From.Arguments[A], To.args[A]);
  }
}

//===----------------------------------------------------------------------===//
// Device-dependent data
//===----------------------------------------------------------------------===//

bool ProgramBuilder::setGlobalVariables() {
  Optional<ObjectSection> Section = findSection(Object, SECT_PROGRAM_SCOPE_VAR);
  if (!Section || Section->Count == 0)
    return true;
  // Prevents a huge allocation if the count is corrupt.
  if (Section->Count > Section->Bytes.size() / sizeof(KGPUObjProgramScopeVar))
    return false;
  auto *Globals = Data->global_vars = new _cl_compiler_global_vars();
  // Set together with an array of null pointers, so variables that aren't reached before a failure
  // are null in the record.
  Globals->count = Section->Count;
  Globals->vars = makeArray<_cl_compiler_global_var *>(Globals->count);

  uint64_t Offset = 0;
  for (_cl_compiler_global_var *&Slot :
       makeMutableArrayRef(Globals->vars, Globals->count)) {
    const auto *From = recordAt<KGPUObjProgramScopeVar>(Section->Bytes, Offset);
    // A record can be longer than its fixed part but not shorter. This also makes sure that Offset
    // moves forward.
    if (!From || From->Size < sizeof(KGPUObjProgramScopeVar) ||
        !recordAt<uint8_t>(Section->Bytes, Offset, From->Size))
      return false;
    // Name, fixups and initial values are looked up in this slice, so their offsets can't lead
    // into another variable's record.
    const ArrayRef<uint8_t> Record = Section->Bytes.slice(Offset, From->Size);
    const char *Name = recordAt<char>(
        Record, KGPUObjProgramScopeVar::NameOffset, From->NameLen);
    const auto *Fixups =
        recordAt<KGPUObjFixup>(Record, From->FixupOffset, From->NumFixups);
    if (!Name || !Fixups)
      return false;

    // The variable is stored in its slot before it is filled, so that it belongs to the record
    // when one of the returns below is taken.
    _cl_compiler_global_var &To = *(Slot = new _cl_compiler_global_var());
    To.reg = From->Reg;
    To.num_elements = 1;
    // Three words give 12 bytes.
    To.src_size = 4 * From->SizeInWords;
    To.name = copyText({Name, From->NameLen});
    // Runtimes read an initial value for every word of the variable.
    if (From->NumInitWords != 0) {
      // A variable of 4 words with only 2 initial ones is rejected, and more than 4 are accepted.
      // Without any, init_values stays null.
      To.init_values = copyWords(Record, From->InitOffset, From->NumInitWords);
      if (!To.init_values || From->NumInitWords < From->SizeInWords)
        return false;
    }
    To.num_fixups = From->NumFixups;
    To.fixups = makeArray<_cl_compiler_global_var_fixup>(To.num_fixups);
    for (uint32_t I = 0; I < To.num_fixups; ++I)
      To.fixups[I] = {Fixups[I].Target, Fixups[I].Offset,
                      Fixups[I].InitLocation};
    Offset += From->Size;
  }
  return true;
}

// Used for the program and for each kernel. Any number other than 1 and 16, including 0, counts as
// full precision.
static uint32_t getPrecisionHint(uint32_t InstancesPerThread) {
  switch (InstancesPerThread) {
  case 1:
    return CL_COMPILER_PRECISION_SINGLE_FIBER;
  case 16:
    return CL_COMPILER_PRECISION_HALF;
  default:
    return CL_COMPILER_PRECISION_FULL;
  }
}

// Three registers come from the uniform register section, the rest from the program header. The
// header has passed upgrade(), so registers that an old version doesn't know are NoRegister here.
void ProgramBuilder::setRegisters(const KGPUComputeUGPRMetaData &Uniform) {
  Data->divided_group_id_reg = Uniform.DividedGroupIdReg;
  Data->local_size_reg = Uniform.LocalSizeReg;
  Data->local_offset_reg = Uniform.LocalOffsetReg;

  Data->work_dimension_reg = View.WorkDimReg;
  Data->enqueued_local_size_reg = View.EnqueuedLocalSizeReg;
  Data->divided_global_size_reg = View.DividedGlobalSizeReg;
  Data->divided_global_offset_reg = View.DividedGlobalOffsetReg;
  Data->local_id_reg = View.LocalIdReg;
  Data->divided_num_groups_reg = View.DividedNumGroupsReg;
  Data->combined_global_offset_reg = View.CombinedGlobalOffsetReg;
  Data->combined_global_size_reg = View.CombinedGlobalSizeReg;
  Data->combined_num_groups_reg = View.CombinedNumGroupsReg;
  Data->group_id_offset_reg = View.GroupIdOffsetReg;
  Data->printf_buffer_device_reg = View.PrintfBufferReg;
  Data->local_linear_id_reg = View.LocalLinearIDReg;
  Data->device_ex_lock_const_reg = View.DeviceExLockConstRegID;
  Data->device_atomic_lock_const_reg = View.DeviceAtomicLockConstRegID;
  Data->private_mem_base_const_reg = View.PrivateMemBaseConstRegID;
  Data->private_mem_end_const_reg = View.PrivateMemEndConstRegID;
  Data->local_mem_base_const_reg = View.LocalMemBaseConstRegID;
  Data->local_mem_end_const_reg = View.LocalMemEndConstRegID;
  Data->kek_command_queue_reg = View.KEKCommandQueueReg;
  Data->kek_event_queue_reg = View.KEKEventQueueReg;
  Data->kek_event_profiling_buffer_reg = View.KEKEventProfilingBufferReg;
  Data->fake_local_mem_base_const_reg = View.FakeLocalMemBaseConstRegID;
  Data->uche_trap_base_reg = View.UCHETrapBaseReg;
}

bool ProgramBuilder::setConstantAggregates(const ObjectSection &Section) {
  // Every aggregate takes at least its header, so a larger count can't be right. The test comes
  // before the allocation, which the count determines.
  if (Section.Count > Section.Bytes.size() / sizeof(KGPUConstAggregate))
    return false;
  Data->num_const_aggregates = Section.Count;
  Data->constantAgg = makeArray<_cl_compiler_const_aggregate>(Section.Count);
  uint64_t Offset = 0;
  for (_cl_compiler_const_aggregate &To :
       makeMutableArrayRef(Data->constantAgg, Section.Count)) {
    const auto *From = recordAt<KGPUConstAggregate>(Section.Bytes, Offset);
    if (!From)
      return false;
    // The words follow their header, and the next header follows the words: an aggregate of 3
    // words takes 12 bytes more than its header.
    Offset += sizeof(KGPUConstAggregate);
    To.reg = From->Reg;
    To.words = copyWords(Section.Bytes, Offset, From->NumWords);
    if (!To.words)
      return false;
    // Set only after the words were copied, so that the record never has a count without an array.
    To.num_words = From->NumWords;
    Offset += sizeof(u32) * uint64_t(From->NumWords);
  }
  return true;
}

/// Returns the position of the constant in 16-bit registers.
static uint64_t getHalfRegister(const KGPUConstTable &Constant) {
  // Full register 5 is at 10, and half register 11 stays 11. Both belong to the same 32-bit word,
  // because 11 / 2 = 5.
  return Constant.FullPrecision == 1 ? 2 * uint64_t(Constant.Reg)
                                     : uint64_t(Constant.Reg);
}

// Turns the table of single constants into one dense array from the lowest to the highest register
// used. Registers between them that have no constant become 0.
bool ProgramBuilder::setLiterals(const ObjectSection &Section) {
  // The number of constant registers that instructions can encode.
  constexpr uint64_t MaxConstants = 4096;
  // Without constants, the base and the number of registers stay 0. The range below needs at least
  // one element, since its iterators are dereferenced.
  if (Section.Count == 0)
    return true;
  const auto *First = recordAt<KGPUConstTable>(Section.Bytes, 0, Section.Count);
  if (!First)
    return false;
  const ArrayRef<KGPUConstTable> Constants(First, Section.Count);
  const auto Range =
      std::minmax_element(Constants.begin(), Constants.end(),
                          [](const KGPUConstTable &A, const KGPUConstTable &B) {
                            return getHalfRegister(A) < getHalfRegister(B);
                          });
  // In full registers. Constants in registers 5 and 10 give Begin 5 and End 11, which is 6
  // registers, or 8 with a granule of 4.
  const uint64_t Begin = getHalfRegister(*Range.first) / 2;
  const uint64_t End = getHalfRegister(*Range.second) / 2 + 1;
  const uint32_t Granule = getTargetFeatureValue(KV_CONST_REG_ALIGNMENT);
  // Bounds the allocation below, as registers come from the object. alignTo() also needs a granule
  // other than 0.
  if (End > MaxConstants || (Granule != 2 && Granule != 4))
    return false;

  Data->literal_base_reg = Begin;
  Data->num_literal_regs = alignTo(End - Begin, Granule);
  Data->literals32 = makeArray<uint32_t>(Data->num_literal_regs);
  for (const KGPUConstTable &Constant : Constants) {
    const uint64_t Half = getHalfRegister(Constant);
    // Can't be negative or beyond the array, because Begin and End enclose all constants.
    uint32_t &Word = Data->literals32[Half / 2 - Begin];
    // A half constant replaces only its part of the word: odd registers are the upper 16 bits,
    // even ones the lower. With 0x3C00 in half register 10 and 0x4000 in 11, word 5 is 0x40003C00,
    // whichever comes first.
    if (Constant.FullPrecision == 1)
      Word = Constant.Value[0];
    else if (Half % 2)
      Word = (Word & 0xFFFF) | Constant.Value[0] << 16;
    else
      Word = (Word & 0xFFFF0000) | (Constant.Value[0] & 0xFFFF);
  }
  return true;
}

static void setArgumentRegisters(const KGPUObjectKernelArgument &From,
                                 _cl_compiler_kernel_arg_ddl &To) {
  const auto DataType = KGPUArgDataType(uint32_t(From.DataType));
  To.aux_reg = CL_COMPILER_NO_REGISTER;
  To.reg = From.PhysicalRegNum;
  // Samplers and images keep their number as it is and are the only types with an auxiliary
  // register here. For other types with Precision 0, the number is halved: 21 becomes 10.
  if (DataType == KGPUArgDataType::Sampler ||
      DataType == KGPUArgDataType::Image)
    To.aux_reg = From.AuxiliaryPhysicalRegNum;
  else if (From.Precision == 0)
    To.reg >>= 1;
  To.pass_by = From.PassByReference;
  To.promote_pointer_to_buffer = From.PromotePointerToBuffer;
  To.texture_slot_for_promoted_buffer = From.TextureSlotForPromotedBuffer;
  To.channel_order_for_promoted_buffer = From.ChannelOrderForPromotedBuffer;
  To.channel_data_type_for_promoted_buffer =
      From.ChannelDataTypeForPromotedBuffer;
  To.arg_attributes = From.ArgAttributes;
  // For other attributes the slot stays 0.
  if (From.ArgAttributes == 1)
    To.subgroup_uniform_slot = From.SubGroupUniformSlotNumber;
  To.sampler_const_reg = From.ConstantRegNumForSampler;
  To.tensor_height_const_reg = From.ConstantRegNumForTensorHeight;

  // The contents of such a buffer are in constant registers, which runtime_consts describes. The
  // pointer has a register of its own, the auxiliary one, only if both are passed. Otherwise reg
  // is 0, which markArgument() doesn't take for register 0, because it looks at runtime_consts
  // first.
  if (From.AddrQualifier == CL_COMPILER_ADDRESS_CONSTANT &&
      DataType == KGPUArgDataType::Buffer &&
      (To.pass_by == CL_COMPILER_PASS_BY_VALUE ||
       To.pass_by == CL_COMPILER_PASS_BY_BOTH)) {
    To.runtime_consts = new _cl_compiler_runtime_consts{From.RuntimeConstNum,
                                                        From.PhysicalRegNum};
    To.reg = To.pass_by == CL_COMPILER_PASS_BY_BOTH
                 ? uint32_t(From.AuxiliaryPhysicalRegNum)
                 : 0;
  }
}

/// Converts kernel attributes from their encoding in objects to that in
/// records.
static uint32_t getKernelAttributes(uint32_t Object) {
  constexpr uint32_t Moved = KGPUObjKernelSymbol::SpmlAttribute,
                     Known = 2 * CL_COMPILER_KERNEL_COPY_ACROSS_WAVE - 1,
                     Same = Known & ~(Moved | CL_COMPILER_KERNEL_SPML);
  // One attribute has different bits in the two encodings. Both bits are removed from the common
  // part, so that whatever an object has at the record's position of this attribute isn't mistaken
  // for it.
  return (Object & Same) | (Object & Moved ? CL_COMPILER_KERNEL_SPML : 0);
}

void ProgramBuilder::setKernel(const KGPUObjectKernel &From,
                               _cl_compiler_kernel_ddl &To) {
  // Entries are counted in units of 8 bytes: 16 becomes 128. setKernels() has checked that the
  // result is within the code.
  To.entry_offset = 8 * From.KernelEntryOffset;
  To.num_full_regs = From.NumFullRegs;
  To.num_half_regs = From.NumHalfRegs;
  To.stack_size = From.StackMemSize;
  To.max_flow_control_depth = From.MaxFlowCtrlNestingDepth;
  To.local_memory_size = From.LocalMemoryUsedBytes;
  To.precision_hint = getPrecisionHint(From.InstancesPerThread);
  To.atomic_opt_shift_reg = From.GlobalAtomicOptLog2OfWaveSize;
  To.wave_size_minus_one_reg = From.GlobalAtomicOptWaveSizeMinusOne;
  To.resume_counter_limit = From.KernelResumeCounterLimit;
  To.attributes = getKernelAttributes(From.OtherAttributes);
  // Only the low 8 bits are passed on.
  To.cl2_features = From.CL2UsedFeatures & 0xFF;
  To.max_concurrent_subgroups = From.MaxConcurrentSubgroups;
  To.per_wave_const_size = From.PerWaveConstSize;
  To.workgroup_rasterization = From.WorkgroupRasterization;
  To.wave_pair_mode = From.WavePairMode;
  To.local_kernel_dim = From.LocalKernelDim;
  To.hw_code_crc = From.HWCodeCRC;

  // Every kernel is recorded as accessing all variables of the program by reference. This needs
  // the result of setGlobalVariables(), which must run earlier.
  if (const _cl_compiler_global_vars *Globals = Data->global_vars) {
    To.num_global_accesses = Globals->count;
    To.global_accesses = makeArray<_cl_compiler_global_access>(Globals->count);
    for (uint32_t I = 0; I < Globals->count; ++I)
      To.global_accesses[I] = {I, CL_COMPILER_GLOBAL_BY_REFERENCE};
  }

  To.num_args = From.Arguments.size();
  To.args = makeArray<_cl_compiler_kernel_arg_ddl>(To.num_args);
  for (uint32_t I = 0; I < To.num_args; ++I) {
    setArgumentRegisters(From.Arguments[I], To.args[I]);
    // The kernel's attribute is derived from its arguments, so it has to be added after the
    // assignment to attributes above.
    if (To.args[I].promote_pointer_to_buffer)
      To.attributes |= CL_COMPILER_KERNEL_PROMOTED_POINTER;
  }

  To.num_sampler_literals = From.SamplerLits.size();
  To.sampler_literals =
      makeArray<_cl_compiler_sampler_literal>(To.num_sampler_literals);
  for (uint32_t I = 0; I < To.num_sampler_literals; ++I)
    To.sampler_literals[I] = {
        From.SamplerLits[I].Id, From.SamplerLits[I].Descriptor, {}};
}

/// Computes the size of each kernel's code, which ends at the entry of the next
/// kernel.
void ProgramBuilder::setKernelCodeSizes() {
  // Pointers are sorted instead of the kernels, whose order has to match Program.kernels.
  std::vector<_cl_compiler_kernel_ddl *> ByEntry;
  for (uint32_t I = 0; I < Data->num_kernels; ++I)
    ByEntry.push_back(&Data->kernels[I]);
  llvm::stable_sort(ByEntry, [](const auto *A, const auto *B) {
    return A->entry_offset < B->entry_offset;
  });
  uint32_t End = Data->code_size;
  // Goes from the last entry to the first, with End as the start of the kernel handled before.
  // Entries 0, 64 and 64 in 200 bytes of code give sizes of 64, 0 and 136: of kernels with the
  // same entry, the last one gets the code.
  for (_cl_compiler_kernel_ddl *Kernel : llvm::reverse(ByEntry)) {
    Kernel->code_size = End - Kernel->entry_offset;
    End = Kernel->entry_offset;
  }
}

bool ProgramBuilder::setKernels(const KGPUShaderMetaData &MetaData) {
  Data->num_kernels = View.Kernels.size();
  Data->kernels = makeArray<_cl_compiler_kernel_ddl>(Data->num_kernels);
  // Reads the copy that setDeviceData() has made. Without a debug section this is an empty array,
  // and all state sizes are 0.
  const KGPUDebugInfo::ModuleDebugInfo DebugInfo(
      {Data->debug_info, Data->debug_info_size});
  for (uint32_t I = 0; I < Data->num_kernels; ++I) {
    const KGPUObjectKernel &From = View.Kernels[I];
    // Dividing the size avoids an overflow of 8 times the offset. With 100 bytes of code, offset
    // 12 is accepted and 13 rejected. It also keeps the subtraction in setKernelCodeSizes() from
    // wrapping.
    if (From.KernelEntryOffset > Data->code_size / 8)
      return false;
    if (From.LocalMemoryUsedBytes > GrantedLocalMemory) {
      // The other failures of the device-dependent part leave the log as it is.
      Log += "\nA kernel needs more local memory than there is";
      return false;
    }
    setKernel(From, Data->kernels[I]);
    Data->kernels[I].shader_hysteresis_hint = MetaData.PerfHint;
    Data->kernels[I].debugger_state_size =
        DebugInfo.getDebuggerStateSize(From.KernelName);
  }
  // Needs the entries of all kernels, so it can't be part of the loop.
  setKernelCodeSizes();
  return true;
}

bool ProgramBuilder::setDeviceData() {
  const Optional<ObjectSection> Code = findSection(Object, SECT_HW_CODE);
  const Optional<ObjectSection> Literals = findSection(Object, SECT_DEF_CONST);
  const Optional<ObjectSection> Aggregates =
      findSection(Object, SECT_CONST_AGGR);
  const Optional<ObjectSection> MetaDataSection =
      findSection(Object, SECT_METADATA);
  const Optional<ObjectSection> UniformSection =
      findSection(Object, SECT_COMPUTE_UGPR);
  // These sections must exist even if they have no entries. Debug information and global variables
  // are optional.
  if (!Code || !Literals || !Aggregates || !MetaDataSection || !UniformSection)
    return false;
  const auto *MetaData =
      recordAt<KGPUShaderMetaData>(MetaDataSection->Bytes, 0);
  const auto *Uniform =
      recordAt<KGPUComputeUGPRMetaData>(UniformSection->Bytes, 0);
  if (!MetaData || !Uniform)
    return false;

  // Stored in the program at once, so that it is released with it if a later step fails.
  Data = Program.ddl_data = new _cl_compiler_ddl_data();
  Data->obj_format_version = Version;
  const uint32_t Flags = MetaData->Flags;
  if (Flags & KGPUShaderMetaData::AddressRegister0)
    Data->hw_workarounds |= CL_COMPILER_USES_ADDRESS_REGISTER;
  if (Flags & KGPUShaderMetaData::Call)
    Data->hw_workarounds |= CL_COMPILER_USES_CALLS;
  if (View.UseLocalAtomics != 0)
    Data->hw_workarounds |= CL_COMPILER_USES_LOCAL_ATOMICS;
  if (View.NeedDisableInstPreload != 0)
    Data->hw_workarounds |= CL_COMPILER_DISABLE_INSTRUCTION_PRELOAD;
  if (View.HasPerKernelLayout != 0)
    Data->program_attributes |= CL_COMPILER_PER_KERNEL_LAYOUT;
  if (View.EnableBindlessMode != 0)
    Data->program_attributes |= CL_COMPILER_BINDLESS_MODE;
  Data->precision_hint = getPrecisionHint(View.InstancesPerThread);
  Data->feature_value94 = getTargetFeatureValue(KV_PROGRAM_HEADER_VALUE);
  // The size of the constant RAM against which VerifyMetadata() checks each register.
  Data->constant_footprint = MetaData->ConstRegs;
  // setKernels() checks entries against this size, so it has to be set first.
  Data->code_size = Code->Bytes.size();
  Data->code = copyBytes(Code->Bytes);
  if (Optional<ObjectSection> Debug = findSection(Object, SECT_DEBUG_INFO)) {
    Data->debug_info_size = Debug->Bytes.size();
    Data->debug_info = copyBytes(Debug->Bytes);
  }
  setRegisters(*Uniform);
  // The order matters: kernels refer to the global variables. The first step that fails ends the
  // sequence.
  return setGlobalVariables() && setConstantAggregates(*Aggregates) &&
         setLiterals(*Literals) && setKernels(*MetaData);
}

//===----------------------------------------------------------------------===//
// Program
//===----------------------------------------------------------------------===//

bool ProgramBuilder::build(const void *PrintfMetadata) {
  // Sets Version, on which all following steps depend.
  if (!checkForValidKGPUOBJFile(*Program.obj_buffer, Program.target_attributes,
                                Version)) {
    Log += "\nCorrupt or Incompatible OBJ file";
    return false;
  }
  const Optional<ObjectSection> Section = findSection(Object, SECT_CL_PROGRAM);
  if (!Section || !hasCompleteSections(Object)) {
    Log += "\nCorrupt OBJ file";
    return false;
  }
  // Makes sure that the offset is inside the object before drop_front() below relies on it.
  if (!recordAt<uint8_t>(Object, Section->Offset, KGPUMinCLProgSize)) {
    Log += "OBJ offset would overflow OBJ file!";
    return false;
  }
  Optional<KGPUObjectCLProgram> Read =
      KGPUObjectCLProgram::Create(Object.drop_front(Section->Offset), Version);
  if (!Read) {
    Log += "\nCorrupt OBJ file";
    return false;
  }
  // Moving the view doesn't affect its names, which point into the object and not into the view.
  View = std::move(*Read);
  if (!setPrintfMetadata(PrintfMetadata)) {
    Log += "\nCorrupt OBJ file";
    return false;
  }
  setBuildLog();
  setKernelDescriptions();
  return setDeviceData();
}

// With Copy, the caller keeps its buffer. Without it, this function takes over Data, which must
// come from new[], because it may be deleted here. Returns null for empty input, and otherwise a
// program that is filled, blank or an error program. Log can already have text from the caller.
_cl_compiler_program *generateExecutableFromBinary(
    const char *Data, uint32_t Size, std::string &Log, E_KGPU_ASICCHIPID Target,
    uint32_t TargetAttributes, bool Copy, const void *PrintfMetadata) {
  if (!Data || Size == 0)
    return nullptr;
  if (Copy)
    Data = static_cast<char *>(std::memcpy(new char[Size], Data, Size));
  auto *Program = new _cl_compiler_program();
  // For a target that isn't a GPU, the result is a blank program without even the target set, and
  // the data is released because no program refers to it.
  if (!isGPUTriple(Triple(GetNormalizedTripleStr(Target, TargetAttributes)))) {
    delete[] Data;
    return Program;
  }
  Program->target = Target;
  Program->target_attributes = TargetAttributes;
  // From here on the program holds the data. The builder needs this buffer when it is constructed.
  Program->obj_buffer = new clcifOBJBufType{Data, Size};
  if (ProgramBuilder(*Program, Log).build(PrintfMetadata))
    return Program;
  constexpr uint32_t BuildFailure = 1;
  // The partly filled program is replaced by one that has only the error. The message is still
  // available, since Log belongs to the caller.
  cl_free_linked_program(Program);
  return createErrorProgram(BuildFailure,
                            Log.empty() ? "Corrupt OBJ file" : Log);
}
