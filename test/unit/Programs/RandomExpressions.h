//===- RandomExpressions.h - Generate random expressions --------*- C++ -*-===//
//
// Expressions avoid undefined and inexact results: integers wrap around, shift
// amounts are less than the width, divisors are positive, and floating-point
// literals and inputs are small integers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNIT_PROGRAMS_RANDOMEXPRESSIONS_H
#define KCLC_TEST_UNIT_PROGRAMS_RANDOMEXPRESSIONS_H

#include <random>
#include <string>
#include <vector>

struct Scalar {
  const char *Name, *Unsigned;
  unsigned Bits;
  bool IsSigned, IsFloat;
};

struct Type {
  const Scalar *Element;
  unsigned Width;

  std::string name() const {
    return Element->Name + (Width == 1 ? "" : std::to_string(Width));
  }
  bool operator==(const Type &Other) const {
    return Element == Other.Element && Width == Other.Width;
  }
  unsigned bits() const { return Element->Bits * (Width == 3 ? 4 : Width); }
};

/// A variable, or a member of one, that statements can read and write.
struct Variable {
  std::string Name;
  Type Ty;
  bool IsArray; ///< Of four elements.
};

struct Helper {
  std::string Name;
  Type Result;
  std::vector<Type> Parameters;
};

/// Generates expressions. All functions can read the eight words of "in" and
/// the table "words". The body can also access "table" and "out", the latter by
/// any type.
class ExpressionWriter {
public:
  /// Programs with an odd seed also contain patterns that the optimiser
  /// recognises.
  explicit ExpressionWriter(uint64_t Seed)
      : HasRareForms(Seed % 2), Random(Seed) {}

protected:
  unsigned pick(unsigned Count) { return Random() % Count; }
  bool chance(unsigned Percent) { return pick(100) < Percent; }
  Type pickType();
  static Type getType(const char *Scalar);

  std::string leaf(Type T);
  std::string expression(Type T, unsigned Depth);
  /// Returns an expression of type uint.
  std::string condition(unsigned Depth);
  /// Returns a variable index below \p Count.
  std::string index(unsigned Count, unsigned Depth);
  /// Returns a part of a variable, accessed as \p T; or an empty string if
  /// there is no suitable variable.
  std::string punned(Type T);
  /// Returns a type by which the output can be accessed under the rules of
  /// strict aliasing.
  Type pickMemoryType();
  /// Returns an element of the output or, for a vector, the arguments of vload
  /// and vstore.
  std::string memory(Type T);

  std::vector<Variable> Variables;
  std::vector<Helper> Helpers;
  const bool HasRareForms;
  bool InBody = false;

private:
  std::string rareForm(Type T, unsigned Depth);
  std::string mask(Type T, unsigned Depth);
  std::string joinBytes(Type T);
  std::string literal(const Scalar &S);
  std::string arithmetic(Type T, unsigned Depth);
  std::string floating(Type T, unsigned Depth);
  std::string builtin(Type T, unsigned Depth);
  std::string convert(Type T, unsigned Depth);
  std::string reinterpret(Type T, unsigned Depth);
  std::string compose(Type T, unsigned Depth);
  std::string call(Type T, unsigned Depth);
  std::string load(Type T);
  std::string swizzle(unsigned From, unsigned Count);

  std::mt19937_64 Random;
  bool OnlyLiterals = false;
};

#endif // KCLC_TEST_UNIT_PROGRAMS_RANDOMEXPRESSIONS_H
