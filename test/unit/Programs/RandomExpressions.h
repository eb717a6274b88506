//===- RandomExpressions.h - Expressions with no purpose --------*- C++ -*-===//
//
// Every operation has one result: integers wrap around, shifts stay below the
// width and divisors above zero, and floating-point numbers are whole ones, so
// that no operation rounds.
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

/// What a program can read and write: a variable or a member of one.
struct Variable {
  std::string Name;
  Type Ty;
  bool IsArray; ///< Of four.
};

struct Helper {
  std::string Name;
  Type Result;
  std::vector<Type> Parameters;
};

/// The eight words of "in" and the table "words" are always at hand. The body
/// of the program has more: "table" and the eight words of "out", in any units.
class ExpressionWriter {
public:
  /// Programs with an odd seed also have forms that the optimiser likes to make
  /// something else of.
  explicit ExpressionWriter(uint64_t Seed)
      : HasRareForms(Seed % 2), Random(Seed) {}

protected:
  unsigned pick(unsigned Count) { return Random() % Count; }
  bool chance(unsigned Percent) { return pick(100) < Percent; }
  Type pickType();
  static Type getType(const char *Scalar);

  std::string leaf(Type T);
  std::string expression(Type T, unsigned Depth);
  /// An integer of any kind that fits in 32 bits.
  std::string condition(unsigned Depth);
  /// A place below \p Count that only the running program knows.
  std::string index(unsigned Count, unsigned Depth);
  /// Part of a variable as another type sees it, or nothing.
  std::string punned(Type T);
  /// A type that may name the output without breaking the rules of aliasing.
  Type pickMemoryType();
  /// A place in the output: an element, or the arguments that name a vector.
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
