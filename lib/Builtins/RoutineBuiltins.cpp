//===- RoutineBuiltins.cpp - Routines that old code calls by name ---------===//
//
// Programs and modules that were written against other libraries call the
// routines behind the functions of the language: __precise_div, __fixsfdi,
// __internal_fast_exp. Each does what the language has an operator or a
// function for.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "IR/AddressSpaces.h"
#include "IR/Rewrite/LocalLinearId.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinFunction;

/// \p C as a call of the function of family \p Name with the same types.
static Value *emitAs(const BuiltinCall &C, StringRef Name,
                     const BuiltinOptions &Options) {
  const clang::BuiltinFamily &Family = *clang::findBuiltinFamily(Name);
  const BuiltinFunction &Same = *find_if(
      Family.getFunctions(/*Is64Bit=*/false), [&](const BuiltinFunction &F) {
        return F.Signature == C.Function.Signature;
      });
  const BuiltinEmitter Emit = findBuiltinEmitter(Same.getFamilyName());
  return (Emit ? Emit
               : emitLibraryCall)({Options, C.B, Same, C.Args, C.ResultType});
}

Value *KGPU::emitFastVariant(const BuiltinCall &C) {
  BuiltinOptions Fast = C.Options;
  Fast.RelaxedMath = true;
  return emitAs(C, C.Function.getFamilyName().drop_front(FastPrefix.size()),
                Fast);
}

/// What the hardware knows of a work-item.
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

/// The code generator divides up to 32 bits by itself.
template <Instruction::BinaryOps Signed, Instruction::BinaryOps Unsigned>
static Value *emitDivision(const BuiltinCall &C) {
  return C.getWidth() == 64 ? emitLibraryCall(C)
         : C.isSigned()     ? emitOperation<Signed>(C)
                            : emitOperation<Unsigned>(C);
}

/// Numerator, denominator, and where the rest goes.
static Value *emitDivisionWithRest(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  Value *Quotient =
      callLibrary(C, "_Z6__idivmm", C.ResultType, C.Args.drop_back());
  B.CreateStore(B.CreateSub(C.arg(0), B.CreateMul(Quotient, C.arg(1))),
                C.arg(2));
  return Quotient;
}

static Value *emitLongDivision(const BuiltinCall &C) {
  return callLibrary(C, "_Z6__idivll", C.ResultType, C.Args);
}

static Value *emitReciprocal(const BuiltinCall &C) {
  return C.B.CreateFDiv(C.number(1), C.arg(0));
}

static Value *emitQuickDivision(const BuiltinCall &C) {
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

static Value *emitChosenHalf(const BuiltinCall &C) {
  return C.call(
      Intrinsic::kstr_f322f16, {C.ResultType, C.argType(0)},
      {C.arg(0), C.B.CreateZExtOrTrunc(C.arg(1), C.B.getInt1Ty()), C.arg(2)});
}

static Value *emitFromHalfBits(const BuiltinCall &C) {
  return C.B.CreateFPExt(C.B.CreateBitCast(C.arg(0), C.B.getHalfTy()),
                         C.ResultType);
}

//===----------------------------------------------------------------------===//
// Atomic operations that are told their size
//===----------------------------------------------------------------------===//

/// The library takes the size in 32 bits, as a size_t has not the width of a
/// pointer in each form of a program.
static Value *callSizedAtomic(const BuiltinCall &C, const Twine &Operation) {
  SmallVector<Value *, 7> Arguments(C.Args.begin(), C.Args.end());
  Arguments[0] = C.B.CreateZExtOrTrunc(Arguments[0], C.B.getInt32Ty());
  return callLibrary(C, "__sized_" + Operation, C.ResultType, Arguments);
}

Value *KGPU::emitSizedAtomic(const BuiltinCall &C) {
  return callSizedAtomic(
      C, C.Function.getFamilyName().drop_front(SizedAtomicPrefix.size()));
}

/// The kind of memory is part of the library's name, and so is a missing sign.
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

static Value *emitItemOfGroup(const BuiltinCall &C) {
  return createLocalLinearId(C.B);
}

static Value *emitSizeOfGroup(const BuiltinCall &C) {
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
      {"__divdi3", emitLongDivision},
      {"__udivmoddi4", emitDivisionWithRest},
      {"__udiv32_impl", emitOperation<Instruction::UDiv>},

      {"__frem", emitRemainder},
      {"__cl__internal__fmodf", emitRemainder},
      {"__precise_div", emitOperation<Instruction::FDiv>},
      {"__precise_recip", emitReciprocal},
      {"__reduced_fdiv", emitOperation<Instruction::FDiv>},
      {"__reduced_fdiv_no_scaling", emitQuickDivision},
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
      {"__kstr_cl_f32_2_f16", emitChosenHalf},

      {"__HW_get_global_size", emitHardwareQuery},
      {"__HW_get_global_id", emitHardwareQuery},
      {"__HW_get_local_size", emitHardwareQuery},
      {"__HW_get_local_id", emitHardwareQuery},
      {"__HW_get_num_groups", emitHardwareQuery},
      {"__HW_get_group_id", emitHardwareQuery},
      {"__HW_get_global_offset", emitHardwareQuery},
      {"__HW_get_enqueued_local_size", emitHardwareQuery},
      {"__get_local_id_helper", emitLocalId},
      {"__getWorkIteamId", emitItemOfGroup},
      {"__getTotalLocalSize", emitSizeOfGroup},
      {"__vec_step", emitElementCount},
      {"__builtin_workaround_mask", emitDirect<Intrinsic::workaround_mask>},
      {"_cl20_atomic_fetch_key", emitFetchByKey},
  };
  return Emitters;
}
