//===- Analyses.h - Check functions of all operations -----------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_CHECK_ANALYSES_H
#define KCLC_ASSEMBLY_CHECK_ANALYSES_H

namespace llvm {
namespace KGPU {
namespace Asm {
// The declarations below take these types just by reference, so naming them is enough and their
// headers aren't needed here.
class AsmAnalyzer;
struct AsmInstruction;
struct ShaderInstruction;

#define ANALYSIS(NAME)                                                         \
  bool NAME(AsmAnalyzer &A, const AsmInstruction &S, ShaderInstruction &I)

// Arithmetic and moves.
ANALYSIS(analyze_alu2);
ANALYSIS(analyze_alu3);
ANALYSIS(analyze_efu);
// This function and the next three share one analyzer class. analyze_movs and analyze_getcycle add
// checks after the common ones of analyze_move, whereas analyze_swizzle handles its operands
// separately.
ANALYSIS(analyze_move);
ANALYSIS(analyze_movs);
ANALYSIS(analyze_getcycle);
ANALYSIS(analyze_swizzle);

// Control flow and synchronisation.
ANALYSIS(analyze_flow);
ANALYSIS(analyze_conditional);
ANALYSIS(analyze_kill);
ANALYSIS(analyze_sync);
ANALYSIS(analyze_alias);

// Textures and memory.
ANALYSIS(analyze_tex);
ANALYSIS(analyze_ldst_simple);
ANALYSIS(analyze_ldst_raystk);
ANALYSIS(analyze_ldst_ldlv);
ANALYSIS(analyze_ldst_stsc);
ANALYSIS(analyze_ldst_ldlblk);
ANALYSIS(analyze_ldst_prefetch);
ANALYSIS(analyze_atomic);
ANALYSIS(analyze_shuffle);
ANALYSIS(analyze_ldst_get);
ANALYSIS(analyze_ldst_pip);
ANALYSIS(analyze_rtu);
ANALYSIS(analyze_ttu);

// Images and buffers with a descriptor.
ANALYSIS(analyze_ldib_maybe_k);
ANALYSIS(analyze_ldstib);
ANALYSIS(analyze_ldstib_blk);
ANALYSIS(analyze_atomic_b);
ANALYSIS(analyze_ldc_maybe_k);
ANALYSIS(analyze_ldc);
ANALYSIS(analyze_ldk);
ANALYSIS(analyze_ldst_res);

// Declarations, and instructions given as numbers.
ANALYSIS(analyze_pseudo_instr);
ANALYSIS(analyze_dcl_no_params);
ANALYSIS(analyze_dcl_number);
ANALYSIS(analyze_dcl_label_or_number);
ANALYSIS(analyze_dcl_name_or_number);
ANALYSIS(analyze_dcl_archtype);
ANALYSIS(analyze_dcl_sm);
ANALYSIS(analyze_dcl_attributes_addr);
ANALYSIS(analyze_dcl_attributes_uav);
ANALYSIS(analyze_dcl_constantrammode);
ANALYSIS(analyze_dcl_stage);
ANALYSIS(analyze_dcl_base_object);
ANALYSIS(analyze_dcl_icb);
ANALYSIS(analyze_dcl_const);
ANALYSIS(analyze_dcl_cb_store_mapping);
ANALYSIS(analyze_dcl_resource);
ANALYSIS(analyze_dcl_dx_uav);
ANALYSIS(analyze_dcl_ps_tex);
ANALYSIS(analyze_dcl_initial_tex_entry);
ANALYSIS(analyze_dcl_symbol);
ANALYSIS(analyze_dcl_stream_output);

#undef ANALYSIS

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_ANALYSES_H
