//===- ProgramBuilderTest.cpp - Test the creation of program records ------===//

#include "Program/ProgramBuilder.h"
#include "Chip/TargetFeatures.h"
#include "Formats/ObjectSections.h"
#include "Program/ObjectChecks.h"
#include "Program/ProgramRecord.h"
#include "Support/Recovery.h"
#include "TestObject.h"
#include "llvm/ADT/ArrayRef.h"
#include <gtest/gtest.h>
#include <memory>

using namespace llvm;

namespace {
constexpr E_KGPU_ASICCHIPID Mk5Chip = 0x07010000;
constexpr uint32_t Device64 = 1;

struct Release {
  void operator()(_cl_compiler_program *Program) const {
    cl_free_linked_program(Program);
  }
};
using ProgramPtr = std::unique_ptr<_cl_compiler_program, Release>;

ProgramPtr build(const std::string &Object, std::string Log = "") {
  return ProgramPtr(generateExecutableFromBinary(
      Object.data(), Object.size(), Log, Mk5Chip, Device64, true, nullptr));
}

/// A program with all kinds of data.
TestObject makeFullObject() {
  TestObject O;
  O.MetaData.ConstRegs = 120;
  O.MetaData.Flags = 2;
  O.MetaData.PerfHint = 0x300;
  O.Program.InstancesPerThread = 8;
  O.Program.UseLocalAtomics = 1;
  O.Program.LocalIdReg = 0;
  O.Program.PrintfBufferReg = 40;

  TestKernel First("first");
  First.KernelEntryOffset = 2;
  First.NumFullRegs = 3;
  First.LocalMemoryUsedBytes = 32768;
  First.OtherAttributes = 1 | 1 << 10;
  First.VecTypeHint = 49 + 3;
  for (auto &Size : First.ReqdWorkGroupSize)
    Size = 4;
  First.Samplers = {{7, 9}};
  TestArgument Buffer("out", "float*", KGPUArgDataType::Buffer);
  Buffer.AddrQualifier = 3;
  Buffer.PassByReference = 1;
  Buffer.PhysicalRegNum = 80;
  TestArgument Constants("table", "int*", KGPUArgDataType::Buffer);
  Constants.AddrQualifier = 4;
  Constants.PassByReference = 2;
  Constants.PhysicalRegNum = 96;
  Constants.RuntimeConstNum = 16;
  Constants.AuxiliaryPhysicalRegNum = 82;
  TestArgument Half("h", "half", KGPUArgDataType::Other);
  Half.ArraySize = 16;
  Half.Precision = 0;
  Half.PhysicalRegNum = 168;
  TestArgument Promoted("p", "", KGPUArgDataType::Buffer);
  Promoted.PromotePointerToBuffer = 1;
  First.Args = {Buffer, Constants, Half, Promoted};
  O.Kernels = {First, TestKernel("second")};

  // c20 = 7, both halves of c21, the low half of c23.
  for (auto [Reg, Full, Value] : {std::array<uint32_t, 3>{46, 0, 5},
                                  {20, 1, 7},
                                  {43, 0, 2},
                                  {42, 0, 1}}) {
    KGPUConstTable Constant = {};
    Constant.Reg = Reg;
    Constant.FullPrecision = Full;
    Constant.Value[0] = Value;
    O.Sections[SECT_DEF_CONST].Bytes += bytesOf(Constant);
  }
  O.Sections[SECT_DEF_CONST].Count = 4;
  O.Sections[SECT_CONST_AGGR] = {words({60, 2, 11, 12, 64, 1, 13}), 2};
  O.Sections[SECT_PRINTF_METADATA] = {words({12, 0xABCD, 0, 12}), 1};

  KGPUObjProgramScopeVar Var = {};
  Var.Size = 104 + 4 + 20;
  Var.Reg = 68;
  Var.SizeInWords = 1;
  Var.NumInitWords = 1;
  Var.NameLen = 3;
  Var.InitOffset = 104;
  Var.NumFixups = 1;
  Var.FixupOffset = 108;
  std::string Record = bytesOf(Var);
  Record.resize(KGPUObjProgramScopeVar::NameOffset);
  Record += "var";
  Record.resize(104);
  O.Sections[SECT_PROGRAM_SCOPE_VAR] = {Record + words({8, 0, 8, 0, 0, 0}), 1};

  // One string "second" (length word, text, padding) and one kernel whose five
  // tables are empty.
  O.Sections[SECT_DEBUG_INFO].Bytes = words({5, 1, 8, 6}) +
                                      std::string("second\0\0", 8) +
                                      words({1, 0, 256, 0, 0, 0, 0, 0});
  return O;
}

class ProgramBuilderTest : public testing::Test {
protected:
  void SetUp() override { initializeTargetFeaturesOnce(Mk5Chip); }
};
} // namespace

