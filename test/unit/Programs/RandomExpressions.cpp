//===- RandomExpressions.cpp - Generate random expressions ----------------===//

#include "RandomExpressions.h"
#include <cstring>

/// The element types. Integers come first.
static const Scalar Scalars[] = {
    {"char", "uchar", 8, true, false},
    {"uchar", "uchar", 8, false, false},
    {"short", "ushort", 16, true, false},
    {"ushort", "ushort", 16, false, false},
    {"int", "uint", 32, true, false},
    {"uint", "uint", 32, false, false},
    {"long", "ulong", 64, true, false},
    {"ulong", "ulong", 64, false, false},
    {"float", "uint", 32, true, true},
    {"half", "ushort", 16, true, true},
};
// Index of the first floating-point entry in Scalars: pick(NumIntegers) draws an integer,
// NumIntegers + pick(2) draws float or half. Changing the table's order also affects this and the
// pick(6) in condition().
static constexpr unsigned NumIntegers = 8;

// The search has no end check, so Name must be in the table. The result points into Scalars
// itself, which lets Type compare elements by address.
static const Scalar *findScalar(const char *Name) {
  const Scalar *S = Scalars;
  while (std::strcmp(S->Name, Name))
    ++S;
  return S;
}

Type ExpressionWriter::getType(const char *Scalar) {
  return {findScalar(Scalar), 1};
}

Type ExpressionWriter::pickType() {
  static const unsigned Widths[] = {1, 1, 1, 2, 2, 3, 4, 4, 4, 8, 16};
  Type T = {&Scalars[pick(std::size(Scalars))],
            Widths[pick(std::size(Widths))]};
  // Vectors of 16 64-bit integers would need too many registers.
  if (T.bits() > 512)
    T.Width = 4;
  return T;
}

Type ExpressionWriter::pickMemoryType() {
  static const char *const Names[] = {"char", "uchar", "int", "uint"};
  static const unsigned Widths[] = {1, 1, 2, 3, 4, 8};
  return {findScalar(Names[pick(4)]), Widths[pick(6)]};
}

std::string ExpressionWriter::memory(Type T) {
  const std::string Start =
      "(global " + std::string(T.Element->Name) + " *)out";
  const unsigned Elements = 256 / T.Element->Bits;
  if (T.Width == 1)
    return "(" + Start + ")" + index(Elements, 1);
  // The start is limited so that the whole vector fits: for uint4 it is taken % 5, and the last
  // start, 4, covers elements 4 to 7. index() adds brackets, which substr() strips, as vload and
  // vstore take an offset and a pointer.
  const std::string Offset = index(Elements - T.Width + 1, 1);
  return "0, " + Start + " + " + Offset.substr(1, Offset.size() - 2);
}

std::string ExpressionWriter::literal(const Scalar &S) {
  if (S.IsFloat)
    return S.Bits == 16 ? std::to_string(pick(3)) + ".0h"
                        : std::to_string(pick(64)) + ".0f";
  const uint64_t Value = chance(50) ? pick(10) : Random() >> pick(64);
  return "(" + std::string(S.Name) + ")" + std::to_string(Value) + "UL";
}

// Ends the recursion of expression() with a visible variable of exactly this type, a literal or an
// input word. A vector without such a variable is cast from a scalar leaf, which copies it to all
// elements.
std::string ExpressionWriter::leaf(Type T) {
  if (OnlyLiterals)
    return "(" + T.name() + ")" + literal(*T.Element);
  std::vector<const Variable *> Fitting;
  for (const Variable &V : Variables)
    if (V.Ty == T)
      Fitting.push_back(&V);
  if (!Fitting.empty() && chance(80)) {
    const Variable &V = *Fitting[pick(Fitting.size())];
    return V.IsArray ? V.Name + "[" + condition(0) + " & 3]" : V.Name;
  }
  const std::string Cast = "(" + T.name() + ")";
  if (T.Width > 1)
    return Cast + "(" + leaf({T.Element, 1}) + ")";
  if (chance(40))
    return literal(*T.Element);
  const std::string Word = chance(20) ? "words" + index(8, 0)
                           : InBody && chance(20)
                               ? "table" + index(8, 0)
                               : "in[" + std::to_string(pick(8)) + "]";
  if (!T.Element->IsFloat)
    return Cast + Word;
  // The masks keep the integers exactly representable: up to 63 for half and 65535 for float.
  return Cast + "(" + Word + (T.Element->Bits == 16 ? " & 63)" : " & 0xFFFF)");
}

// The first six scalars are the integers of at most 32 bits. Callers apply % or & to the result
// and rely on the cast: a char of -1 becomes 4294967295, and % 8 gives 7, not a negative index.
std::string ExpressionWriter::condition(unsigned Depth) {
  return "(uint)(" + expression({&Scalars[pick(6)], 1}, Depth) + ")";
}

