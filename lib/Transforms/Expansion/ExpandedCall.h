//===- ExpandedCall.h - One call that becomes simpler code ------*- C++ -*-===//
//
// A lowering builds the value of one call in front of it. The families of calls
// each have a file, and a table that says which lowering takes which intrinsic.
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

class ExpandedCall {
public:
  ExpandedCall(CallInst &Call, bool HasUniformIndex)
      : Call(Call), HasUniformIndex(HasUniformIndex), B(&Call) {}

  CallInst &Call;
  /// Whether the lanes of a wave agree about argument 1. Only rows that ask for
  /// it know.
  const bool HasUniformIndex;
  IRBuilder<> B;

  Value *arg(unsigned N) const { return Call.getArgOperand(N); }
  Module *getModule() const { return Call.getModule(); }

  CallInst *call(unsigned Id, ArrayRef<Value *> Arguments = None,
                 ArrayRef<Type *> Types = None) {
    return B.CreateCall(getDeclaration(getModule(), Id, Types), Arguments);
  }
  /// Lets only the lanes with \p Condition run what \p Build emits. The others
  /// wait behind it.
  void runWhere(Value *Condition, function_ref<void()> Build);

  /// \p V as whole 32-bit words, of a vector element by element; what is
  /// shorter stays one short integer if \p KeepHalves and it has 16 bits.
  SmallVector<Value *, 2> split(Value *V, bool KeepHalves = false) {
    return splitIntoWords(B, V, KeepHalves);
  }
  /// The value of type \p T that split() made \p Words of.
  Value *join(ArrayRef<Value *> Words, Type *T) {
    return joinWords(B, Words, T);
  }
};

/// Words that all lanes share and that any of them may write: lanes that are
/// switched off see them afterwards, too. Zeros at first.
class SharedWords {
public:
  SharedWords(ExpandedCall &E, unsigned Count);
  void write(unsigned N, Value *Word);
  /// Waits for what the lanes before have written.
  void finish();
  Value *read(unsigned N);

private:
  ExpandedCall &E;
  SmallVector<Value *, 4> Registers;
};

/// Returns the value that replaces the call.
using Lowering = Value *(*)(ExpandedCall &);

/// Selection takes the others' calls as they are.
enum class LoweredIn {
  All,
  Kernels,
  Shaders,
  Vectors ///< calls with a vector as result, in all programs
};

struct LoweringRow {
  unsigned Intrinsic;
  Lowering Lower;
  LoweredIn Programs = LoweredIn::All;
  bool AsksForIndex = false;
};

/// What the first active lane has in \p V.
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

/// Gives the variables in uniform registers to selection, which knows them as
/// registers that each function asks for.
bool lowerUniformVariables(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_EXPANDEDCALL_H