TEST_F(ProgramBuilderTest, ReadsEveryPartOfAnObject) {
  const std::string Object = makeFullObject().bytes();
  ProgramPtr P = build(Object);
  ASSERT_EQ(P->error_code, 0u);
  EXPECT_STREQ(P->build_log, "Pass");
  EXPECT_EQ(P->build_log_size, 5u);
  EXPECT_EQ(P->printf_buffer_metadata_size, 12u);
  EXPECT_EQ(P->printf_buffer_metadata[1], 0xAB);
  EXPECT_EQ(StringRef(P->obj_buffer->data, P->obj_buffer->size), Object);

  ASSERT_EQ(P->num_kernels, 2u);
  const _cl_compiler_kernel_dil &Kernel = P->kernels[0];
  EXPECT_STREQ(Kernel.name, "first");
  EXPECT_STREQ(Kernel.attributes,
               "vec_type_hint(float4) reqd_work_group_size(4, 4, 4)");
  ASSERT_EQ(Kernel.num_args, 4u);
  EXPECT_STREQ(Kernel.args[0].type_name, "float*");
  EXPECT_EQ(Kernel.args[0].type, uint32_t(CL_COMPILER_ARG_POINTER));
  EXPECT_EQ(Kernel.args[0].size, 8u);
  EXPECT_EQ(Kernel.args[2].size, 2u);
  EXPECT_EQ(Kernel.args[3].type_name, nullptr);
  EXPECT_EQ(P->kernels[1].args, nullptr);

  const _cl_compiler_ddl_data &D = *P->ddl_data;
  EXPECT_EQ(D.code_size, 64u);
  EXPECT_EQ(D.hw_workarounds, uint32_t(CL_COMPILER_USES_ADDRESS_REGISTER |
                                       CL_COMPILER_USES_LOCAL_ATOMICS));
  EXPECT_EQ(D.divided_group_id_reg, 207u);
  EXPECT_EQ(D.local_size_reg, 192u);
  EXPECT_EQ(D.local_offset_reg, 204u);
  EXPECT_EQ(D.constant_footprint, 120u);
  EXPECT_EQ(D.obj_format_version, 46u);
  EXPECT_EQ(D.literal_base_reg, 20u);
  EXPECT_EQ(makeArrayRef(D.literals32, D.num_literal_regs),
            makeArrayRef<uint32_t>({7, 0x20001, 0, 5}));
  ASSERT_EQ(D.num_const_aggregates, 2u);
  EXPECT_EQ(D.constantAgg[0].words[1], 12u);
  EXPECT_EQ(D.constantAgg[1].reg, 64u);
  ASSERT_EQ(D.global_vars->count, 1u);
  EXPECT_STREQ(D.global_vars->vars[0]->name, "var");
  EXPECT_EQ(D.global_vars->vars[0]->init_values[0], 8u);
  EXPECT_EQ(D.global_vars->vars[0]->fixups[0].offset, 8u);

  const _cl_compiler_kernel_ddl &K = D.kernels[0];
  EXPECT_EQ(K.entry_offset, 16u);
  EXPECT_EQ(K.code_size, 48u);
  EXPECT_EQ(D.kernels[1].code_size, 16u);
  EXPECT_EQ(K.local_memory_size, 32768u);
  EXPECT_EQ(K.attributes,
            uint32_t(CL_COMPILER_KERNEL_HAS_BARRIER | CL_COMPILER_KERNEL_SPML |
                     CL_COMPILER_KERNEL_PROMOTED_POINTER));
  EXPECT_EQ(K.shader_hysteresis_hint, 0x300u);
  EXPECT_EQ(K.sampler_literals[0].descriptor, 9u);
  EXPECT_EQ(K.global_accesses[0].kind, 25u);
  EXPECT_EQ(K.args[0].reg, 80u);
  EXPECT_EQ(K.args[0].aux_reg, CL_COMPILER_NO_REGISTER);
  EXPECT_EQ(K.args[1].reg, 82u);
  EXPECT_EQ(K.args[1].runtime_consts->first_reg, 96u);
  EXPECT_EQ(K.args[2].reg, 84u);
  EXPECT_EQ(D.kernels[1].debugger_state_size, 256u);
}

