//===- IntrinsicNames.cpp - Functions that are names of intrinsics --------===//

#include "Builtins/Foreign/IntrinsicNames.h"
#include "Builtins/Foreign/MangledTypes.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using clang::BuiltinElement;

namespace {
struct IntrinsicName {
  const char *Name;
  /// Depends on the type of the first argument; 0 if there is no intrinsic.
  unsigned Signed, Unsigned, Float;
};
} // namespace

#define SAME(NAME, ID)                                                         \
  { NAME, Intrinsic::ID, Intrinsic::ID, Intrinsic::ID }
#define FLOAT(NAME, ID)                                                        \
  { NAME, 0, 0, Intrinsic::ID }
#define INTEGERS(NAME, SIGNED, UNSIGNED)                                       \
  { NAME, Intrinsic::SIGNED, Intrinsic::UNSIGNED, 0 }
#define UNSIGNED(NAME, ID)                                                     \
  { NAME, 0, Intrinsic::ID, 0 }

static constexpr IntrinsicName Names[] = {
    FLOAT("__Pavix_cos", cos),
    FLOAT("__Pavix_sin", sin),
    FLOAT("__Pavix_log2", log2),
    FLOAT("__Pavix_exp2", exp2),
    FLOAT("__Pavix_sqrt", sqrt),
    FLOAT("__fract", kgpu_fract),
    FLOAT("__rcp", kgpu_rcp),
    FLOAT("__absneg", kgpu_absneg),
    INTEGERS("hsub", kgpu_isub_shr, kgpu_usub_shr),
    UNSIGNED("mad_u16", kgpu_umad),
    UNSIGNED("mad32_u16", kgpu_umad32),
    UNSIGNED("umull16", kgpu_umull16),
    UNSIGNED("shrm", kgpu_shrm),

    INTEGERS("__HW_atomic_cmpxchg", atomic_cmp_swap, atomic_cmp_swap),
    INTEGERS("__HW_atomic_add", atomic_load_add, atomic_load_add),
    INTEGERS("__HW_atomic_sub", atomic_load_sub, atomic_load_sub),
    INTEGERS("__HW_atomic_and", atomic_load_and, atomic_load_and),
    INTEGERS("__HW_atomic_or", atomic_load_or, atomic_load_or),
    INTEGERS("__HW_atomic_xor", atomic_load_xor, atomic_load_xor),
    INTEGERS("__HW_atomic_max", atomic_load_max, atomic_load_umax),
    INTEGERS("__HW_atomic_min", atomic_load_min, atomic_load_umin),
    INTEGERS("__HW_atomic_inc", kstr_atomic_inc, kstr_atomic_inc),
    INTEGERS("__HW_atomic_dec", kstr_atomic_dec, kstr_atomic_dec),
    {"__HW_atomic_xchg", Intrinsic::atomic_swap, Intrinsic::atomic_swap,
     Intrinsic::kstr_atomic_xchgf},

    SAME("__g2l", kgpu_g2l),
    SAME("__l2g", kgpu_l2g),
    {"__sub_group_broadcast", Intrinsic::kgpu_sub_group_broadcast_int,
     Intrinsic::kgpu_sub_group_broadcast_int,
     Intrinsic::kgpu_sub_group_broadcast_float},
    {"__sub_group_copy", Intrinsic::kgpu_sub_group_copy_int,
     Intrinsic::kgpu_sub_group_copy_int, Intrinsic::kgpu_sub_group_copy_float},
    {"kstr_shuffle", Intrinsic::kgpu_ishuffle, Intrinsic::kgpu_ishuffle,
     Intrinsic::kgpu_fshuffle},

    SAME("__HW_get_work_dim", opencl_get_work_dim),
    SAME("__HW_get_global_size", opencl_get_global_size),
    SAME("__HW_get_global_id", opencl_get_global_id),
    SAME("__HW_get_local_size", opencl_get_local_size),
    SAME("__HW_get_enqueued_local_size", opencl_get_enqueued_local_size),
    SAME("__HW_get_local_id", opencl_get_local_id),
    SAME("__HW_get_local_linear_id", opencl_get_local_linear_id),
    SAME("__HW_get_num_groups", opencl_get_num_groups),
    SAME("__HW_get_group_id", opencl_get_group_id),
    SAME("__HW_get_global_offset", opencl_get_global_offset),
    SAME("__HW_reqd_work_group_size", opencl_reqd_work_group_size),
    SAME("__HW_work_group_size_hint", opencl_work_group_size_hint),
    SAME("__HW_vec_type_hint", opencl_vec_type_hint),
    SAME("__dp4acc", kgpu_dp4acc),
    SAME("fchkpt", kgpu_fchkpt),
    SAME("ichkpt", kgpu_ichkpt),
    SAME("__get_fiber_id", kgpu_get_fiber_id),
    SAME("__get_gpr_base", kgpu_get_gpr_base),
    SAME("__kgpu_nop_with_sync", kgpu_nop_with_sync),
    SAME("__kgpu_sf_nop_sync_for_func_enable",
         kgpu_sf_nop_sync_for_func_enable),
    SAME("__kgpu_with_fp16_denorm_support", kgpu_with_fp16_denorm_support),
};

/// Conversions have the types in their names: __kstr_cl_f16_2_s32.
static unsigned findConversion(StringRef Name) {
  if (!Name.consume_front("__kstr_cl_"))
    return 0;
  const auto [From, To] = Name.split("_2_");
  return KGPU::getIntrinsicIDFromName(
      ("llvm.kstr." + From + "2" + To + ".").str());
}

static unsigned findIntrinsic(const KGPU::MangledName &Name) {
  const auto *Found = find_if(
      Names, [&](const IntrinsicName &N) { return Name.Base == N.Name; });
  if (Found == std::end(Names))
    return findConversion(Name.Base);
  switch (Name.Parameters.empty() ? BuiltinElement::Uint
                                  : Name.Parameters[0].Element) {
  case BuiltinElement::Half:
  case BuiltinElement::Float:
    return Found->Float;
  case BuiltinElement::Char:
  case BuiltinElement::Short:
  case BuiltinElement::Int:
  case BuiltinElement::Long:
    return Found->Signed;
  default:
    return Found->Unsigned;
  }
}

Function *KGPU::findNamedIntrinsic(const Function &F,
                                   const FunctionType &Type) {
  const unsigned Id = findIntrinsic(MangledName(F.getName()));
  return Id ? findDeclaration(const_cast<Module *>(F.getParent()), Id, Type)
            : nullptr;
}
