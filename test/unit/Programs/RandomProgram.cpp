//===- RandomProgram.cpp - Generate random OpenCL C programs --------------===//

#include "RandomProgram.h"
#include "RandomExpressions.h"

namespace {

struct Record {
  std::string Name;
  std::vector<Variable> Members;
};

/// The context of a statement.
struct Scope {
  std::string Indent;
  unsigned Depth; ///< The number of further nested blocks that are allowed.
  // Used by leave(): a break inside a switch would leave the switch and not the loop.
  bool InLoop = false, InCase = false;
  const Type *Result =
      nullptr; ///< The function's result, if it can return here.
};

// Appends declarations and functions to Text in order. Variables and RecordVariables mirror what
// is in scope at the end of Text: entries are added once their declaration is written, block()
// truncates the lists, and the functions before the body clear them. Helpers and RecordHelpers
// keep the finished functions. This state isn't reset, so one object writes one program.
class ProgramWriter : ExpressionWriter {
public:
  using ExpressionWriter::ExpressionWriter;
  std::string write();

private:
  void record();
  void helper();
  void recordHelper();

  void declare(const Scope &At);
  void declareRecord(const Scope &At);
  void addMembers(const std::string &Of, const Record &R);
  void statement(const Scope &At);
  void block(Scope At);
  void branch(const Scope &At);
  void choose(const Scope &At);
  void loop(const Scope &At);
  void leave(const Scope &At);
  void change(const Scope &At);
  void assign(const Scope &At);
  void store(const Scope &At);
  void pointers(const Scope &At);
  void list(const Scope &At);
  void otherKernel();
  void hash();

  // One counter serves all prefixes, so generated names can't hide each other.
  std::string name(char First) { return First + std::to_string(NumNames++); }
  const Record &pickRecord() { return Records[pick(Records.size())]; }

  std::string Text;
  std::vector<Record> Records;
  std::vector<std::pair<std::string, const Record *>> RecordVariables,
      RecordHelpers;
  unsigned NumNames = 0;
};

} // namespace

//===----------------------------------------------------------------------===//
// Declarations
//===----------------------------------------------------------------------===//

void ProgramWriter::declare(const Scope &At) {
  const Type T = pickType();
  const bool IsArray = T.bits() <= 128 && chance(20);
  const std::string Name = name('v');
  Text += At.Indent + T.name() + " " + Name;
  if (IsArray)
    Text += "[4] = {" + expression(T, 1) + ", " + expression(T, 1) + ", " +
            leaf(T) + ", " + leaf(T) + "};\n";
  else
    Text += " = " + expression(T, 2) + ";\n";
  // Added after the text is written, so that the initialiser can't read the variable itself.
  Variables.push_back({Name, T, IsArray});
}

// Makes each member an ordinary variable, such as r5.m2 or p->m2, so that expressions and
// assignments need no special case for structures.
void ProgramWriter::addMembers(const std::string &Of, const Record &R) {
  for (const Variable &Member : R.Members)
    Variables.push_back({Of + Member.Name, Member.Ty, Member.IsArray});
}

void ProgramWriter::declareRecord(const Scope &At) {
  const Record &R = pickRecord();
  const std::string Name = name('r');
  Text += At.Indent + R.Name + " " + Name + " = {";
  for (const Variable &Member : R.Members)
    Text += (Member.IsArray ? "{" + leaf(Member.Ty) + "}"
                            : expression(Member.Ty, 1)) +
            ", ";
  Text += "};\n";
  addMembers(Name + ".", R);
  RecordVariables.push_back({Name, &R});
}

void ProgramWriter::record() {
  Record R = {name('R'), {}};
  Text += "typedef struct {\n";
  for (unsigned I = 0, E = 1 + pick(4); I != E; ++I) {
    const Type T = pickType();
    const bool IsArray = T.bits() <= 64 && chance(30);
    R.Members.push_back({name('m'), T, IsArray});
    Text += "  " + T.name() + " " + R.Members.back().Name +
            (IsArray ? "[4];\n" : ";\n");
  }
  Text += "} " + R.Name + ";\n\n";
  Records.push_back(R);
}

