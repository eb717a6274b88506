//===- RoutineBuiltins.cpp - Lower runtime routines called by name --------===//
//
// Programs and modules that were written for other libraries call the routines
// that implement the language there. Most are lowered to the operator or
// built-in function that they implement:
//
//   __precise_div(x, y)     x / y
//   __fixsfdi(x)            (long)x
//   __internal_fast_exp(x)  exp(x) with relaxed math
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "IR/AddressSpaces.h"
#include "IR/Rewrite/LocalLinearId.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinFunction;

/// Lowers \p C like a call of \p Name with the same signature.
static Value *emitAs(const BuiltinCall &C, StringRef Name,
                     const BuiltinOptions &Options) {
  const clang::BuiltinFamily &Family = *clang::findBuiltinFamily(Name);
  const BuiltinFunction &Target = *find_if(
      Family.getFunctions(/*Is64Bit=*/false), [&](const BuiltinFunction &F) {
        return F.Signature == C.Function.Signature;
      });
  const BuiltinEmitter Emit = findBuiltinEmitter(Target.getFamilyName());
  return (Emit ? Emit
               : emitLibraryCall)({Options, C.B, Target, C.Args, C.ResultType});
}

Value *KGPU::emitFastVariant(const BuiltinCall &C) {
  BuiltinOptions Fast = C.Options;
  Fast.RelaxedMath = true;
  return emitAs(C, C.Function.getFamilyName().drop_front(FastPrefix.size()),
                Fast);
}

/// __HW_get_global_id is the same as get_global_id.
static Value *emitHardwareQuery(const BuiltinCall &C) {
  return emitAs(C, C.Function.getFamilyName().drop_front(strlen("__HW_")),
                C.Options);
}

static Value *emitRemainder(const BuiltinCall &C) {
  return emitAs(C, "fmod", C.Options);
}

//===----------------------------------------------------------------------===//
// Divisions and conversions
//===----------------------------------------------------------------------===//

template <Instruction::BinaryOps Operation>
static Value *emitOperation(const BuiltinCall &C) {
  return C.B.CreateBinOp(Operation, C.arg(0), C.arg(1));
}

/// Only 64-bit divisions need the library. The code generator expands the
/// others.
template <Instruction::BinaryOps Signed, Instruction::BinaryOps Unsigned>
static Value *emitDivision(const BuiltinCall &C) {
  return C.getWidth() == 64 ? emitLibraryCall(C)
         : C.isSigned()     ? emitOperation<Signed>(C)
                            : emitOperation<Unsigned>(C);
}

/// Arguments: dividend, divisor, and the address of the remainder.
static Value *emitDivRem(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Quotient =
      callLibrary(C, "_Z6__idivmm", C.ResultType, C.Args.drop_back());
  B.CreateStore(B.CreateSub(C.arg(0), B.CreateMul(Quotient, C.arg(1))),
                C.arg(2));
  return Quotient;
}

static Value *emitDivision64(const BuiltinCall &C) {
  return callLibrary(C, "_Z6__idivll", C.ResultType, C.Args);
}

static Value *emitReciprocal(const BuiltinCall &C) {
  return C.B.CreateFDiv(C.getConstant(1), C.arg(0));
}

static Value *emitApproximateDivision(const BuiltinCall &C) {
  return C.B.CreateFMul(C.arg(0), C.call(Intrinsic::kgpu_rcp, C.arg(1)));
}

template <Instruction::CastOps Operation>
static Value *emitCast(const BuiltinCall &C) {
  return C.B.CreateCast(Operation, C.arg(0), C.ResultType);
}

static Value *emitToHalfBits(const BuiltinCall &C) {
  return C.B.CreateBitCast(C.B.CreateFPTrunc(C.arg(0), C.B.getHalfTy()),
                           C.ResultType);
}

template <uint8_t Rounding> static Value *emitToHalf(const BuiltinCall &C) {
  return C.call(Intrinsic::kstr_f322f16, {C.ResultType, C.argType(0)},
                {C.arg(0), C.B.getFalse(), C.B.getInt8(Rounding)});
}

static Value *emitToHalfWithMode(const BuiltinCall &C) {
  return C.call(
      Intrinsic::kstr_f322f16, {C.ResultType, C.argType(0)},
      {C.arg(0), C.B.CreateZExtOrTrunc(C.arg(1), C.B.getInt1Ty()), C.arg(2)});
}

static Value *emitFromHalfBits(const BuiltinCall &C) {
  return C.B.CreateFPExt(C.B.CreateBitCast(C.arg(0), C.B.getHalfTy()),
                         C.ResultType);
}

//===----------------------------------------------------------------------===//
// Atomics with the size of the object as an argument
//===----------------------------------------------------------------------===//

