//===- CLProgramView.cpp - Read the program section of an object ----------===//

#include "Program/CLProgramView.h"
#include "Formats/ObjectSections.h"
#include "Support/Recovery.h"

using namespace llvm;
using KGPUObj::NoRegister;

// Parses the program header, its kernel records and their argument records from the bytes of an
// object into structs of the newest layout. KGPUObjectCLProgram::Create copies the header and
// walks the kernels that follow it; readKernel does the same for the arguments of one kernel. The
// fixed part of a record is copied whole first, and an upgrade overload then overwrites the fields
// that the version lacks, so nothing may use those fields before upgrade has run. sizedRecordAt
// checks a variable-sized record before it is read, and a failure in a nested record makes Create
// return None.
template <typename... Fields>
static void setAll(uint32_t Value, Fields &...All) {
  ((All = Value), ...);
}

// The steps add up: version 23 passes the first two tests and gets NoRegister in five fields,
// while version 21 passes all three tests.
static void upgrade(KGPUObjCLProg &Program, uint32_t Version) {
  if (Version < 25)
    setAll(NoRegister, Program.FakeLocalMemBaseConstRegID);
  if (Version < 24)
    setAll(NoRegister, Program.KEKCommandQueueReg, Program.KEKEventQueueReg,
           Program.KEKEventProfilingBufferReg, Program.EnqueuedLocalSizeReg);
  if (Version < 22) {
    setAll(NoRegister, Program.DeviceExLockConstRegID,
           Program.DeviceAtomicLockConstRegID, Program.PrivateMemBaseConstRegID,
           Program.PrivateMemEndConstRegID, Program.LocalMemBaseConstRegID,
           Program.LocalMemEndConstRegID, Program.LocalLinearIDReg,
           Program.UCHETrapBaseReg);
    setAll(0, Program.NeedDisableInstPreload, Program.EnableBindlessMode);
  }
}

static void upgrade(KGPUObjKernelSymbol &Kernel, uint32_t Version) {
  if (Version < 42)
    setAll(0, Kernel.WavePairMode, Kernel.ShaderHysteresisHint,
           Kernel.LocalKernelDim);
  if (Version < 33) {
    setAll(0, Kernel.PerWaveConstSize, Kernel.WorkgroupRasterization);
    // The bit counts only from version 33, so it is cleared in older objects whatever they
    // contain.
    Kernel.OtherAttributes =
        Kernel.OtherAttributes & ~CL_COMPILER_KERNEL_WAVE_MATRIX;
  }
  if (Version < 31)
    Kernel.MaxConcurrentSubgroups = 0;
  if (Version < 24)
    setAll(NoRegister, Kernel.GlobalAtomicOptLog2OfWaveSize,
           Kernel.GlobalAtomicOptWaveSizeMinusOne);
  if (Version < 22) {
    Kernel.CL2UsedFeatures = 0;
    // Unlike the other defaults, this one is neither 0 nor NoRegister. It is also the highest
    // limit that checkRegisterLimits accepts.
    Kernel.KernelResumeCounterLimit = 64;
  }
}

static void upgrade(KGPUObjKernelArgSymbol &Arg, uint32_t Version) {
  if (Version >= 22)
    return;
  setAll(NoRegister, Arg.AuxiliaryPhysicalRegNum, Arg.SubGroupUniformSlotNumber,
         Arg.ConstantRegNumForTensorHeight);
  setAll(0, Arg.ArgAttributes, Arg.PromotePointerToBuffer,
         Arg.TextureSlotForPromotedBuffer, Arg.ChannelOrderForPromotedBuffer,
         Arg.ChannelDataTypeForPromotedBuffer);
}

/// Returns the bytes of the record of type T at \p Offset, as many as its Size
/// field specifies, or an empty array unless all of them are inside \p Bytes.
template <typename T>
static ArrayRef<uint8_t> sizedRecordAt(ArrayRef<uint8_t> Bytes,
                                       uint64_t Offset) {
  const T *Record = recordAt<T>(Bytes, Offset);
  // Size can be read only once the fixed part is known to be inside Bytes. Because it must be at
  // least sizeof(T), an empty result can only mean failure, and a walk that adds the size to its
  // offset moves forward.
  if (!Record || Record->Size < sizeof(T) ||
      !recordAt<uint8_t>(Bytes, Offset, Record->Size))
    return {};
  return Bytes.slice(Offset, Record->Size);
}

