//===- DriverRecordsTest.cpp - Records of drivers in program objects ------===//

#include "Chip/TargetFeatures.h"
#include "Shader.h"
#include <gtest/gtest.h>

using model::getSection;

static constexpr uint32_t ChipsOfEachGeneration[] = {0x06010000, 0x07020000,
                                                     0x44021400};

/// Compiles a module. \p Kind is its shader type and language, as in "0, i32
/// 15".
static std::string compile(uint32_t Chip, const std::string &Kind,
                           const std::string &Text, bool IsWide = false) {
  EXPECT_TRUE(initializeTargetFeaturesOnce(Chip));
  std::string Module =
      "target datalayout = \"e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-"
      "i16:16:16-n8:16:32\"\ntarget triple = \"kgpu\"\n"
      "@__kstr_gShaderLang = constant <4 x i32> <i32 " +
      Kind + ", i32 0, i32 0>\n" + Text;
  std::string Object;
  EXPECT_EQ(model::Shader::compile(
                IsWide ? model::Shader::widen(Module) : Module, Chip, Object),
            "");
  return Object;
}

TEST(DriverRecords, TellTheWidthOfPointers) {
  for (const uint32_t Chip : ChipsOfEachGeneration)
    for (const bool IsWide : {false, true}) {
      const std::string Object = compile(
          Chip, "7, i32 15", "define void @main() { ret void }\n", IsWide);
      ASSERT_FALSE(Object.empty());
      EXPECT_EQ(reinterpret_cast<const KGPUObjHeader *>(Object.data())->Flags,
                IsWide ? KGPUObjHeader::Device64Bit | KGPUObjHeader::App64Bit
                       : unsigned(KGPUObjHeader::App32Bit));
    }
}

// The limit counts vec4s. Registers above it don't belong to this shader.
TEST(DriverRecords, CountConstantsUpToTheLimit) {
  struct {
    const char *Limit;
    unsigned Components, Registers;
  } Cases[] = {{"100", 201, 52}, {"400", 201, 52}, {"50", 0, 0}};
  for (const auto &C : Cases) {
    const std::string Object = compile(0x44021400, "0, i32 15", R"(
@far = external constant float
@out = external global float
define void @main() {
  %f = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @far, i32 0, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @out, float %f, i32 0, i32 1)
  ret void
}
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)
!kgpu.symbols.const = !{!0}
!kgpu.symbols.output = !{!1}
; In c50.x.
!0 = !{float* @far, i32 1, i32 1, i64 4503599627370696, i32 8}
!1 = !{float* @out, i32 3, i32 1, i64 0, i32 8}
!kgpu.constant_store.reg.index.limits = !{!2}
!2 = !{i32 )" + std::string(C.Limit) + "}\n");
    const auto &Meta = getSection<KGPUShaderMetaData>(Object, SECT_METADATA)[0];
    EXPECT_EQ(Meta.ConstComps, C.Components) << C.Limit;
    EXPECT_EQ(Meta.ConstRegs, C.Registers) << C.Limit;
  }
}

// Older GL drivers store the index of a buffer in its descriptor. They describe
// the range only of their own buffers, from index 29 on.
TEST(DriverRecords, ConstantBuffersOfOlderGL) {
  struct {
    unsigned Index;
    const char *Value;
    unsigned Start, Size;
  } Cases[] = {{30, "<i32 128, i32 24, i32 7, i32 3>", 128, 24},
               {28, "<i32 128, i32 24, i32 7, i32 3>", 0, 0},
               {3, "zeroinitializer", 0, 4}};
  for (const auto &C : Cases) {
    const uint64_t InC16 = uint64_t(1) << 52 | 64;
    const std::string Object =
        compile(0x44021400, "0, i32 1",
                "@cb = constant <4 x i32> " + std::string(C.Value) +
                    "\ndefine void @main() { ret void }\n"
                    "!kgpu.symbols.const = !{!0}\n"
                    "!0 = !{<4 x i32>* @cb, i32 17, i32 16, i64 " +
                    std::to_string(InC16 | C.Index << 20) + ", i32 4}\n");
    const auto Buffers =
        getSection<KGPUObjConstBuffer>(Object, SECT_CONST_BUFFER);
    ASSERT_EQ(Buffers.size(), 1u);
    EXPECT_EQ(Buffers[0].Reg, 64u);
    EXPECT_EQ(Buffers[0].BufferIndex, C.Index);
    EXPECT_EQ(Buffers[0].Start, C.Start);
    EXPECT_EQ(Buffers[0].Size, C.Size);
    EXPECT_EQ(Buffers[0].ProducerWords[0], 0u);
  }
}

