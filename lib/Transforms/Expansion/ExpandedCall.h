//===- ExpandedCall.h - Lower an intrinsic call to simpler code -----------===//
//
// A lowering emits the replacement of a call before it. Each family of
// intrinsics has a file with a table of its lowerings.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_EXPANSION_EXPANDEDCALL_H
#define KCLC_TRANSFORMS_EXPANSION_EXPANDEDCALL_H

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Rewrite/WaveSize.h"
#include "IR/Rewrite/Words.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// The call to lower, with functions that emit code before it.
class ExpandedCall {
public:
  ExpandedCall(CallInst &Call, bool HasUniformIndex)
      : Call(Call), HasUniformIndex(HasUniformIndex), B(&Call) {}

  CallInst &Call;
  /// Whether argument 1 is uniform. Only valid for rows with NeedsUniformity.
  const bool HasUniformIndex;
  IRBuilder<> B;

  Value *arg(unsigned N) const { return Call.getArgOperand(N); }
  Module *getModule() const { return Call.getModule(); }

  CallInst *call(unsigned Id, ArrayRef<Value *> Arguments = None,
                 ArrayRef<Type *> Types = None) {
    return B.CreateCall(getDeclaration(getModule(), Id, Types), Arguments);
  }
  /// Emits the code of \p Build to a block that only the lanes with
  /// \p Condition execute. The lanes reconverge after it.
  void emitIf(Value *Condition, function_ref<void()> Build);

  /// Splits each element of \p V into words of 32 bits. With \p KeepHalves,
  /// 16-bit elements remain 16-bit integers.
  SmallVector<Value *, 2> split(Value *V, bool KeepHalves = false) {
    return splitIntoWords(B, V, KeepHalves);
  }
  /// Rebuilds a value of type \p T from the result of split().
  Value *join(ArrayRef<Value *> Words, Type *T) {
    return joinWords(B, Words, T);
  }
};

/// Words in uniform registers, which any active lane can write. All lanes can
/// read them afterwards, also those that were inactive. The initial value is 0.
class UniformWords {
public:
  UniformWords(ExpandedCall &E, unsigned Count);
  void write(unsigned N, Value *Word);
  /// Waits for the writes. Has to be called before the first read.
  void finish();
  Value *read(unsigned N);

private:
  ExpandedCall &E;
  SmallVector<Value *, 4> Registers;
};

/// Emits the replacement of the call, and returns its value.
using Lowering = Value *(*)(ExpandedCall &);

/// The programs in which a row lowers calls. Instruction selection handles the
/// remaining calls.
enum class LoweredIn {
  All,
  Kernels,
  Shaders,
  Vectors ///< Calls with a vector result, in all programs.
};

struct LoweringRow {
  unsigned Intrinsic;
  Lowering Lower;
  LoweredIn Programs = LoweredIn::All;
  bool NeedsUniformity = false; ///< The lowering reads HasUniformIndex.
};

/// Returns the value of \p V in the first active lane.
Value *broadcastFirst(ExpandedCall &E, Value *V);

ArrayRef<LoweringRow> getSubGroupQueryLowerings();
ArrayRef<LoweringRow> getLaneMaskLowerings();
ArrayRef<LoweringRow> getVoteLowerings();
ArrayRef<LoweringRow> getShuffleLowerings();
ArrayRef<LoweringRow> getClockLowerings();
ArrayRef<LoweringRow> getConstantMemoryLowerings();
ArrayRef<LoweringRow> getGlobalAccessLowerings();
ArrayRef<LoweringRow> getLaneGroupLowerings();
ArrayRef<LoweringRow> getFloatFunctionLowerings();
ArrayRef<LoweringRow> getPackedByteLowerings();
ArrayRef<LoweringRow> getResourceAddressLowerings();
ArrayRef<LoweringRow> getPackedGroupLowerings();
ArrayRef<LoweringRow> getBufferSampleLowerings();

/// Replaces global variables in uniform registers with registers that each
/// function allocates.
bool lowerUniformVariables(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_EXPANDEDCALL_H