//===----------------------------------------------------------------------===//
// Statements
//===----------------------------------------------------------------------===//

void ProgramWriter::block(Scope At) {
  // Declarations inside the block end with it, so the lists are cut back to these sizes
  // afterwards. Depth must not be zero on entry, or the decrement below would wrap; statement()
  // picks blocks at a nonzero Depth.
  const size_t Visible = Variables.size(), Whole = RecordVariables.size();
  Text += "{\n";
  const std::string End = At.Indent + "}";
  At.Indent += "  ";
  --At.Depth;
  for (unsigned I = 0, E = 1 + pick(3); I != E; ++I)
    statement(At);
  Text += End;
  Variables.resize(Visible);
  RecordVariables.resize(Whole);
}

void ProgramWriter::branch(const Scope &At) {
  Text += At.Indent + "if (" + condition(2) + " & 1";
  if (chance(20))
    Text += (chance(50) ? " && " : " || ") + condition(1) + " & 2";
  Text += ") ";
  block(At);
  if (chance(50)) {
    Text += " else ";
    block(At);
  }
  Text += "\n";
}

void ProgramWriter::choose(const Scope &At) {
  Scope Inside = At;
  Inside.InCase = true;
  Text += At.Indent + "switch (" + condition(2) + " % 5) {\n";
  // The switch value is 0 to 4 and the labels are default, 1, 2 and 3, so 0 and 4 reach default.
  // Written first, default can also fall through to case 1.
  for (unsigned Case = 0; Case != 4; ++Case) {
    Text +=
        At.Indent + (Case ? "case " + std::to_string(Case) : "default") + ": ";
    block(Inside);
    Text += chance(70) ? " break;\n" : "\n";
  }
  Text += At.Indent + "}\n";
}

void ProgramWriter::loop(const Scope &At) {
  // The counter and its end aren't added to Variables, so the body can't change them and the loop
  // terminates. The limit is 0 to 7.
  const std::string Count = name('n'), End = "e" + Count;
  const std::string Limit = condition(1) + " & 7";
  Scope Inside = At;
  Inside.InLoop = true;
  // A break in the body now belongs to this loop, even if a switch surrounds it.
  Inside.InCase = false;
  if (chance(70)) {
    Text += At.Indent + "for (uint " + Count + " = 0, " + End + " = " + Limit +
            "; " + Count + " != " + End + "; ++" + Count + ") ";
    block(Inside);
    Text += "\n";
    return;
  }
  Text +=
      At.Indent + "uint " + Count + " = " + Limit + ";\n" + At.Indent + "do ";
  block(Inside);
  // The test follows the body, so a limit of 2 allows at most three runs: the counter is 2, 1 and
  // 0 when tested. The condition is drawn after block() has dropped the inner variables, which are
  // out of scope in the while clause.
  Text += " while (" + Count + "-- && " + condition(1) + " & 3);\n";
}

// Jumps under a condition, so that the statements after it can still run. A return needs
// At.Result, which helper() sets. Without a result or a loop to leave, this becomes an assignment.
void ProgramWriter::leave(const Scope &At) {
  std::string How;
  if (At.Result && chance(40))
    How = "return " + expression(*At.Result, 1);
  else if (At.InLoop)
    How = !At.InCase && chance(50) ? "break" : "continue";
  else
    return assign(At);
  Text += At.Indent + "if (" + condition(1) + " & 1)\n" + At.Indent + "  " +
          How + ";\n";
}

