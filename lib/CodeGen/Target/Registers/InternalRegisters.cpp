//===- InternalRegisters.cpp - What registers hold from the start ---------===//

#include "CodeGen/Target/Registers/InternalRegisters.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "IR/Metadata/SymbolAllocInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

// These are bits, so that one row can serve several kinds of programs: All is 1 | 2 | 4 = 7, and
// AllCompute is 2 | 4 = 6.
static constexpr uint8_t Kernels = InternalRegister::Kernels,
                         ComputeShaders = InternalRegister::ComputeShaders,
                         GLEXCompute = InternalRegister::GLEXCompute,
                         All = Kernels | ComputeShaders | GLEXCompute;
static constexpr uint8_t AllCompute = ComputeShaders | GLEXCompute;
static constexpr uint8_t Const = LGT_INTERNAL_CONST, Input = LGT_INTERNAL_INPUT,
                         Uniform = LGT_INTERNAL_UNIFORM;

// Each row gives name, category, number of components, index of the first one and programs.
// Indexes count components, not groups of four: _CL_local_id takes 0 to 2, _CL_SP 3 and
// _CL_local_linear_id 4. A name or an index may occur twice if the programs differ, as with
// _CL_divided_global_offset, so a lookup by name alone is ambiguous.
// KGPURegisterInfo::getReservedRegs() names some of these registers directly and has to change
// along with the rows.
static constexpr InternalRegister Registers[] = {
    {"_CL_SP", Input, 1, 3, Kernels | ComputeShaders},
    {"_CL_local_id", Input, 3, 0, All},
    {"_CL_local_linear_id", Input, 1, 4, All},
    {"_CL_combined_global_size", Const, 3, 0, Kernels},
    {"_CL_divided_global_size", Const, 3, 3, Kernels},
    {"_CL_combined_global_offset", Const, 3, 8, Kernels},
    {"_CL_divided_global_offset", Const, 3, 11, Kernels},
    {"_CL_divided_global_offset", Uniform, 3, 12, AllCompute},
    {"_CL_local_size", Uniform, 3, 0, All},
    {"_CL_work_dim", Const, 1, 18, Kernels},
    {"_CL_combined_num_groups", Const, 3, 20, Kernels},
    {"_CL_divided_num_groups", Const, 3, 24, Kernels},
    {"_CL_group_id_offset", Const, 3, 28, Kernels},
    {"_CL_divided_group_id", Uniform, 3, 15, Kernels},
    {"_CL_local_offset", Uniform, 3, 12, Kernels},
    {"_CL_group_id", Uniform, 3, 15, AllCompute},
    {"$DX_empty_vec4", Uniform, 4, 18, AllCompute},
    {"_CL_printf_buffer_reg", Const, 0, 40, Kernels},
    {"_CL_gpu_ex_lock_ptr", Const, 2, 44, Kernels},
    {"_CL_gpu_atomic_lock_ptr", Const, 2, 46, Kernels},
    {"_CL_private_mem_base", Const, 2, 48, Kernels},
    {"_CL_private_mem_end", Const, 2, 50, Kernels},
    {"_CL_local_mem_base", Const, 2, 52, Kernels},
    {"_CL_local_mem_end", Const, 2, 54, Kernels},
    {"_CL_num_groups", Const, 3, 24, GLEXCompute},
    {"_CL_globalatomic_log2OfWaveSize", Const, 1, 56, Kernels},
    {"_CL_globalatomic_WaveSizeMinusOne", Const, 1, 60, Kernels},
    {"_CL_yield_context_baseaddr", Const, 1, 61, Kernels},
    {"_CL_device_queue_reg", Const, 2, 64, Kernels},
    {"_CL_event_queue_reg", Const, 2, 66, Kernels},
    {"_CL_profiling_buffer_reg", Const, 2, 68, Kernels},
    {"_CL_enqueued_local_size", Const, 3, 72, Kernels},
    {"_CL_scratch_LM_reg", Const, 2, 76, Kernels},
    {"_CL_uche_trap_base_reg", Const, 2, 78, Kernels},
};

ArrayRef<InternalRegister> KGPU::getInternalRegisters() { return Registers; }

const InternalRegister *KGPU::findKernelRegister(StringRef Name) {
  // Loses no match, since every row for kernels has this prefix; $DX_empty_vec4 is not for
  // kernels.
  if (!Name.startswith("_CL_"))
    return nullptr;
  // The test of Programs picks the right one of two rows with the same name:
  // _CL_divided_global_offset gives the constant at index 11, not the uniform register at 12.
  // _CL_group_id gives null, because only other programs have it.
  const auto *Row = find_if(Registers, [Name](const InternalRegister &R) {
    return R.Programs & Kernels && Name == R.Name;
  });
  return Row == std::end(Registers) ? nullptr : Row;
}

// Returns only the first component. Asking for the class of an i32 selects full registers,
// whatever type the global has.
MCRegister InternalRegister::getFirst() const {
  const TargetRegisterClass *RC =
      KGPURegisterInfo::getRegisterClassForGlobal(Category, MVT::i32);
  return KGPURegisterInfo::isConstRegisterClass(RC)
             ? constReg(Index, /*IsHalf=*/false)
             : RC->getRegister(Index);
}
