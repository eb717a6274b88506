//===- BuiltinCall.h - A call of a built-in function to lower ---*- C++ -*-===//
//
// Each family of functions, such as all overloads of max, has an emitter. It
// emits instructions at the insertion point of the call and returns the result.
// Most emitters support scalars and vectors alike, since LLVM's instructions
// do.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_BUILTINCALL_H
#define KCLC_BUILTINS_BUILTINCALL_H

#include "Builtins/BuiltinLowering.h"
#include "FrontEnd/Language/BuiltinTable.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
class ScalarEvolution;

namespace KGPU {

struct BuiltinCall {
  const BuiltinOptions &Options;
  IRBuilder<> &B;
  const clang::BuiltinFunction &Function;
  ArrayRef<Value *> Args;
  Type *ResultType;

  Value *arg(unsigned I) const { return Args[I]; }
  Type *argType(unsigned I) const { return Args[I]->getType(); }
  /// Whether parameter \p I is a signed integer or a vector of them.
  bool isSigned(unsigned I = 0) const;
  unsigned getWidth() const { return ResultType->getScalarSizeInBits(); }
  bool isFloat() const { return ResultType->isFPOrFPVectorTy(); }

  /// Returns argument \p I. If that is a scalar and \p Vector a vector type,
  /// returns its splat.
  Value *splat(unsigned I, Type *Vector) const;

  /// Emits a call of an intrinsic that is overloaded on the type of its first
  /// argument.
  Value *call(unsigned Intrinsic, ArrayRef<Value *> Arguments) const {
    return call(Intrinsic, Arguments[0]->getType(), Arguments);
  }
  Value *call(unsigned Intrinsic, ArrayRef<Type *> Types,
              ArrayRef<Value *> Arguments) const;
  /// Emits a call of an intrinsic without overloaded types.
  Value *callPlain(unsigned Intrinsic, ArrayRef<Value *> Arguments = {}) const {
    return call(Intrinsic, ArrayRef<Type *>(), Arguments);
  }

  /// Scalarises the call: \p EmitElement gets an element of each vector
  /// argument, and the scalar arguments as they are.
  Value *
  forEachElement(function_ref<Value *(ArrayRef<Value *>)> EmitElement) const;

  /// Returns \p Value as a constant of the result's type, a splat for vectors.
  Value *getConstant(double Value) const;
};

using BuiltinEmitter = Value *(*)(const BuiltinCall &);

/// Emits a call of intrinsic \p Id with the same arguments. \p Overloaded are
/// the indexes of the arguments on whose types it is overloaded.
template <unsigned Id, unsigned... Overloaded>
Value *emitDirect(const BuiltinCall &C) {
  const SmallVector<Type *, 2> Types = {C.argType(Overloaded)...};
  return C.call(Id, Types, C.Args);
}

struct BuiltinFamilyEmitter {
  const char *Family;
  BuiltinEmitter Emit;
};

// The emitters of each file. Families have the names that programs call.
ArrayRef<BuiltinFamilyEmitter> getWorkItemEmitters();
ArrayRef<BuiltinFamilyEmitter> getAtomicEmitters();
ArrayRef<BuiltinFamilyEmitter> getIntegerEmitters();
ArrayRef<BuiltinFamilyEmitter> getFloatEmitters();
ArrayRef<BuiltinFamilyEmitter> getRelationalEmitters();
ArrayRef<BuiltinFamilyEmitter> getVectorEmitters();
ArrayRef<BuiltinFamilyEmitter> getImageEmitters();
ArrayRef<BuiltinFamilyEmitter> getVendorImageEmitters();
ArrayRef<BuiltinFamilyEmitter> getVendorEmitters();
ArrayRef<BuiltinFamilyEmitter> getPipeEmitters();
ArrayRef<BuiltinFamilyEmitter> getCopyEmitters();
ArrayRef<BuiltinFamilyEmitter> getSubGroupEmitters();
ArrayRef<BuiltinFamilyEmitter> getLibraryEmitters();
ArrayRef<BuiltinFamilyEmitter> getRoutineEmitters();

/// The functions convert_* and as_*. Suffixes of the family's name specify
/// rounding and saturation.
Value *emitConversion(const BuiltinCall &C);
Value *emitReinterpretation(const BuiltinCall &C);

/// The integer overloads of dot, which multiply four bytes.
Value *emitDotOfBytes(const BuiltinCall &C);

/// Makes \p MinMax denormal-safe (ExactChoice.h) unless relaxed math is
/// enabled. Half-precision comparisons don't flush denormals, so only floats
/// need it.
void markExactChoice(const BuiltinCall &C, CallInst &MinMax);

/// Emits the minimum or maximum of two floating-point values. \p Id is kgpu_min
/// or kgpu_max.
Value *createMinMax(const BuiltinCall &C, unsigned Id, Value *X, Value *Y);

/// Whether \p Family is a reduction or scan of a sub-group.
bool isSubGroupArithmetic(StringRef Family);
Value *emitSubGroupArithmetic(const BuiltinCall &C);

/// The prefix of functions that are lowered as with relaxed math, such as
/// __internal_fast_exp.
constexpr StringLiteral FastPrefix = "__internal_fast_";
Value *emitFastVariant(const BuiltinCall &C);

/// The prefix of atomic functions whose first argument is the size of the
/// object.
constexpr StringLiteral SizedAtomicPrefix = "_cl20_";
Value *emitSizedAtomic(const BuiltinCall &C);

/// Lowers all other functions: to a call of the library or, for relaxed math
/// and half precision, of a faster function.
Value *emitLibraryCall(const BuiltinCall &C);

/// The functions pow, pown and powr.
Value *emitPower(const BuiltinCall &C);
/// If \p Call calls the library for a power whose base or exponent has become
/// known, emits faster instructions and returns their result. Returns null
/// otherwise.
Value *expandPower(CallInst &Call, ScalarEvolution &SE);
/// Returns the exponent if \p Call calls the library for a power, or null.
const Value *getExponent(const CallInst &Call);

/// Returns \p T with float instead of half.
Type *getFloatType(Type *T);

/// Emits a call of the library function \p Name.
Value *callLibrary(const BuiltinCall &C, const Twine &Name, Type *ResultType,
                   ArrayRef<Value *> Arguments);

/// Returns null if emitLibraryCall() lowers \p Family.
BuiltinEmitter findBuiltinEmitter(StringRef Family);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_BUILTINCALL_H