// Newer drivers pass the words of the record, as integers or floats.
TEST(DriverRecords, ConstantBuffersInWordsOrFloats) {
  struct {
    const char *Kind;
    std::string Value;
    unsigned Index;
  } Cases[] = {
      {"0, i32 15",
       "<8 x i32> <i32 undef, i32 0, i32 0, i32 3, i32 64, i32 0, i32 16, i32 "
       "0>",
       3},
      {"0, i32 15",
       "<8 x float> <float 0.0, float 0.0, float 0.0, float 3.0, float 64.0, "
       "float 0.0, float 16.0, float 0.0>",
       3},
      {"0, i32 8",
       "<8 x i32> <i32 0, i32 0, i32 0, i32 15, i32 64, i32 0, i32 16, i32 0>",
       15}};
  for (const auto &[Kind, Value, Index] : Cases) {
    const std::string Type = Value.substr(0, Value.find('>') + 1);
    const std::string Object = compile(
        0x07020000, Kind,
        "@cb = constant " + Value +
            "\ndefine void @main() { ret void }\n"
            "!kgpu.symbols.const = !{!0}\n!0 = !{" +
            Type + "* @cb, i32 17, i32 16, i64 4503599627370528, i32 4}\n");
    const auto Buffers =
        getSection<KGPUObjConstBuffer>(Object, SECT_CONST_BUFFER);
    ASSERT_EQ(Buffers.size(), 1u);
    EXPECT_EQ(Buffers[0].Reg, 32u);
    EXPECT_EQ(Buffers[0].BufferIndex, Index);
    EXPECT_EQ(Buffers[0].Start, 64u);
    EXPECT_EQ(Buffers[0].Size, 16u);
  }
}

// Inline symbols keep their descriptor, which contains the mode.
TEST(DriverRecords, InlineSymbols) {
  struct {
    const char *List;
    unsigned Category;
    uint64_t Descriptor;
    unsigned Mode;
  } Cases[] = {{"input", 13, uint64_t(3) << 53 | 5, 3},
               {"const", 37, uint64_t(1) << 52 | 40, 0}};
  for (const uint32_t Chip : ChipsOfEachGeneration)
    for (const auto &C : Cases) {
      const std::string Object =
          compile(Chip, "1, i32 15",
                  R"(
@inline = external constant i32
@out = external global i32
define void @main() {
  %n = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @inline, i32 0, i32 1)
  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @out, i32 %n, i32 0, i32 1)
  ret void
}
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0i32.i32(i32*, i32, i32, i32)
!kgpu.symbols.output = !{!1}
!1 = !{i32* @out, i32 5, i32 1, i64 0, i32 8196}
!kgpu.symbols.)" + std::string(C.List) +
                      " = !{!0}\n!0 = !{i32* @inline, i32 " +
                      std::to_string(C.Category) + ", i32 1, i64 " +
                      std::to_string(C.Descriptor) + ", i32 4}\n");
      const auto Symbols =
          getSection<KGPUSymbolRecord>(Object, SECT_INLINE_SYMBOL);
      ASSERT_EQ(Symbols.size(), 1u) << C.Category;
      EXPECT_EQ(Symbols[0].Descriptor, C.Descriptor);
      EXPECT_EQ(Symbols[0].Mode, C.Mode);
      EXPECT_EQ(Symbols[0].NumComponents, 1u);
    }
}

// DirectX drivers query whether a program has typed loads.
TEST(DriverRecords, TypedLoads) {
  const auto GetFlags = [](const std::string &Attributes) {
    const std::string Object =
        compile(0x06010000, "1, i32 11",
                R"(
@color = external global <4 x float>
define void @main() {
  %texel = call <4 x float> @llvm.kgpu.load.uav.v4f32.v2i32(i32 )" +
                    Attributes +
                    R"(, i32 -1, i32 0, <2 x i32> <i32 3, i32 4>)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @color, <4 x float> %texel, i32 0, i32 4)
  ret void
}
declare <4 x float> @llvm.kgpu.load.uav.v4f32.v2i32(i32, i32, i32, <2 x i32>)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)
!kgpu.symbols.output = !{!0}
!0 = !{<4 x float>* @color, i32 5, i32 4, i64 0, i32 8228}
)");
    return getSection<KGPUDXMetaData>(Object, SECT_DX_METADATA).front().Flags;
  };
  const char *Image = "4624", *Structures = "4";
  EXPECT_EQ(GetFlags(Image), uint32_t(KGPUDXMetaData::TypedUAVLoads));
  EXPECT_EQ(GetFlags(Structures), 0u);
}