/// The size is an i32 in the library, since size_t doesn't have the width of
/// pointers in all programs.
static Value *callSizedAtomic(const BuiltinCall &C, const Twine &Operation) {
  SmallVector<Value *, 7> Arguments(C.Args.begin(), C.Args.end());
  Arguments[0] = C.B.CreateZExtOrTrunc(Arguments[0], C.B.getInt32Ty());
  return callLibrary(C, "__sized_" + Operation, C.ResultType, Arguments);
}

Value *KGPU::emitSizedAtomic(const BuiltinCall &C) {
  return callSizedAtomic(
      C, C.Function.getFamilyName().drop_front(SizedAtomicPrefix.size()));
}

/// The name of the library function contains the address space and the
/// signedness.
static Value *emitFetchByKey(const BuiltinCall &C) {
  const unsigned Space = C.argType(1)->getPointerAddressSpace();
  const StringRef Memory = Space == GLOBAL_ADDR_SPACE  ? "global_"
                           : Space == LOCAL_ADDR_SPACE ? "local_"
                                                       : "";
  return callSizedAtomic(C, Memory + "atomic_fetch_key" +
                                (C.isSigned(1) ? "" : "_unsigned"));
}

//===----------------------------------------------------------------------===//
// Work-items and vectors
//===----------------------------------------------------------------------===//

static Value *emitLocalId(const BuiltinCall &C) {
  return C.callPlain(Intrinsic::opencl_get_local_id, C.arg(0));
}

static Value *emitLocalLinearId(const BuiltinCall &C) {
  return createLocalLinearId(C.B);
}

static Value *emitWorkGroupSize(const BuiltinCall &C) {
  const auto Size = [&](unsigned Dimension) {
    return C.callPlain(Intrinsic::opencl_get_local_size,
                       C.B.getInt32(Dimension));
  };
  return C.B.CreateMul(C.B.CreateMul(Size(0), Size(1)), Size(2));
}

static Value *emitElementCount(const BuiltinCall &C) {
  const unsigned Width = C.Function.getParamType(0).Width;
  return C.B.getInt32(Width == 3 ? 4 : Width);
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getRoutineEmitters() {
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"__idiv", emitDivision<Instruction::SDiv, Instruction::UDiv>},
      {"__irem", emitDivision<Instruction::SRem, Instruction::URem>},
      {"__divdi3", emitDivision64},
      {"__udivmoddi4", emitDivRem},
      {"__udiv32_impl", emitOperation<Instruction::UDiv>},

      {"__frem", emitRemainder},
      {"__cl__internal__fmodf", emitRemainder},
      {"__precise_div", emitOperation<Instruction::FDiv>},
      {"__precise_recip", emitReciprocal},
      {"__reduced_fdiv", emitOperation<Instruction::FDiv>},
      {"__reduced_fdiv_no_scaling", emitApproximateDivision},
      {"__float32_div", emitOperation<Instruction::FDiv>},
      {"__float32_mul_rte", emitOperation<Instruction::FMul>},

      {"__floatdisf", emitCast<Instruction::SIToFP>},
      {"__floatundisf", emitCast<Instruction::UIToFP>},
      {"__fixsfdi", emitCast<Instruction::FPToSI>},
      {"__fixunssfdi", emitCast<Instruction::FPToUI>},
      {"__gnu_f2h_ieee", emitToHalfBits},
      {"__gnu_h2f_ieee", emitFromHalfBits},
      {"__gen_vstore_helper_no_sat_rtz", emitToHalf<0>},
      {"__gen_vstore_helper_no_sat_rte", emitToHalf<1>},
      {"__gen_vstore_helper_no_sat_rtp", emitToHalf<2>},
      {"__gen_vstore_helper_no_sat_rtn", emitToHalf<3>},
      {"__kstr_cl_f32_2_f16", emitToHalfWithMode},

      {"__HW_get_global_size", emitHardwareQuery},
      {"__HW_get_global_id", emitHardwareQuery},
      {"__HW_get_local_size", emitHardwareQuery},
      {"__HW_get_local_id", emitHardwareQuery},
      {"__HW_get_num_groups", emitHardwareQuery},
      {"__HW_get_group_id", emitHardwareQuery},
      {"__HW_get_global_offset", emitHardwareQuery},
      {"__HW_get_enqueued_local_size", emitHardwareQuery},
      {"__get_local_id_helper", emitLocalId},
      {"__getWorkIteamId", emitLocalLinearId},
      {"__getTotalLocalSize", emitWorkGroupSize},
      {"__vec_step", emitElementCount},
      {"__builtin_workaround_mask", emitDirect<Intrinsic::workaround_mask>},
      {"_cl20_atomic_fetch_key", emitFetchByKey},
  };
  return Emitters;
}
