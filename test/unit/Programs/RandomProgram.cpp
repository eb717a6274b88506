//===- RandomProgram.cpp - OpenCL C functions with no purpose -------------===//

#include "RandomProgram.h"
#include <random>
#include <vector>

namespace {

struct Scalar {
  const char *Name, *Unsigned;
  unsigned Bits;
  bool IsSigned, IsFloat;
};

const Scalar Scalars[] = {
    {"char", "uchar", 8, true, false},
    {"uchar", "uchar", 8, false, false},
    {"short", "ushort", 16, true, false},
    {"ushort", "ushort", 16, false, false},
    {"int", "uint", 32, true, false},
    {"uint", "uint", 32, false, false},
    {"long", "ulong", 64, true, false},
    {"ulong", "ulong", 64, false, false},
    {"float", "uint", 32, true, true},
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

class Writer {
public:
  explicit Writer(uint64_t Seed) : Random(Seed) {}
  std::string write();

private:
  unsigned pick(unsigned Count) { return Random() % Count; }
  bool chance(unsigned Percent) { return pick(100) < Percent; }
  Type pickType();

  std::string literal(const Scalar &S);
  std::string leaf(Type T);
  std::string expression(Type T, unsigned Depth);
  std::string arithmetic(Type T, unsigned Depth);
  std::string floating(Type T, unsigned Depth);
  std::string builtin(Type T, unsigned Depth);
  std::string reinterpret(Type T, unsigned Depth);
  std::string compose(Type T, unsigned Depth);
  std::string condition(unsigned Depth);
  std::string call(Type T, unsigned Depth);
  std::string swizzle(unsigned From, unsigned Count);
  std::string index(unsigned Count, unsigned Depth);

  void declare(const std::string &Indent);
  void statement(const std::string &Indent, unsigned Depth);
  void helper(unsigned Number);

  std::mt19937_64 Random;
  std::string Text;
  std::vector<Variable> Variables;
  std::vector<Helper> Helpers;
  unsigned NumNames = 0;
};

} // namespace

Type Writer::pickType() {
  static const unsigned Widths[] = {1, 1, 1, 2, 2, 3, 4, 4, 4, 8, 16};
  Type T = {&Scalars[pick(std::size(Scalars))],
            Widths[pick(std::size(Widths))]};
  // Sixteen long integers fill half of all registers.
  if (T.bits() > 512)
    T.Width = 4;
  return T;
}

std::string Writer::literal(const Scalar &S) {
  if (S.IsFloat)
    return std::to_string(pick(64)) + ".0f";
  const uint64_t Value = chance(50) ? pick(10) : Random() >> pick(64);
  return "(" + std::string(S.Name) + ")" + std::to_string(Value) + "UL";
}

std::string Writer::leaf(Type T) {
  std::vector<const Variable *> Fitting;
  for (const Variable &V : Variables)
    if (V.Ty == T)
      Fitting.push_back(&V);
  if (!Fitting.empty() && chance(80)) {
    const Variable &V = *Fitting[pick(Fitting.size())];
    return V.IsArray ? V.Name + "[" + condition(0) + " & 3]" : V.Name;
  }
  if (T.Width == 1) {
    if (chance(40))
      return literal(*T.Element);
    const std::string Word = "in[" + std::to_string(pick(8)) + "]";
    return T.Element->IsFloat ? "(float)(" + Word + " & 0xFFFF)"
                              : "(" + T.name() + ")" + Word;
  }
  return "(" + T.name() + ")(" + leaf({T.Element, 1}) + ")";
}

/// An integer of any kind that fits in 32 bits.
std::string Writer::condition(unsigned Depth) {
  return "(uint)(" + expression({&Scalars[pick(6)], 1}, Depth) + ")";
}

/// A place below \p Count that only the running program knows.
std::string Writer::index(unsigned Count, unsigned Depth) {
  return "[" + condition(Depth) + " % " + std::to_string(Count) + "]";
}

std::string Writer::swizzle(unsigned From, unsigned Count) {
  std::string Result = ".s";
  for (unsigned I = 0; I != Count; ++I)
    Result += "0123456789abcdef"[pick(From)];
  return Result;
}

/// Integers wrap around, shifts stay below the width and divisors above zero.
std::string Writer::arithmetic(Type T, unsigned Depth) {
  const std::string A = expression(T, Depth), B = expression(T, Depth);
  const std::string Name = T.name(),
                    Cast = T.Width == 1 ? "(" + Name + ")" : "";
  const std::string Mask =
      "(" + Name + ")" + std::to_string(T.Element->Bits - 1);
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

/// Whole numbers, so that no operation rounds to a denormal number.
std::string Writer::floating(Type T, unsigned Depth) {
  const std::string A = expression(T, Depth);
  static const char *const Forms[] = {" + ", " - "};
  switch (pick(5)) {
  case 0:
    return "(" + A + " * " + literal(*T.Element) + ")";
  case 1:
    return "fmin(" + A + ", " + expression(T, Depth) + ")";
  case 2:
    return "fabs(" + A + ")";
  default:
    return "(" + A + Forms[pick(2)] + expression(T, Depth) + ")";
  }
}

std::string Writer::builtin(Type T, unsigned Depth) {
  static const struct {
    const char *Name;
    unsigned Arguments;
  } Functions[] = {{"min", 2},       {"max", 2},     {"rotate", 2},
                   {"mul_hi", 2},    {"hadd", 2},    {"rhadd", 2},
                   {"add_sat", 2},   {"sub_sat", 2}, {"popcount", 1},
                   {"bitselect", 3}, {"clz", 1}};
  const auto &F = Functions[pick(std::size(Functions))];
  std::string Result = std::string(F.Name) + "(";
  for (unsigned I = 0; I != F.Arguments; ++I)
    Result += (I ? ", (" : "(") + T.name() + ")" + expression(T, Depth);
  return Result + ")";
}

std::string Writer::reinterpret(Type T, unsigned Depth) {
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

std::string Writer::compose(Type T, unsigned Depth) {
  if (T.Width == 1)
    for (const Variable &V : Variables)
      if (V.Ty.Element == T.Element && V.Ty.Width > 1 && !V.IsArray &&
          chance(50))
        return V.Name + index(V.Ty.Width, 0);
  if (chance(50)) {
    static const unsigned Widths[] = {2, 3, 4, 8};
    const unsigned From = Widths[pick(4)];
    return "((" + expression({T.Element, From}, Depth) + ")" +
           swizzle(From, T.Width) + ")";
  }
  if (T.Width == 1)
    return expression(T, Depth);
  std::string Result = "(" + T.name() + ")(";
  for (unsigned Left = T.Width; Left;) {
    const unsigned Width = Left >= 2 && chance(30) ? 2 : 1;
    Result += expression({T.Element, Width}, Depth ? Depth - 1 : 0);
    Left -= Width;
    Result += Left ? ", " : ")";
  }
  return Result;
}

std::string Writer::call(Type T, unsigned Depth) {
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

std::string Writer::expression(Type T, unsigned Depth) {
  if (!Depth)
    return leaf(T);
  --Depth;
  switch (pick(12)) {
  case 0:
    return leaf(T);
  case 1: {
    // Selects each element for itself, where the operands are vectors.
    const std::string A = expression(T, Depth), B = expression(T, Depth);
    static const char *const Compares[] = {" < ", " == ", " >= ", " != "};
    return (T.Width == 1 ? "(" + T.name() + ")(" : "(") + A +
           Compares[pick(4)] + B + " ? " + expression(T, Depth) + " : " +
           expression(T, Depth) + ")";
  }
  case 2: {
    const Scalar &From = Scalars[pick(8)];
    const std::string Source = expression({&From, T.Width}, Depth);
    // Large numbers would be rounded differently in other places.
    return "convert_" + T.name() + "(" + Source +
           (T.Element->IsFloat ? " & (" + Type{&From, T.Width}.name() + ")127)"
                               : ")");
  }
  case 3:
    return reinterpret(T, Depth);
  case 4:
  case 5:
    return compose(T, Depth);
  case 6:
    return call(T, Depth);
  case 7:
    return T.Element->IsFloat ? floating(T, Depth) : builtin(T, Depth);
  default:
    return T.Element->IsFloat ? floating(T, Depth) : arithmetic(T, Depth);
  }
}

void Writer::declare(const std::string &Indent) {
  const Type T = pickType();
  const bool IsArray = T.bits() <= 128 && chance(20);
  const std::string Name = "v" + std::to_string(NumNames++);
  Text += Indent + T.name() + " " + Name;
  if (IsArray)
    Text += "[4] = {" + expression(T, 1) + ", " + expression(T, 1) + ", " +
            leaf(T) + ", " + leaf(T) + "};\n";
  else
    Text += " = " + expression(T, 2) + ";\n";
  Variables.push_back({Name, T, IsArray});
}

void Writer::statement(const std::string &Indent, unsigned Depth) {
  const size_t Visible = Variables.size();
  const auto Block = [&] {
    for (unsigned I = 0, E = 1 + pick(3); I != E; ++I)
      statement(Indent + "  ", Depth - 1);
    Text += Indent + "}";
    Variables.resize(Visible);
  };
  switch (Depth ? pick(9) : 8) {
  case 0:
    return declare(Indent);
  case 3: {
    Text += Indent + "switch (" + condition(2) + " % 5) {\n";
    for (unsigned Case = 0; Case != 4; ++Case) {
      Text += Indent + (Case ? "case " + std::to_string(Case) : "default") +
              ": {\n";
      Block();
      Text += chance(70) ? " break;\n" : "\n";
    }
    Text += Indent + "}\n";
    return;
  }
  case 1:
    Text += Indent + "if (" + condition(2) + " & 1) {\n";
    Block();
    if (chance(50)) {
      Text += " else {\n";
      Block();
    }
    Text += "\n";
    return;
  case 2: {
    const std::string Count = "n" + std::to_string(NumNames++);
    Text += Indent + "for (uint " + Count + " = 0, e" + Count + " = " +
            condition(1) + " & 7; " + Count + " != e" + Count + "; ++" + Count +
            ") {\n";
    Block();
    Text += "\n";
    return;
  }
  default: {
    const Variable V = Variables[pick(Variables.size())];
    Text += Indent + V.Name;
    if (V.IsArray)
      Text += "[" + condition(1) + " & 3]";
    if (V.Ty.Width > 1 && chance(40))
      Text += (chance(50)
                   ? index(V.Ty.Width, 1)
                   : std::string(".s") + "0123456789abcdef"[pick(V.Ty.Width)]) +
              " = " + expression({V.Ty.Element, 1}, 2) + ";\n";
    else
      Text += " = " + expression(V.Ty, 3) + ";\n";
  }
  }
}

/// A function of its own that is really called.
void Writer::helper(unsigned Number) {
  Helper H = {"f" + std::to_string(Number), pickType(), {}};
  Text += "__attribute__((noinline)) " + H.Result.name() + " " + H.Name + "(";
  for (unsigned I = 0, E = 1 + pick(3); I != E; ++I) {
    const Type T = pickType();
    const std::string Name = "a" + std::to_string(I);
    Text += (I ? ", " : "") + T.name() + " " + Name;
    H.Parameters.push_back(T);
    Variables.push_back({Name, T, false});
  }
  // Its leaves may be words of the input.
  Text += ") {\n  const uint in[8] = {1, 2, 3, 4, 5, 6, 7, 8};\n  return " +
          expression(H.Result, 3) + ";\n}\n\n";
  Variables.clear();
  Helpers.push_back(H);
}

std::string Writer::write() {
  for (unsigned I = 0, E = pick(3); I != E; ++I)
    helper(I);
  Text += "void body(global const uint *in, global uint *out) {\n";
  for (unsigned I = 0; I != 5; ++I)
    declare("  ");
  for (unsigned I = 0; I != 6; ++I)
    statement("  ", 2);
  Text += "  uint h = 0;\n";
  unsigned Word = 0;
  for (const Variable &V : Variables) {
    for (unsigned I = 0; I != V.Ty.Width; ++I) {
      std::string Element = V.Name + (V.IsArray ? "[2]" : "");
      if (V.Ty.Width > 1)
        Element += std::string(".s") + "0123456789abcdef"[I];
      Text += "  h = h * 31 + " +
              (V.Ty.Element->IsFloat ? "as_uint(" + Element + ")"
               : V.Ty.Element->Bits == 64
                   ? "(uint)" + Element + " + (uint)(" + Element + " >> 32)"
                   : "(uint)" + Element) +
              ";\n";
    }
    Text += "  out[" + std::to_string(Word++ % 8) + "] = h;\n";
  }
  return Text + "}\n";
}

std::string writeRandomProgram(uint64_t Seed) { return Writer(Seed).write(); }
