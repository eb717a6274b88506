//===- BuiltinTable.h - Table of the built-in functions ---------*- C++ -*-===//
//
// Programs call a family by its name, and overload resolution selects one of
// its functions. All later stages identify that function by its mangled name.
// tables/builtins.txt describes the columns.
//
// Overloads with a size_t parameter are in the table twice, for 32-bit and
// 64-bit programs.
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

/// The address space of a pointer. Unnamed is the default of the language
/// version.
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
  bool Const, Volatile, Atomic; ///< Of the pointee.
};

/// The requirements for calls of a family.
struct BuiltinCondition {
  uint16_t Version;  ///< The first version of OpenCL C.
  Extension Enabled; ///< The extension to enable by pragma.
  int16_t Feature;   ///< The feature of the chip, or -1.
};

struct BuiltinFunction {
  uint32_t NameOffset;
  uint16_t Signature;
  uint16_t Family;
  uint8_t NumParams;
  bool Variadic;
  bool Shared; ///< Communicates or synchronises with other lanes.
  bool Whole;  ///< Its function in the library takes vectors, not elements.

  llvm::StringRef getName() const;
  /// Returns the name in the source.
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
  uint16_t Count;
  uint8_t ConditionNumber;
  /// Scalar arguments are converted to float, unless there is a half among them
  /// and no float.
  bool PromotesToFloat;

  llvm::StringRef getName() const;
  llvm::ArrayRef<BuiltinFunction> getFunctions(bool Is64Bit) const;
  const BuiltinCondition &getCondition() const;
};

llvm::ArrayRef<BuiltinFunction> getBuiltinFunctions();
llvm::ArrayRef<BuiltinFamily> getBuiltinFamilies();
const BuiltinFamily *findBuiltinFamily(llvm::StringRef Name);
const BuiltinFunction *findBuiltinFunction(llvm::StringRef Name);

/// Whether \p Name is that of an internal routine, such as __divdi3, instead
/// of a function of the language. A program that declares such a function may
/// define it in another source, so that only the link can resolve it.
inline bool isInternalRoutine(llvm::StringRef Name) {
  return Name.startswith("_") && !Name.startswith("_Z");
}

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_BUILTINTABLE_H