std::string ExpressionWriter::index(unsigned Count, unsigned Depth) {
  return "[" + condition(Depth) + " % " + std::to_string(Count) + "]";
}

std::string ExpressionWriter::swizzle(unsigned From, unsigned Count) {
  std::string Result = ".s";
  for (unsigned I = 0; I != Count; ++I)
    Result += "0123456789abcdef"[pick(From)];
  return Result;
}

std::string ExpressionWriter::arithmetic(Type T, unsigned Depth) {
  const std::string A = expression(T, Depth), B = expression(T, Depth);
  // C promotes narrow scalars to int, so scalar results are cast back to T. Vector elements aren't
  // promoted.
  const std::string Name = T.name(),
                    Cast = T.Width == 1 ? "(" + Name + ")" : "";
  const std::string Mask =
      "(" + Name + ")" + std::to_string(T.Element->Bits - 1);
  // Scalar operands are made unsigned, since signed overflow is undefined. Without this, even two
  // ushorts of 65535 would be promoted to int and overflow when multiplied.
  const std::string Wide = T.Width > 1             ? ""
                           : T.Element->Bits == 64 ? "(ulong)"
                                                   : "(uint)";
  switch (pick(10)) {
  case 0:
    return Cast + "(" + Wide + A + " << (" + B + " & " + Mask + "))";
  case 1:
    return Cast + "(" + A + " >> (" + B + " & " + Mask + "))";
  case 2:
  case 3: {
    // Keeps divisors nonzero. For signed types they are also positive, which rules out dividing
    // the least value by -1: a B of -8 gives 56 after & 63, and 57 after | 1.
    const std::string Divisor =
        T.Element->IsSigned ? "(" + B + " & (" + Name + ")63 | (" + Name + ")1)"
                            : "(" + B + " | (" + Name + ")1)";
    return Cast + "(" + A + (chance(50) ? " / " : " % ") + Divisor + ")";
  }
  default: {
    static const char *const Operators[] = {" + ", " - ", " * ",
                                            " & ", " | ", " ^ "};
    return Cast + "(" + Wide + A + Operators[pick(6)] + Wide + B + ")";
  }
  }
}

/// Halves are clamped to 1000, so that additions and multiplications are exact.
std::string ExpressionWriter::floating(Type T, unsigned Depth) {
  const std::string A = expression(T, Depth);
  // Half represents integers exactly up to 2048. With operands within 1000, a sum stays within
  // 2000, and so does a product with a literal, which is at most 2. fmin, fmax and fabs don't
  // increase the magnitude and skip this.
  const auto Limit = [&](const std::string &Value) {
    return T.Element->Bits == 16 ? "clamp(" + Value + ", (" + T.name() +
                                       ")-1000.0h, (" + T.name() + ")1000.0h)"
                                 : "(" + Value + ")";
  };
  switch (pick(6)) {
  case 0:
    return Limit(A + " * " + literal(*T.Element));
  case 1:
    return "fmin(" + A + ", " + expression(T, Depth) + ")";
  case 2:
    return "fabs(" + A + ")";
  case 3:
    return "fmax(-" + A + ", " + expression(T, Depth) + ")";
  default:
    return Limit(A + (chance(50) ? " + " : " - ") + expression(T, Depth));
  }
}

std::string ExpressionWriter::builtin(Type T, unsigned Depth) {
  static const struct {
    const char *Name;
    unsigned Arguments;
  } Functions[] = {{"min", 2},       {"max", 2},      {"rotate", 2},
                   {"mul_hi", 2},    {"hadd", 2},     {"rhadd", 2},
                   {"add_sat", 2},   {"sub_sat", 2},  {"popcount", 1},
                   {"bitselect", 3}, {"clz", 1},      {"ctz", 1},
                   {"mad_hi", 3},    {"abs_diff", 2}, {"select", 2}};
  const auto &F = Functions[pick(std::size(Functions))];
  std::string Result = std::string(F.Name) + "(";
  for (unsigned I = 0; I != F.Arguments; ++I)
    Result += (I ? ", (" : "(") + T.name() + ")" + expression(T, Depth);
  const Type Unsigned = {findScalar(T.Element->Unsigned), T.Width};
  // select also takes an integer condition with the element size and width of its operands.
  if (!std::strcmp(F.Name, "select"))
    Result += ", (" + Unsigned.name() + ")" + expression(Unsigned, Depth);
  Result += ")";
  return std::strcmp(F.Name, "abs_diff")
             ? Result
             : "as_" + T.name() + "(" + Result + ")";
}

