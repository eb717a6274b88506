//===- PipeBuiltins.cpp - Lower pipe functions ----------------------------===//
//
// Clang emits calls such as __read_pipe_2, whose last arguments are the size
// and the alignment of a packet. Most of them become calls of the library, see
// cl/Pipes.cl.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"

using namespace llvm;
using namespace llvm::KGPU;

static Value *getPipe(const BuiltinCall &C) {
  Value *Pipe =
      C.B.CreateBitCast(C.arg(0), C.B.getInt8PtrTy(GLOBAL_ADDR_SPACE));
  return C.call(Intrinsic::kgpu_get_pipe_info, Pipe);
}

static bool isWrite(const BuiltinCall &C) {
  return C.Function.getFamilyName().contains("write");
}

/// Emits a call of the library function \p Function. Its arguments are the
/// pipe, \p Operands, whether this is a write, and whether the hardware manages
/// pipes.
static Value *callPipe(const BuiltinCall &C, const Twine &Function,
                       Type *ResultType, ArrayRef<Value *> Operands) {
  SmallVector<Value *, 8> All = {getPipe(C)};
  All.append(Operands.begin(), Operands.end());
  All.push_back(C.B.getInt32(isWrite(C)));
  All.push_back(C.B.getInt32(getTargetFeatureFlag(KF_SUPPORTS_HW_PIPES)));
  return callLibrary(C, Function, ResultType, All);
}

static Value *getData(const BuiltinCall &C, unsigned I) {
  return C.B.CreateAddrSpaceCast(C.arg(I),
                                 C.B.getInt8PtrTy(GENERIC_ADDR_SPACE));
}

// The front end represents a reservation, which is an integer, as a pointer.
static Value *getReservation(const BuiltinCall &C, unsigned I) {
  return C.B.CreatePtrToInt(C.arg(I), C.B.getInt32Ty());
}

static Value *emitTransferOne(const BuiltinCall &C) {
  return callPipe(C, "__pipe_transfer_one", C.ResultType,
                  {getData(C, 1), C.arg(2), C.arg(3)});
}

static Value *emitTransferReserved(const BuiltinCall &C) {
  callLibrary(C, "__pipe_transfer", C.B.getVoidTy(),
              {getPipe(C), getReservation(C, 1), C.arg(2), getData(C, 3),
               C.arg(4), C.arg(5), C.B.getInt32(isWrite(C))});
  return C.B.getInt32(0);
}

/// Returns the part of the library function's name that specifies which
/// work-items share the reservation.
static StringRef getGroup(const BuiltinCall &C) {
  const StringRef Family = C.Function.getFamilyName();
  return Family.contains("work_group")  ? "work_group_"
         : Family.contains("sub_group") ? "sub_group_"
                                        : "";
}

static Value *emitReserve(const BuiltinCall &C) {
  return C.B.CreateIntToPtr(callPipe(C, "__pipe_" + getGroup(C) + "reserve",
                                     C.B.getInt32Ty(), C.arg(1)),
                            C.ResultType);
}

static Value *emitCommit(const BuiltinCall &C) {
  return callPipe(C, "__pipe_" + getGroup(C) + "commit", C.ResultType, {});
}

static Value *emitIsValid(const BuiltinCall &C) {
  return C.B.CreateICmpSGE(getReservation(C, 0), C.B.getInt32(0));
}

static Value *emitNumPackets(const BuiltinCall &C) {
  return callLibrary(
      C, "__pipe_count", C.ResultType,
      {getPipe(C), C.B.getInt32(getTargetFeatureFlag(KF_SUPPORTS_HW_PIPES))});
}

static Value *emitMaxPackets(const BuiltinCall &C) {
  return C.B.CreateExtractElement(getPipe(C), uint64_t(0));
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getPipeEmitters() {
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"__read_pipe_2", emitTransferOne},
      {"__write_pipe_2", emitTransferOne},
      {"__read_pipe_4", emitTransferReserved},
      {"__write_pipe_4", emitTransferReserved},
#define GROUP(PREFIX)                                                          \
  {PREFIX "reserve_read_pipe", emitReserve},                                   \
      {PREFIX "reserve_write_pipe", emitReserve},                              \
      {PREFIX "commit_read_pipe", emitCommit},                                 \
      {PREFIX "commit_write_pipe", emitCommit}
      GROUP("__"),
      GROUP("__work_group_"),
      GROUP("__sub_group_"),
#undef GROUP
      {"__get_pipe_num_packets_ro", emitNumPackets},
      {"__get_pipe_num_packets_wo", emitNumPackets},
      {"__get_pipe_max_packets_ro", emitMaxPackets},
      {"__get_pipe_max_packets_wo", emitMaxPackets},
      {"is_valid_reserve_id", emitIsValid},
      {"__kstr_internal_pipe_reserve",
       emitDirect<Intrinsic::kgpu_pipe_reserve>},
      {"__kstr_internal_pipe_commit", emitDirect<Intrinsic::kgpu_pipe_commit>},
  };
  return Emitters;
}
