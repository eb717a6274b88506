#include "CodeGen/Encode/ModuleEncoder.h"
#include "Chip/TargetTriple.h"
#include "EncodeFixture.h"
#include "Program/ProgramBuilder.h"
#include "Program/ProgramRecord.h"
#include "Runtime.h"
#include "llvm/IR/LegacyPassManager.h"

using namespace llvm;
using KGPU::KGPUGregInfo;

// out[i] = 2 * (i + value) + table[1], with a call for the multiplication.
static constexpr const char *Program = R"(--- |
  target triple = "kgpu_64"
  @__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
  @_CL_local_id = external global <3 x i32>
  @_CL_local_offset = external global <3 x i32>
  @table = constant <2 x i32> <i32 100, i32 200>
  define void @twice() { ret void }
  define void @kernel(i32 addrspace(1)* %out, i32 %value) { ret void }
  !opencl.kernels = !{!0}
  !0 = !{void (i32 addrspace(1)*, i32)* @kernel, !1}
  !1 = !{!"arg_name_type", !"int*", !"int"}
...
---
name: twice
body: |
  bb.0:
    $r1_0 = ISHLri $r1_0, 1, 1
    RETn 1
...
---
name: kernel
body: |
  bb.0:
    $r1_1 = IADDrr $r0_0, $ur3_0, 4097
    NOP 6, 1
    $r1_0 = IADDrr $r1_1, $xc82_0, 1
    $r1_1 = ISHLri $r1_1, 2, 1
    NOP 6, 1
    CALL @twice, 1
    NOP 6, 1
    $r1_0 = IADDrr $r1_0, $xc85_0, 1
    NOP 6, 1
    ISTGA32 $xc80_0, $xc81_0, $r1_0, $hw_null0_0, $hw_null1_0, $hw_null2_0, $r1_1, 0, 0, 1, 1
    END 1
...
)";

namespace {
struct ModuleEncoder : EncodeFixture {
  void place(StringRef Name, Register R, unsigned Kind) {
    KGPUGregInfo Info;
    Info.Global = M->getNamedGlobal(Name);
    Info.BasePhysReg = R;
    Info.Kind = Kind;
    TM->Globals.addGregInfotoGregMap(R, Info);
  }
  void placeArgument(const char *Name, Register R) {
    KGPU::ParmVal Parm;
    Parm.Name = Name;
    Parm.Location = R;
    TM->Kernels.addParm(Parm, 1, KGPU::PassByValue);
  }
};
} // namespace

TEST_F(ModuleEncoder, ARuntimeCanRunTheObject) {
  parse(Program);
  place("_CL_local_id", KGPU::R0_0, 4);
  place("_CL_local_offset", KGPU::UR3_0, 4);
  place("table", KGPU::constReg(84, false), 0);
  TM->Kernels.initFuncParmMap(
      *Machine->getMMI().getMachineFunction(*M->getFunction("kernel")), 2);
  placeArgument("out", KGPU::constReg(80, false));
  placeArgument("value", KGPU::constReg(82, false));

  char *Object = nullptr;
  unsigned Size = 0;
  legacy::PassManager Passes;
  Passes.add(Machine.release());
  Passes.add(createKGPUModuleEncoder(*TM, {}, Object, Size));
  Passes.run(*M);
  ASSERT_TRUE(Object);

  std::string Log;
  _cl_compiler_program *P = generateExecutableFromBinary(
      Object, Size, Log, E_KGPU_ASICCHIPID(0x44021400),
      uint32_t(KGPUPointerWidths::Device64App64), /*Copy=*/false,
      /*PrintfMetadata=*/nullptr);
  ASSERT_EQ(P->error_code, 0u) << P->build_log;

  model::Launch L;
  L.Kernel = "kernel";
  L.Items.Global[0] = 64;
  L.Items.Local[0] = 32;
  L.Arguments.resize(2);
  L.Arguments[0].What = model::HostArgument::Buffer;
  L.Arguments[0].Bytes.resize(256);
  L.Arguments[1].Bytes = {5, 0, 0, 0};
  EXPECT_EQ(model::launch(*P, L), "");
  for (uint32_t I = 0; I < 64; ++I)
    EXPECT_EQ(support::endian::read32le(&L.Arguments[0].Bytes[4 * I]),
              2 * (I + 5) + 200);
  cl_free_linked_program(P);
}
