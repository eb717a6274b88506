//===- BuiltinTable.h - The built-in functions as data --------------------===//
//
// A program calls a family by its plain name; overload resolution picks one of
// its functions, which keeps its own mangled name from there to the end of the
// compiler. tables/builtins.txt explains the columns.
//
// Functions with a size_t parameter exist twice, for 32-bit and for 64-bit
// programs.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_BUILTINTABLE_H
#define KCLC_FRONTEND_LANGUAGE_BUILTINTABLE_H

#include "FrontEnd/Language/Extensions.h"

namespace clang {

enum class BuiltinElement : uint8_t {
  Void,
  Bool,
  Char,
  Uchar,
  Short,
  Ushort,
  Int,
  Uint,
  Long,
  Ulong,
  Half,
  Float,
  SizeT,
  Event,
  ClkEvent,
  Queue,
  ReserveId,
  Ndrange,
  Sampler,
#define IMAGE_TYPE(TYPE, ID, SINGLETON, ACCESS, SUFFIX) ID,
#include "clang/Basic/OpenCLImageTypes.def"
};

/// The address space that a pointer names; unnamed it is the default of the
/// language version.
enum class BuiltinPointer : uint8_t {
  None,
  Unnamed,
  Private,
  Global,
  Local,
  Constant,
  Generic
};

struct BuiltinTypeCode {
  BuiltinElement Element;
  uint8_t Width; ///< Elements of a vector, 1 for a scalar.
  BuiltinPointer Pointer;
  bool Const, Volatile, Atomic; ///< What the pointer leads to.
};

/// What a call needs, besides an overload.
struct BuiltinCondition {
  uint16_t Version;
  Extension Enabled; ///< By pragma.
  int16_t Feature;   ///< Of the chip, or -1.
};

struct BuiltinFunction {
  uint32_t NameOffset;
  uint16_t Signature;
  uint16_t Family;
  uint8_t NumParams;
  bool Variadic;
  bool Shared; ///< It asks about other lanes, or they notice when it is called.
  bool Whole;  ///< The library's body takes the vectors, not their elements.

  llvm::StringRef getName() const;
  /// What programs call.
  llvm::StringRef getFamilyName() const;
  const BuiltinTypeCode &getResultType() const { return getType(0); }
  const BuiltinTypeCode &getParamType(unsigned I) const {
    return getType(I + 1);
  }
  bool hasGenericPointer() const;

private:
  const BuiltinTypeCode &getType(unsigned I) const;
};

struct BuiltinFamily {
  uint32_t NameOffset;
  uint16_t First64, First32;
  uint16_t Count; ///< 0 when the front end has rules of its own for the calls.
  uint8_t ConditionNumber;
  /// Numbers become floats, unless there are only halves among them.
  bool TakesFloats;

  llvm::StringRef getName() const;
  llvm::ArrayRef<BuiltinFunction> getFunctions(bool Is64Bit) const;
  const BuiltinCondition &getCondition() const;
};

llvm::ArrayRef<BuiltinFunction> getBuiltinFunctions();
llvm::ArrayRef<BuiltinFamily> getBuiltinFamilies();
const BuiltinFamily *findBuiltinFamily(llvm::StringRef Name);
const BuiltinFunction *findBuiltinFunction(llvm::StringRef Name);

/// Whether \p Name is none of the language's own. A program that declares a
/// function of such a name may have its body in another source: what it means
/// is known at the link.
inline bool isNameOfRoutine(llvm::StringRef Name) {
  return Name.startswith("_") && !Name.startswith("_Z");
}

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_BUILTINTABLE_H
