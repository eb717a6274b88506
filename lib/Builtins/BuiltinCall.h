//===- BuiltinCall.h - One call of a built-in function to be lowered ------===//
//
// What the emitters of the families get. An emitter builds the value of one
// call in place; most work on vectors and scalars alike, since the IR's own
// operations do.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_BUILTINCALL_H
#define KCLC_BUILTINS_BUILTINCALL_H

#include "Builtins/BuiltinLowering.h"
#include "FrontEnd/Language/BuiltinTable.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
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

  /// Argument \p I, repeated in each element where others are vectors.
  Value *splat(unsigned I, Type *Vector) const;

  /// Calls an intrinsic that is overloaded on the type of its first argument.
  Value *call(unsigned Intrinsic, ArrayRef<Value *> Arguments) const {
    return call(Intrinsic, Arguments[0]->getType(), Arguments);
  }
  Value *call(unsigned Intrinsic, ArrayRef<Type *> Types,
              ArrayRef<Value *> Arguments) const;
  /// Calls an intrinsic without overloads.
  Value *callPlain(unsigned Intrinsic, ArrayRef<Value *> Arguments = {}) const {
    return call(Intrinsic, ArrayRef<Type *>(), Arguments);
  }

  /// The value of each element by itself, as a vector like the result.
  Value *
  forEachElement(function_ref<Value *(ArrayRef<Value *>)> EmitElement) const;

  /// A constant of the result's type, in each element.
  Value *number(double Value) const;
};

using BuiltinEmitter = Value *(*)(const BuiltinCall &);

/// Passes the arguments on. The intrinsic is overloaded on the types of those
/// that \p Overloaded lists.
template <unsigned Id, unsigned... Overloaded>
Value *emitDirect(const BuiltinCall &C) {
  const SmallVector<Type *, 2> Types = {C.argType(Overloaded)...};
  return C.call(Id, Types, C.Args);
}

struct BuiltinFamilyEmitter {
  const char *Family;
  BuiltinEmitter Emit;
};

// The emitters by subject; each knows its families by the names that programs
// call.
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

/// Conversions and reinterpretations; their names say what they do.
Value *emitConversion(const BuiltinCall &C);
Value *emitReinterpretation(const BuiltinCall &C);

/// The dot function has overloads for bytes too.
Value *emitDotOfBytes(const BuiltinCall &C);

/// Lets \p Choice never give the wrong one of two denormal numbers. The GPU
/// takes floats of that kind for equal; halves it compares with all their
/// digits.
void markExactChoice(const BuiltinCall &C, CallInst &Choice);

/// The smaller or larger one of two floating-point numbers; \p Id is kgpu_min
/// or kgpu_max.
Value *choose(const BuiltinCall &C, unsigned Id, Value *X, Value *Y);

/// Reductions and scans of a sub-group, of which there are many.
bool isSubGroupArithmetic(StringRef Family);
Value *emitSubGroupArithmetic(const BuiltinCall &C);

/// The fast variant of the function whose name stands behind the prefix.
constexpr StringLiteral FastPrefix = "__internal_fast_";
Value *emitFastVariant(const BuiltinCall &C);

/// Atomic operations whose first argument is the size of the object.
constexpr StringLiteral SizedAtomicPrefix = "_cl20_";
Value *emitSizedAtomic(const BuiltinCall &C);

/// For every other function: a call of the library.
Value *emitLibraryCall(const BuiltinCall &C);

/// Calls the library's function of this very name.
Value *callLibrary(const BuiltinCall &C, const Twine &Name, Type *ResultType,
                   ArrayRef<Value *> Arguments);

/// Null for functions of the library.
BuiltinEmitter findBuiltinEmitter(StringRef Family);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_BUILTINCALL_H