/// Passes a structure to its function, or modifies local memory atomically.
void ProgramWriter::change(const Scope &At) {
  // Passes the same variable by value and by address, then overwrites it with the result. A
  // function fits if it was written for the same entry of Records.
  for (const auto &[Name, R] : RecordVariables)
    for (const auto &[Function, Parameter] : RecordHelpers)
      if (R == Parameter && chance(50)) {
        Text += At.Indent + Name + " = " + Function + "(" + Name + ", &" +
                Name + ", " + condition(1) + ");\n";
        return;
      }
  if (!InBody)
    return assign(At);
  static const char *const Operations[] = {"add", "sub", "xchg", "min",
                                           "max", "and", "or",   "xor"};
  const std::string Name = name('v');
  // mine has at least four elements, so & 3 is in range for each program; with rare forms, % MINE
  // reaches all of them. The new variable receives the old value that the atomic function returns.
  Text += At.Indent + "uint " + Name + " = atomic_" + Operations[pick(8)] +
          "(&mine[" + condition(1) + (HasRareForms ? " % MINE], " : " & 3], ") +
          condition(1) + ");\n";
  Variables.push_back({Name, getType("uint"), false});
}

void ProgramWriter::assign(const Scope &At) {
  static const char *const Integers[] = {"uchar", "short", "uint", "long"};
  if (HasRareForms && chance(10)) {
    const Type T = getType(Integers[pick(4)]);
    const std::string Part = punned(T);
    if (!Part.empty()) {
      Text += At.Indent + Part + " = " + expression(T, 2) + ";\n";
      return;
    }
  }
  // Variables must not be empty, as pick(0) would divide by zero. Each function therefore adds a
  // parameter or another variable before its first statement.
  const Variable V = Variables[pick(Variables.size())];
  Text += At.Indent + V.Name;
  if (V.IsArray)
    Text += "[" + condition(1) + " & 3]";
  if (V.Ty.Width == 1 || chance(60)) {
    Text += " = " + expression(V.Ty, 3) + ";\n";
    return;
  }
  Text +=
      (chance(50) ? index(V.Ty.Width, 1)
                  : std::string(".s") + "0123456789abcdef"[pick(V.Ty.Width)]) +
      " = " + expression({V.Ty.Element, 1}, 2) + ";\n";
}

/// Stores to the output, which expressions can read.
void ProgramWriter::store(const Scope &At) {
  if (!InBody)
    return assign(At);
  const Type T = pickMemoryType();
  const std::string Value = expression(T, 2);
  // vstore takes the value first, then the offset and pointer that memory() returns together.
  Text += At.Indent +
          (T.Width == 1 ? memory(T) + " = " + Value
                        : "vstore" + std::to_string(T.Width) + "(" + Value +
                              ", " + memory(T) + ")") +
          ";\n";
}

/// Declares an array of pointers to variables, which a null pointer terminates.
void ProgramWriter::pointers(const Scope &At) {
  std::vector<const Variable *> Same;
  const Variable &First = Variables[pick(Variables.size())];
  // First just sets the type. It may itself be an array, which is left out here, so Same can end
  // up empty.
  for (const Variable &V : Variables)
    if (V.Ty == First.Ty && !V.IsArray)
      Same.push_back(&V);
  if (Same.empty())
    return assign(At);
  const Type T = First.Ty;
  const std::string Name = name('q'), Count = name('n');
  Text += At.Indent + T.name() + " *" + Name + "[4] = {";
  for (unsigned I = 0; I != 3; ++I)
    Text += "&" + Same[pick(Same.size())]->Name + ", ";
  Text += "0};\n" + At.Indent + "for (uint " + Count + " = 0; " + Name + "[" +
          Count + "]; ++" + Count + ")\n" + At.Indent + "  *" + Name + "[" +
          Count + "] = " + expression(T, 2) + ";\n";
  // The index is taken % 3 so that it reaches the three real pointers and not the null. Later code
  // treats this as one more variable, which aliases the others.
  Variables.push_back(
      {"(*" + Name + "[in[" + std::to_string(pick(8)) + "] % 3])", T, false});
}