// The driver determines the size of sub-groups, and with it that of waves.
TEST(DriverRecords, SizeOfSubGroups) {
  struct {
    uint32_t Chip;
    unsigned Size;
    bool IsDouble;
  } Cases[] = {{0x06010000, 32, false},
               {0x06010000, 64, true},
               {0x07020000, 64, false},
               {0x07020000, 128, true}};
  for (const auto &C : Cases) {
    const std::string Object = compile(C.Chip, "7, i32 15", R"(
@dst = external constant i32
define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 256, i32 1, i32 1)
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %s = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %l)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %to = inttoptr i32 %d to i32 addrspace(1)*
  %at = getelementptr i32, i32 addrspace(1)* %to, i32 %l
  store i32 %s, i32 addrspace(1)* %at
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
!kgpu.symbols.const = !{!0}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4}
!kgpu.subgroupsize = !{!1}
!1 = !{i32 )" + std::to_string(C.Size) + "}\n");
    const auto &Meta = getSection<KGPUShaderMetaData>(Object, SECT_METADATA)[0];
    EXPECT_EQ(bool(Meta.Flags & KGPUShaderMetaData::DoubleWave), C.IsDouble)
        << C.Size;
  }
}

// The driver reserves c0 to c7 in some languages, or a number that it
// specifies.
TEST(DriverRecords, LiteralsLieBehindTheDriversConstants) {
  struct {
    const char *Kind, *Reserved;
    unsigned First;
  } Cases[] = {
      {"0, i32 8", "", 32},  {"1, i32 8", "", 32},   {"7, i32 11", "", 32},
      {"7, i32 15", "", 32}, {"12, i32 15", "", 32}, {"2, i32 8", "", 32},
      {"4, i32 12", "", 32}, {"4, i32 13", "", 32},  {"0, i32 15", "", 0},
      {"1, i32 15", "", 0},  {"1, i32 8", "64", 64}, {"7, i32 11", "16", 16}};
  for (const uint32_t Chip : ChipsOfEachGeneration)
    for (const auto &C : Cases) {
      const std::string Object = compile(Chip, C.Kind,
                                         R"(
@in = external constant float
@out = external global float
define void @main() {
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @in, i32 0, i32 1)
  %y = fmul float %x, 4.625
  %z = fadd float %y, 7.875
  call void @llvm.kgpu.global.fset.reg.p0f32.f32(float* @out, float %z, i32 0, i32 1)
  ret void
}
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.kgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)
!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!0 = !{float* @in, i32 4, i32 1, i64 0, i32 8}
!1 = !{float* @out, i32 5, i32 1, i64 0, i32 8200}
)" + (*C.Reserved ? "!kgpu.constant_store.reserved = !{!2}\n!2 = !{i32 " +
                        std::string(C.Reserved) + "}\n"
                  : std::string()));
      const auto Literals = getSection<KGPUConstTable>(Object, SECT_DEF_CONST);
      ASSERT_FALSE(Literals.empty()) << C.Kind;
      EXPECT_EQ(Literals[0].Reg, C.First) << C.Kind;
      const auto &Meta =
          getSection<KGPUShaderMetaData>(Object, SECT_METADATA)[0];
      EXPECT_EQ(Meta.ConstComps, Literals.back().Reg + 1) << C.Kind;
    }
}

// The main function has no caller: a stack frame for its arguments would lower
// occupancy.
TEST(DriverRecords, StackOfOlderShaders) {
  for (const uint32_t Chip : ChipsOfEachGeneration)
    for (const char *Kind : {"0, i32 1", "1, i32 1", "0, i32 2", "1, i32 3"}) {
      const std::string Object =
          compile(Chip, Kind, "define void @main() { ret void }\n");
      const auto &Meta =
          getSection<KGPUShaderMetaData>(Object, SECT_METADATA)[0];
      EXPECT_EQ(Meta.StackSize, 0u) << Kind;
      EXPECT_EQ(Meta.FullRegs, 0u) << Kind;
    }
}