static bool readText(ArrayRef<uint8_t> Record, uint64_t Offset, uint32_t Length,
                     StringRef &Text) {
  const auto *Characters = recordAt<uint8_t>(Record, Offset, Length);
  if (!Characters)
    return false;
  Text = StringRef(reinterpret_cast<const char *>(Characters), Length);
  return true;
}

static bool readArgument(ArrayRef<uint8_t> Record, uint32_t Version,
                         KGPUObjectKernelArgument &Arg) {
  // The pointer needs no test, since sizedRecordAt has made sure that Record holds the fixed part.
  static_cast<KGPUObjKernelArgSymbol &>(Arg) =
      *recordAt<KGPUObjKernelArgSymbol>(Record, 0);
  upgrade(Arg, Version);
  // The type name follows the name without a gap: with an ArgNameLen of 3, it begins 3 bytes after
  // NameOffset. The 64-bit offset keeps the sum from wrapping.
  const uint64_t NameOffset = sizeof(KGPUObjKernelArgSymbol);
  return readText(Record, NameOffset, Arg.ArgNameLen, Arg.ArgName) &&
         readText(Record, NameOffset + Arg.ArgNameLen, Arg.ArgTypeNameLen,
                  Arg.ArgTypeName);
}

static bool readKernel(ArrayRef<uint8_t> Record, uint32_t Version,
                       KGPUObjectKernel &Kernel) {
  static_cast<KGPUObjKernelSymbol &>(Kernel) =
      *recordAt<KGPUObjKernelSymbol>(Record, 0);
  upgrade(Kernel, Version);
  // A null result is an error only if the kernel claims to have literals; otherwise SamplerLits
  // stays empty.
  const auto *Literals = recordAt<KGPUObjSamplerLiteral>(
      Record, Kernel.SamplerLiteralListOffset, Kernel.NumSamplerLits);
  if (!readText(Record, sizeof(KGPUObjKernelSymbol), Kernel.KernelNameLen,
                Kernel.KernelName) ||
      (!Literals && Kernel.NumSamplerLits != 0))
    return false;
  if (Literals)
    Kernel.SamplerLits = {Literals, Kernel.NumSamplerLits};

  // The offset is relative to the kernel's record, and each argument begins where the one before
  // it ends.
  uint64_t Offset = Kernel.ArgListoffset;
  for (uint32_t I = 0; I < Kernel.NumOfArgs; ++I) {
    ArrayRef<uint8_t> ArgRecord =
        sizedRecordAt<KGPUObjKernelArgSymbol>(Record, Offset);
    // Nothing is reserved for NumOfArgs, so a corrupt count costs no memory: the loop stops at the
    // first record that doesn't fit. The element added for a bad record is dropped with the whole
    // program.
    if (ArgRecord.empty() ||
        !readArgument(ArgRecord, Version, Kernel.Arguments.emplace_back()))
      return false;
    Offset += ArgRecord.size();
  }
  return true;
}

Optional<KGPUObjectCLProgram>
KGPUObjectCLProgram::Create(ArrayRef<uint8_t> Section, uint32_t Version) {
  KCLC_ASSERT((Version >= 21 && Version <= (KGPUObj::OBJ_FORMAT_VER +
                                            KGPUObj::OPENCL_OBJ_VERSION)) &&
              "Unsupported version");
  const auto *Header = recordAt<KGPUObjCLProg>(Section, 0);
  if (!Header)
    return None;
  KGPUObjectCLProgram Program;
  static_cast<KGPUObjCLProg &>(Program) = *Header;
  upgrade(Program, Version);

  // The first kernel record follows the header directly.
  uint64_t Offset = sizeof(KGPUObjCLProg);
  for (uint32_t I = 0; I < Program.NumKernels; ++I) {
    ArrayRef<uint8_t> Record =
        sizedRecordAt<KGPUObjKernelSymbol>(Section, Offset);
    if (Record.empty() ||
        !readKernel(Record, Version, Program.Kernels.emplace_back()))
      return None;
    Offset += Record.size();
  }
  return Program;
}