/// Declares and traverses a linked list.
void ProgramWriter::list(const Scope &At) {
  // The list has one or two nodes, depending on a random bit. The last node is declared first,
  // because the other one's initialiser takes its address. The Node type exists in programs with
  // rare forms.
  const std::string Last = name('l'), First = name('l'), P = name('p');
  Text += At.Indent + "Node " + Last + " = {0, " + condition(1) + "}, " +
          First + " = {" + condition(1) + " & 1 ? &" + Last + " : 0, " +
          condition(1) + "};\n" + At.Indent + "for (Node *" + P + " = &" +
          First + "; " + P + "; " + P + " = " + P + "->next)\n" + At.Indent +
          "  " + P + "->value += " + condition(1) + ";\n";
  for (const std::string &Node : {Last, First})
    Variables.push_back({Node + ".value", getType("uint"), false});
}

void ProgramWriter::statement(const Scope &At) {
  if (HasRareForms && At.Depth && chance(12))
    return chance(70) ? pointers(At) : list(At);
  // At depth zero, 7 + pick(7) gives 7 to 13, which skips the statements with blocks, so nesting
  // ends. Numbers without a case, such as 5 or 10, make assignments more frequent.
  switch (At.Depth ? pick(14) : 7 + pick(7)) {
  case 0:
    return declare(At);
  case 1:
    return branch(At);
  case 2:
    return loop(At);
  case 3:
    return choose(At);
  case 4:
    return declareRecord(At);
  case 7:
    return leave(At);
  case 8:
    return change(At);
  case 9:
    return store(At);
  default:
    return assign(At);
  }
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

/// Declares the input in functions that don't have it as a parameter.
static const char HelperInput[] =
    "  const uint in[8] = {1, 2, 3, 4, 5, 6, 7, 8};\n";

void ProgramWriter::helper() {
  Helper H = {name('f'), pickType(), {}};
  Text += "__attribute__((noinline)) " + H.Result.name() + " " + H.Name + "(";
  for (unsigned I = 0, E = 1 + pick(3); I != E; ++I) {
    const Type T = pickType();
    const std::string Name = "a" + std::to_string(I);
    Text += (I ? ", " : "") + T.name() + " " + Name;
    H.Parameters.push_back(T);
    Variables.push_back({Name, T, false});
  }
  Text += std::string(") {\n") + HelperInput;
  for (unsigned I = pick(4); I; --I)
    statement({"  ", 1, false, false, &H.Result});
  Text += "  return " + expression(H.Result, 3) + ";\n}\n\n";
  // The parameters go out of scope here. H is registered after its body is written, so that the
  // function can't call itself.
  Variables.clear();
  RecordVariables.clear();
  Helpers.push_back(H);
}

/// Declares a function with a structure by value and by address.
void ProgramWriter::recordHelper() {
  const Record &R = pickRecord();
  const std::string Name = name('g');
  Text += "__attribute__((noinline)) " + R.Name + " " + Name + "(" + R.Name +
          " a, " + R.Name + " *p, uint x) {\n" + HelperInput;
  addMembers("a.", R);
  addMembers("p->", R);
  Variables.push_back({"x", getType("uint"), false});
  // This scope has no Result, since a structure isn't a Type, so leave() adds no return.
  for (unsigned I = 1 + pick(4); I; --I)
    statement({"  ", 1});
  Text += "  if (x & 1)\n    return *p;\n  return a;\n}\n\n";
  Variables.clear();
  RecordVariables.clear();
  RecordHelpers.push_back({Name, &R});
}

/// Hashes all variables to the output. The sign of zero is ignored, since it
/// isn't defined.
void ProgramWriter::hash() {
  Text += "  uint h = 0;\n"
          "  for (uint i = 0; i != 8; ++i)\n    h = h * 31 + out[i];\n";
  unsigned Word = 0;
  for (const Variable &V : Variables) {
    for (unsigned I = 0; I != V.Ty.Width; ++I) {
      std::string Element = V.Name + (V.IsArray ? "[2]" : "");
      if (V.Ty.Width > 1)
        Element += std::string(".s") + "0123456789abcdef"[I];
      const std::string Bits =
          "as_" + std::string(V.Ty.Element->Unsigned) + "(" + Element + ")";
      // A zero of either sign gives 1. A 64-bit element adds its halves, so 0x100000002 gives 2 +
      // 1 = 3. The floating-point form needs its parentheses, as ?: binds less tightly than +.
      Text += "  h = h * 31 + " +
              (V.Ty.Element->IsFloat
                   ? "(fabs(" + Element + ") > 0 ? " + Bits + " : 1)"
               : V.Ty.Element->Bits == 64
                   ? "(uint)" + Element + " + (uint)(" + Element + " >> 32)"
                   : "(uint)" + Element) +
              ";\n";
    }
    // h keeps accumulating, so when a ninth variable overwrites out[0], the new value still
    // depends on the earlier ones.
    Text += "  out[" + std::to_string(Word++ % 8) + "] = h;\n";
  }
}

/// Declares a second kernel, which uses the same functions and constants.
void ProgramWriter::otherKernel() {
  // Written while InBody is false, so its statements don't use table, mine or out. The
  // declarations come before the statements to give assign() variables to choose from.
  Text += "kernel void other(global uint *out, global const uint *in) {\n"
          "  local uint space[" +
          std::to_string(1 + pick(2000)) + "];\n  space[in[0]] = in[1];\n";
  for (unsigned I = 0; I != 3; ++I)
    declare({"  ", 2});
  for (unsigned I = 0; I != 2; ++I)
    statement({"  ", 2});
  hash();
  // Added after hash(), which may overwrite out[7].
  Text += "  out[7] += space[in[2]];\n}\n\n";
  Variables.clear();
  RecordVariables.clear();
}

// Writes types, then helpers, then kernels, since C needs declarations before use; each step draws
// on the lists that the earlier ones filled.
std::string ProgramWriter::write() {
  Text = "#pragma OPENCL EXTENSION cl_khr_fp16 : enable\n"
         "constant uint words[8] = {3, 0, 77, 0x80000000, 1, 255, 4097, "
         "0xFFFFFFFF};\n\n";
  // MINE is 4 to 103. It must not be less than 4, because mine is also indexed with & 3.
  if (HasRareForms)
    Text += "#define MINE " + std::to_string(4 + pick(100)) +
            "\ntypedef struct Node {\n  struct Node *next;\n  uint value;\n} "
            "Node;\n\n";
  // The capacity has to cover the calls of record() below, at most two.
  Records.reserve(2); // RecordVariables contains pointers to them.
  record();
  if (chance(50))
    record();
  for (unsigned I = pick(3); I; --I)
    helper();
  if (chance(50))
    recordHelper();
  if (HasRareForms && chance(30))
    otherKernel();
  // Both loops set each element of mine once: adding 4 modulo MINE rotates the positions without
  // skipping any.
  Text += HasRareForms ? "BODY {\n  for (uint i = 0; i != MINE; ++i)\n"
                         "    mine[(i + 4) % MINE] = in[i % 8];\n"
                       : "BODY {\n  for (uint i = 0; i != 4; ++i)\n"
                         "    mine[i] = in[i + 3];\n";
  // mine is registered as an array of four even if MINE is larger, as array variables are indexed
  // with & 3.
  Variables = {{"mine", getType("uint"), true},
               {"size", getType("uint"), false},
               {"wide", getType("long"), false}};
  // Set after the other functions are written; from here on, the text may use table, out and the
  // atomic functions.
  InBody = true;
  for (unsigned I = 0; I != 5; ++I)
    declare({"  ", 2});
  for (unsigned I = 0; I != 6; ++I)
    statement({"  ", 2});
  hash();
  return Text + "}\n";
}

// The seed starts the generator, and its parity enables the rare forms. Adding or reordering a
// pick changes the programs of existing seeds.
std::string writeRandomProgram(uint64_t Seed) {
  return ProgramWriter(Seed).write();
}