// A table that doesn't fit into constant registers moves to a buffer, which the
// driver provides only if it is used.
TEST(DriverRecords, TableInTheShadersOwnBuffer) {
  struct {
    const char *Kind;
    unsigned Slot;
  } Cases[] = {{"0, i32 15", 0}, {"0, i32 8", 18}};
  std::string Table;
  for (unsigned N = 0; N != 1024; ++N)
    Table += (N ? ", i32 " : "i32 ") + std::to_string(3 * N + 1);
  for (const auto &C : Cases) {
    const std::string Object = compile(
        0x44021400, C.Kind,
        "@table = internal addrspace(2) constant [1024 x i32] [" + Table + "]" +
            R"(
@in = external constant i32
@out = external global i32
define void @main() {
  %i = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @in, i32 0, i32 1)
  %n = and i32 %i, 1023
  %p = getelementptr [1024 x i32], [1024 x i32] addrspace(2)* @table, i32 0, i32 %n
  %x = load i32, i32 addrspace(2)* %p
  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @out, i32 %x, i32 0, i32 1)
  ret void
}
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0i32.i32(i32*, i32, i32, i32)
!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!0 = !{i32* @in, i32 2, i32 1, i64 0, i32 4}
!1 = !{i32* @out, i32 3, i32 1, i64 0, i32 4}
)");
    EXPECT_EQ(getSection<KGPUObj::u32>(Object, SECT_CB_USAGE)[0],
              0xFFFFFu & ~(1u << C.Slot))
        << C.Kind;
  }
}

// Passes merge two loads, and remove the uses of the addresses in the mapping.
// The records of both still have to be there.
TEST(DriverRecords, WhatPassesJoinAndErase) {
  for (const uint32_t Chip : ChipsOfEachGeneration) {
    const std::string Object = compile(Chip, "0, i32 15", R"(
@in = external constant <4 x float>
@out = external global <4 x float>
define void @main() {
  %p0 = inttoptr i32 4096 to float addrspace(1)*
  %p1 = getelementptr float, float addrspace(1)* %p0, i32 1
  %x0 = load float, float addrspace(1)* %p0, align 8, !resource_usage !2
  %x1 = load float, float addrspace(1)* %p1, align 4, !resource_usage !4
  %x = fadd float %x0, %x1
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @out, float %x, i32 3, i32 1)
  ret void
}
declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
!kgpu.symbols.input = !{!0}
!kgpu.symbols.output = !{!1}
!0 = !{<4 x float>* @in, i32 2, i32 4, i64 0, i32 36}
!1 = !{<4 x float>* @out, i32 3, i32 4, i64 0, i32 36}
!2 = !{!3}
!3 = !{i32 10, i32 11, i32 12, i32 13, i32 14, i32 15, i32 16, i32 17}
!4 = !{!5}
!5 = !{i32 20, i32 21, i32 22, i32 23, i32 24, i32 25, i32 26, i32 27}
!kgpu.vm_mapping = !{!6}
!6 = !{float* getelementptr (<4 x float>, <4 x float>* @in, i32 0, i32 2), float* getelementptr (<4 x float>, <4 x float>* @out, i32 0, i32 3), i32 0, null, i32 1}
)");
    const auto Usage = getSection<KGPUObj::u32>(Object, SECT_DESCRIPTOR_USAGE);
    EXPECT_EQ(std::vector<uint32_t>(Usage.begin(), Usage.end()),
              (std::vector<uint32_t>{15, 10, 11, 13, 14, 16, 17, 25, 20, 21, 23,
                                     24, 26, 27}));
    const auto Mappings =
        getSection<KGPUSymbolMapping>(Object, SECT_VM_MAPPING);
    ASSERT_EQ(Mappings.size(), 1u);
    EXPECT_STREQ(Mappings[0].Name, "in");
    EXPECT_EQ(Mappings[0].Elements[2].Symbol, 0u);
    EXPECT_EQ(Mappings[0].Elements[2].Element, 3u);
  }
}

// Each entry function needs the local memory of the functions that it calls.
TEST(DriverRecords, LocalMemoryOfSubstates) {
  for (const uint32_t Chip : ChipsOfEachGeneration) {
    const std::string Object = compile(Chip, "7, i32 15", R"(
@words = internal addrspace(3) global [16 x i32] undef, align 4
define internal void @write(i32 %x) noinline {
  store volatile i32 %x, i32 addrspace(3)* getelementptr ([16 x i32], [16 x i32] addrspace(3)* @words, i32 0, i32 0)
  ret void
}
define void @other() {
  call void @write(i32 5)
  ret void
}
define void @main() {
  ret void
}
!kgpu.substate.list = !{!0, !1}
!0 = !{void ()* @main}
!1 = !{void ()* @other}
)");
    const auto Substates = getSection<KGPUSubstate>(Object, SECT_SUBSTATE);
    ASSERT_EQ(Substates.size(), 2u);
    EXPECT_EQ(Substates[0].LocalMemSize, 0u);
    EXPECT_EQ(Substates[1].LocalMemSize, 64u);
  }
}