/// Limits the operands of conversions, so that they are exact.
std::string ExpressionWriter::convert(Type T, unsigned Depth) {
  const bool FromFloat = !T.Element->IsFloat && chance(20);
  const Type From = {
      &Scalars[FromFloat ? NumIntegers + pick(2) : pick(NumIntegers)], T.Width};
  const std::string Source = expression(From, Depth),
                    Cast = "(" + From.name() + ")";
  if (FromFloat) {
    // Converting an out-of-range float to an integer is undefined. The range -100 to 100 fits even
    // char, and unsigned types start at 0.
    const std::string Least = T.Element->IsSigned ? "-100" : "0";
    return "convert_" + T.name() + "(fmax(fmin(" + Source + ", " + Cast +
           "100), " + Cast + Least + "))";
  }
  // Masking gives 0 to 127, also for negative sources.
  if (T.Element->IsFloat)
    return "convert_" + T.name() + "(" + Source + " & " + Cast + "127)";
  return "convert_" + T.name() + (chance(30) ? "_sat(" : "(") + Source + ")";
}

std::string ExpressionWriter::reinterpret(Type T, unsigned Depth) {
  // Collects the integer types of equal total size: for int2, with 64 bits, they include char8,
  // short4 and ulong. Three-element vectors take the space of four, so they are left out on both
  // sides.
  std::vector<Type> Same;
  for (const Scalar &S : Scalars)
    for (unsigned Width : {1, 2, 4, 8, 16})
      if (!S.IsFloat && S.Bits * Width == T.bits())
        Same.push_back({&S, Width});
  if (T.Width == 3 || T.Element->IsFloat || Same.empty())
    return leaf(T);
  return "as_" + T.name() + "(" + expression(Same[pick(Same.size())], Depth) +
         ")";
}

std::string ExpressionWriter::compose(Type T, unsigned Depth) {
  if (T.Width == 1)
    for (const Variable &V : Variables)
      if (V.Ty.Element == T.Element && V.Ty.Width > 1 && !V.IsArray &&
          chance(50))
        return V.Name + index(V.Ty.Width, 0);
  if (chance(50)) {
    static const unsigned Widths[] = {2, 3, 4, 8};
    const unsigned From = Widths[pick(4)];
    // The inner parentheses are needed because .s binds tighter than a cast at the start of the
    // expression.
    return "((" + expression({T.Element, From}, Depth) + ")" +
           swizzle(From, T.Width) + ")";
  }
  if (T.Width == 1)
    return expression(T, Depth);
  std::string Result = "(" + T.name() + ")(";
  // The widths of the parts add up to T.Width, for example 2, 1 and 1 for four elements. Depth is
  // lowered once more to limit the text for wide vectors, and stays at zero instead of wrapping.
  for (unsigned Left = T.Width; Left;) {
    const unsigned Width = Left >= 2 && chance(30) ? 2 : 1;
    Result += expression({T.Element, Width}, Depth ? Depth - 1 : 0);
    Left -= Width;
    Result += Left ? ", " : ")";
  }
  return Result;
}

std::string ExpressionWriter::call(Type T, unsigned Depth) {
  // Helpers holds the functions that are already complete, so a helper can call earlier ones but
  // not itself.
  for (const Helper &H : Helpers)
    if (H.Result == T && chance(70)) {
      std::string Result = H.Name + "(";
      for (const Type &Parameter : H.Parameters)
        Result += (&Parameter == H.Parameters.data() ? "" : ", ") +
                  expression(Parameter, Depth);
      return Result + ")";
    }
  return expression(T, Depth);
}

std::string ExpressionWriter::load(Type T) {
  const Type From = {pickMemoryType().Element, T.Width};
  // The output is used in the body alone. Sixteen uints exceed its eight words, and the start
  // range in memory() would wrap below zero.
  if (!InBody || T.Element->IsFloat || T.Width == 16)
    return leaf(T);
  return "convert_" + T.name() + "(" +
         (T.Width == 1
              ? memory(From)
              : "vload" + std::to_string(T.Width) + "(" + memory(From) + ")") +
         ")";
}

/// Returns a comparison result, converted to another type.
std::string ExpressionWriter::mask(Type T, unsigned Depth) {
  const Type From = {&Scalars[pick(NumIntegers)], T.Width},
             Unsigned = {findScalar(From.Element->Unsigned), T.Width};
  // A scalar comparison gives 0 or 1, a vector one 0 or -1 per element. Subtracting the scalar
  // from 0 makes both all zeros or all ones, so that true is 255 for uchar.
  const std::string Compare =
      "(" + expression(From, Depth) + " < " + expression(From, Depth) + ")";
  return T.Width == 1
             ? "(" + T.name() + ")(" + Unsigned.name() + ")(0 - " + Compare +
                   ")"
             : "convert_" + T.name() + "(as_" + Unsigned.name() + Compare + ")";
}