TEST_F(ProgramBuilderTest, DamageNeverCrashes) {
  const std::string Object = makeFullObject().bytes();
  for (size_t Size = 0; Size < Object.size(); ++Size)
    build(Object.substr(0, Size));
  for (size_t I = 0; I < Object.size(); ++I)
    for (unsigned char Flip : {0xFF, 0x80, 0x01}) {
      std::string Damaged = Object;
      Damaged[I] ^= Flip;
      build(Damaged);
    }
}

TEST_F(ProgramBuilderTest, SaysWhyAnObjectIsRefused) {
  TestObject Wide = makeFullObject();
  Wide.Header.Flags = KGPUObjHeader::App64Bit;
  ProgramPtr P = build(Wide.bytes(), "so far");
  EXPECT_EQ(P->error_code, 1u);
  EXPECT_STREQ(P->build_log, "so far\nCorrupt or Incompatible OBJ file");
  EXPECT_EQ(P->target, 0u);

  TestObject Short = makeFullObject();
  Short.Header.SectionCount = 11;
  EXPECT_STREQ(build(Short.bytes())->build_log, "\nCorrupt OBJ file");

  // A variable of two words with only one initial value.
  TestObject Cut = makeFullObject();
  Cut.Sections[SECT_PROGRAM_SCOPE_VAR]
      .Bytes[offsetof(KGPUObjProgramScopeVar, SizeInWords)] = 2;
  EXPECT_EQ(build(Cut.bytes())->error_code, 1u);

  TestObject Large = makeFullObject();
  Large.Kernels[1].LocalMemoryUsedBytes = 32772;
  EXPECT_STREQ(build(Large.bytes())->build_log,
               "\nA kernel needs more local memory than there is");

  // Section 37 is required, debug information isn't.
  TestObject Old = makeFullObject();
  Old.Header.SectionCount = 37;
  EXPECT_EQ(build(Old.bytes())->error_code, 1u);
  Old.Header.SectionCount = 38;
  EXPECT_EQ(build(Old.bytes())->error_code, 0u);
}

TEST_F(ProgramBuilderTest, OlderVersionsLackFields) {
  auto At = [](uint32_t Version) {
    TestObject O = makeFullObject();
    O.Header.FormatVersion = Version > 30 ? Version - 6 : Version;
    O.Program.EnqueuedLocalSizeReg = 30;
    O.Program.UCHETrapBaseReg = 31;
    TestKernel &K = O.Kernels[0];
    K.KernelResumeCounterLimit = 32;
    K.OtherAttributes = 1 << 7;
    K.WavePairMode = 1;
    return build(O.bytes());
  };
  EXPECT_EQ(At(21)->ddl_data->uche_trap_base_reg, CL_COMPILER_NO_REGISTER);
  EXPECT_EQ(At(21)->ddl_data->kernels[0].resume_counter_limit, 64u);
  EXPECT_EQ(At(22)->ddl_data->kernels[0].resume_counter_limit, 32u);
  EXPECT_EQ(At(23)->ddl_data->enqueued_local_size_reg, CL_COMPILER_NO_REGISTER);
  EXPECT_EQ(At(24)->ddl_data->enqueued_local_size_reg, 30u);
  EXPECT_EQ(At(24)->printf_buffer_metadata, nullptr);
  EXPECT_NE(At(30)->printf_buffer_metadata, nullptr);
  EXPECT_EQ(At(30)->printf_buffer_metadata_size, 0u);
  EXPECT_EQ(At(30)->ddl_data->kernels[0].attributes & 1 << 7, 0u);
  EXPECT_NE(At(37)->ddl_data->kernels[0].attributes & 1 << 7, 0u);
  EXPECT_EQ(At(41)->ddl_data->kernels[0].wave_pair_mode, 0u);
  EXPECT_EQ(At(42)->ddl_data->kernels[0].wave_pair_mode, 1u);
}

