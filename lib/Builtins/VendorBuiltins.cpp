//===- VendorBuiltins.cpp - Lower functions of the vendor's extensions ----===//
//
// Arithmetic, ray tracing and other functions that no standard function is
// similar to. A variant of a standard function is in the file of that function:
// kstr_bitreverse in IntegerBuiltins.cpp, beside bit_reverse, and
// kstr_sub_group_shuffle_up in SubGroupBuiltins.cpp. VendorImageBuiltins.cpp
// has the functions for images and tensors.
//
//===----------------------------------------------------------------------===//

#include "Builtins/ImageCall.h"
#include "IR/Metadata/Marks.h"
#include "llvm/IR/Metadata.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Arithmetic and constants
//===----------------------------------------------------------------------===//

/// Truncates the mantissa, without rounding.
static Value *emitToBFloat(const BuiltinCall &C) {
  Value *Bits = C.B.CreateBitCast(C.arg(0), C.B.getInt32Ty());
  return C.B.CreateTrunc(C.B.CreateLShr(Bits, 16), C.ResultType);
}

static Value *emitMatrixMultiply(const BuiltinCall &C) {
  SmallVector<Value *, 10> Operands(C.Args.begin(), C.Args.end());
  SmallVector<Type *, 3> Types;
  for (unsigned I : {4, 6, 8}) {
    Operands[I] = getImage(C, I);
    Types.push_back(Operands[I]->getType());
  }
  return C.call(Intrinsic::kgpu_sub_group_matmul, Types, Operands);
}

/// Arguments: destination, source, first row of each, number of rows.
static Value *emitConstantLoad(const BuiltinCall &C) {
  C.B.GetInsertBlock()->getModule()->getOrInsertNamedMetadata(
      Mark::WritesConstants);
  auto *Load = cast<CallInst>(C.call(
      Intrinsic::kgpu_ldck, {C.argType(0), C.argType(1)},
      {C.arg(0), C.arg(3), C.B.getInt32(0), C.arg(2), C.arg(4), C.arg(1)}));
  Load->setMetadata(
      "uniform.load",
      MDNode::get(C.B.getContext(), ConstantAsMetadata::get(C.B.getInt32(1))));
  return Load;
}

//===----------------------------------------------------------------------===//
// Ray tracing
//===----------------------------------------------------------------------===//

static Value *emitWordLoad(const BuiltinCall &C) {
  return fromVector(C, C.call(Intrinsic::kgpu_load_uav,
                              {getVectorType(C.ResultType), C.argType(3)},
                              C.Args));
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getVendorEmitters() {
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"kstr_convert_bf16", emitToBFloat},
      {"kstr_mad32_bf16", emitDirect<Intrinsic::kgpu_mad32_bf16>},
      {"kstr_sub_group_matmul", emitMatrixMultiply},
      {"kstr_sub_group_constant_load8", emitConstantLoad},
      {"kstr_sub_group_constant_load4", emitConstantLoad},
      {"kstr_sub_group_sync", emitDirect<Intrinsic::kgpu_sub_group_sync>},
      {"kstr_get_physical_sub_group_id", emitDirect<Intrinsic::kgpu_get_wid>},
      {"__kgpu_mul_s16", emitDirect<Intrinsic::kgpu_mul16>},
      {"__kgpu_mul_u16", emitDirect<Intrinsic::kgpu_umul16>},

      {"__kstr_internal_kgpu_resetAllGPRs",
       emitDirect<Intrinsic::kgpu_resetAllGPRs>},
      {"__kstr_internal_kgpu_dumpallgprs",
       emitDirect<Intrinsic::kgpu_dumpallgprs, 0>},

      {"kgpu_rtu", emitDirect<Intrinsic::kgpu_rtu, 0>},
      {"kgpu_ldib_uint4", emitWordLoad},
      {"kgpu_ldib_uint2", emitWordLoad},
      {"kgpu_ldib_uint1", emitWordLoad},
      {"kgpu_ray_fetch_position",
       emitDirect<Intrinsic::kgpu_ray_fetch_position, 1>},
      {"kgpu_ttu", emitDirect<Intrinsic::kgpu_ttu>},
      {"kgpu_ttu_init", emitDirect<Intrinsic::kgpu_ttu_init, 0>},
      {"kgpu_ttu_use", emitDirect<Intrinsic::kgpu_ttu_use, 0>},
      {"kgpu_ldraystk", emitDirect<Intrinsic::kgpu_ldraystk, 0>},
      {"kgpu_straystk", emitDirect<Intrinsic::kgpu_straystk, 0>},
  };
  return Emitters;
}