/// Permutes the low bytes of an integer, usually as a byte swap.
std::string ExpressionWriter::joinBytes(Type T) {
  const Scalar &Unsigned = *findScalar(T.Element->Unsigned);
  const std::string From = leaf({&Unsigned, 1}),
                    Cast = "(" + std::string(Unsigned.Name) + ")";
  const unsigned Count = 1 + pick(T.Element->Bits / 8);
  const bool IsReversed = chance(70);
  std::string Result = "(" + T.name() + ")(";
  for (unsigned To = 0; To != Count; ++To) {
    // With Count 4, the reversed order moves bytes 3, 2, 1 and 0 to positions 0 to 3, which swaps
    // a whole uint. A smaller Count leaves the upper bytes zero.
    const unsigned Byte = IsReversed ? Count - 1 - To : pick(Count);
    Result += (To ? " | " : "") + Cast + "(" + From + " >> " +
              std::to_string(8 * Byte) + " & 255) << " + std::to_string(8 * To);
  }
  return Result + ")";
}

std::string ExpressionWriter::punned(Type T) {
  std::vector<const Variable *> Larger;
  for (const Variable &V : Variables)
    if (!V.IsArray && !V.Ty.Element->IsFloat &&
        V.Ty.Element->Bits * V.Ty.Width >= T.Element->Bits)
      Larger.push_back(&V);
  if (Larger.empty() || T.Width > 1 || T.Element->IsFloat)
    return "";
  const Variable &V = *Larger[pick(Larger.size())];
  // The result can also be assigned to. A uint4 seen as short has 128 / 16 = 8 parts. Bits *
  // Width, unlike bits(), leaves out the padding of three-element vectors.
  return "((" + T.name() + " *)&" + V.Name + ")" +
         index(V.Ty.Element->Bits * V.Ty.Width / T.Element->Bits, 0);
}

std::string ExpressionWriter::rareForm(Type T, unsigned Depth) {
  // A form that can't be used falls through to the code below: floating-point types then get a
  // leaf, other vectors a mask and other scalars a bit field.
  const unsigned Form = pick(5);
  const std::string Part = Form == 4 && !OnlyLiterals ? punned(T) : "";
  if (!Part.empty())
    return Part;
  // leaf() returns literals while the flag is set. Testing the flag first keeps a nested call from
  // clearing it early.
  if (!Form && !OnlyLiterals) {
    // Computed when the program is compiled.
    OnlyLiterals = true;
    const std::string Result = expression(T, Depth + 1);
    OnlyLiterals = false;
    return Result;
  }
  if (T.Element->IsFloat)
    return leaf(T);
  if (Form == 1 || T.Width > 1)
    return mask(T, Depth);
  if (Form == 2)
    return joinBytes(T);
  // A bit field of an element.
  static const unsigned Widths[] = {2, 4, 8};
  const Type From = {&Scalars[pick(NumIntegers)], Widths[pick(3)]};
  // The shift is less than the element's width, and the mask has one to seven bits: from (2 << 0)
  // - 1 = 1 to (2 << 6) - 1 = 127.
  return "(" + T.name() + ")((" + expression(From, Depth) + ")" +
         swizzle(From.Width, 1) + " >> " +
         std::to_string(pick(From.Element->Bits)) + " & " +
         std::to_string((2 << pick(7)) - 1) + ")";
}

// Depth is lowered before the operands are built, and at zero leaf() takes over. The builders
// return literals, casts or postfix expressions, so a caller can put a cast or an operator before
// the string without changing its grouping.
std::string ExpressionWriter::expression(Type T, unsigned Depth) {
  if (!Depth)
    return leaf(T);
  --Depth;
  if (HasRareForms && chance(15))
    return rareForm(T, Depth);
  switch (pick(13)) {
  case 0:
    return leaf(T);
  case 1: {
    // For vectors, ?: selects each element separately.
    const std::string A = expression(T, Depth), B = expression(T, Depth);
    static const char *const Compares[] = {" < ", " == ", " >= ", " != "};
    return (T.Width == 1 ? "(" + T.name() + ")(" : "(") + A +
           Compares[pick(4)] + B + " ? " + expression(T, Depth) + " : " +
           expression(T, Depth) + ")";
  }
  case 2:
    return convert(T, Depth);
  case 3:
    return reinterpret(T, Depth);
  case 4:
  case 5:
    return compose(T, Depth);
  case 6:
    return call(T, Depth);
  case 7:
    return T.Element->IsFloat ? floating(T, Depth) : builtin(T, Depth);
  case 8:
    return load(T);
  default:
    return T.Element->IsFloat ? floating(T, Depth) : arithmetic(T, Depth);
  }
}