TEST_F(ProgramBuilderTest, AcceptsWhatSuitsTheTarget) {
  struct Case {
    uint32_t Version, Increment, Architecture, Flags, Attributes;
    bool Accepted;
  };
  for (const Case &C : std::initializer_list<Case>{
           {40, 6, 4, 1, 1, true},
           {46, 6, 4, 1, 1, false},
           {20, 0, 4, 1, 1, false},
           {21, 6, 4, 1, 1, true},
           {40, 6, 3, 1, 1, false},
           {40, 6, 5, 1, 1, false},
           {40, 6, 4, 0, 1, false},
           {40, 6, 4, 8, 0, true},
           {40, 6, 4, 8, 2, false},
           {40, 6, 4, 16, 2, true},
           {40, 6, 4, 16, 0, false},
           {40, 6, 4, 1 | 8 | 16, 3, false},
       }) {
    TestObject O;
    O.Header.FormatVersion = C.Version;
    O.Header.VersionIncrement = C.Increment;
    O.Header.Architecture = C.Architecture;
    O.Header.Flags = C.Flags;
    const std::string Bytes = O.bytes();
    uint32_t Version = 0;
    EXPECT_EQ(checkForValidKGPUOBJFile({Bytes.data(), uint32_t(Bytes.size())},
                                       C.Attributes, Version),
              C.Accepted)
        << C.Version << " " << C.Architecture << " " << C.Flags;
  }
}

TEST_F(ProgramBuilderTest, VerifiesRegistersOfAProgram) {
  auto Verify = [](function_ref<void(TestObject &)> Change) {
    TestObject O = makeFullObject();
    O.Kernels[0].Args.pop_back(); // The argument without a type name.
    O.Program.DividedGlobalSizeReg = 0;
    for (auto Reg :
         {&KGPUObjCLProg::CombinedGlobalSizeReg,
          &KGPUObjCLProg::DividedGlobalOffsetReg,
          &KGPUObjCLProg::CombinedGlobalOffsetReg, &KGPUObjCLProg::WorkDimReg,
          &KGPUObjCLProg::CombinedNumGroupsReg,
          &KGPUObjCLProg::DividedNumGroupsReg, &KGPUObjCLProg::GroupIdOffsetReg,
          &KGPUObjCLProg::DeviceExLockConstRegID,
          &KGPUObjCLProg::DeviceAtomicLockConstRegID,
          &KGPUObjCLProg::PrivateMemBaseConstRegID,
          &KGPUObjCLProg::PrivateMemEndConstRegID,
          &KGPUObjCLProg::LocalMemBaseConstRegID,
          &KGPUObjCLProg::LocalMemEndConstRegID,
          &KGPUObjCLProg::KEKCommandQueueReg, &KGPUObjCLProg::KEKEventQueueReg,
          &KGPUObjCLProg::KEKEventProfilingBufferReg,
          &KGPUObjCLProg::EnqueuedLocalSizeReg,
          &KGPUObjCLProg::FakeLocalMemBaseConstRegID,
          &KGPUObjCLProg::UCHETrapBaseReg})
      O.Program.*Reg = KGPUObj::NoRegister;
    for (TestKernel &K : O.Kernels) {
      K.GlobalAtomicOptLog2OfWaveSize = KGPUObj::NoRegister;
      K.GlobalAtomicOptWaveSizeMinusOne = KGPUObj::NoRegister;
    }
    Change(O);
    ProgramPtr P = build(O.bytes());
    std::string Finding;
    sys::runRecoverable(
        [&] { VerifyMetadata(*P); },
        [&] { Finding = sys::Exceptions::get_currthrd_SETJMP_reason(); });
    return Finding;
  };
  EXPECT_EQ(Verify([](TestObject &) {}), "");
  EXPECT_EQ(Verify([](TestObject &O) { O.Kernels[0].NumFullRegs = 48; }), "");
  // The message contains all errors of a kernel.
  const std::string Several = Verify([](TestObject &O) {
    O.Kernels[0].NumFullRegs = 49;
    O.Program.WorkDimReg = 2;
  });
  for (const char *Text :
       {"# of full precision (4x32bits) GPR regs used exceeds limit\n",
        "Total space of the full GPR and half GPR exceeds limit\n",
        "Overlapped Constant RAM at c2"})
    EXPECT_TRUE(StringRef(Several).contains(Text)) << Text << " in " << Several;
  EXPECT_NE(Verify([](TestObject &O) { O.MetaData.ConstRegs = 90; }), "");
}

TEST_F(ProgramBuilderTest, NamesRegisters) {
  EXPECT_EQ(getRegisterName("r", 9), "r2.y");
  EXPECT_EQ(getRegisterName("r", CL_COMPILER_NO_REGISTER), "not_allocated");
}
