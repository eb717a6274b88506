/*
 * Builds a random shader from a seed in two forms that have to agree: LLVM IR text, and the values
 * that it should compute. The constructor draws a tree of statements over 32-bit variables, plus
 * up to two functions. Interpreter then walks this tree for one lane, and Writer walks it to emit
 * instructions in SSA form. Each kind of statement therefore has a case in both walkers, and a
 * change to one needs a matching change in the other. Both use the slot number 4 * location +
 * component for inputs and outputs.
 */
#include "RandomShader.h"
#include <cstring>

//===----------------------------------------------------------------------===//
// Statements
//===----------------------------------------------------------------------===//

namespace {
// One computation in both forms. Text may hold several instructions, with the later lines indented
// by hand and temporaries such as $R.b. As $R becomes a new name for each use, a temporary like
// %v7.b can't clash with another. The final value must end up in $R itself.
struct BinaryOperation {
  const char *Text; ///< $A, $B and $R stand for operands and result
  uint32_t (*Compute)(uint32_t, uint32_t);
};
} // namespace

// Floats are small integers, for which each order of operations is exact.
static const BinaryOperation Operations[] = {
    {"$R = add i32 $A, $B", [](uint32_t A, uint32_t B) { return A + B; }},
    {"$R = sub i32 $A, $B", [](uint32_t A, uint32_t B) { return A - B; }},
    {"$R = mul i32 $A, $B", [](uint32_t A, uint32_t B) { return A * B; }},
    {"$R = and i32 $A, $B", [](uint32_t A, uint32_t B) { return A & B; }},
    {"$R = or i32 $A, $B", [](uint32_t A, uint32_t B) { return A | B; }},
    {"$R = xor i32 $A, $B", [](uint32_t A, uint32_t B) { return A ^ B; }},
    {"$R.b = and i32 $B, 31\n  $R = shl i32 $A, $R.b",
     [](uint32_t A, uint32_t B) { return A << (B & 31); }},
    {"$R.b = and i32 $B, 31\n  $R = lshr i32 $A, $R.b",
     [](uint32_t A, uint32_t B) { return A >> (B & 31); }},
    {"$R.c = icmp slt i32 $A, $B\n  $R = select i1 $R.c, i32 $A, i32 $B",
     [](uint32_t A, uint32_t B) { return int(A) < int(B) ? A : B; }},
    {"$R.a = and i32 $A, 2047\n  $R.b = and i32 $B, 2047\n"
     "  $R.x = uitofp i32 $R.a to float\n  $R.y = uitofp i32 $R.b to float\n"
     "  $R.z = fmul float $R.x, $R.y\n  $R.w = fadd float $R.z, $R.x\n"
     "  $R = fptoui float $R.w to i32",
     [](uint32_t A, uint32_t B) { return (A & 2047) * ((B & 2047) + 1); }},
};
// Bounds the pick in makeStatement, so a new table entry is drawn at once, but also changes what
// existing seeds produce. The shifts mask B to 31 because a shift by 32 or more is undefined in
// C++ and poison in LLVM. The float entry reaches at most 2047 * 2047 + 2047 = 4192256, below the
// 2^24 up to which a float holds each integer.
constexpr unsigned NumOperations = sizeof Operations / sizeof *Operations;

// Multiples of 4 take the number of their stage, with Which as the index, so the stages must count
// from 0 to 2. Seed 8 with stage 1 gives 9; seed 9 gives 15 for each stage.
static unsigned getLanguage(unsigned Seed, RandomShader::Stage Which) {
  constexpr unsigned GLEX = 15, DirectX[] = {8, 9, 11};
  return Seed % 4 ? GLEX : DirectX[Which];
}

// A seed reproduces its shader because the draws from Random come in a fixed sequence; adding,
// removing or moving a pick changes what seeds produce. HasArray, IsPreloaded and Language depend
// on the seed directly and use no draw: seed 6 has an array, is preloaded and has language 15.
RandomShader::RandomShader(unsigned Seed, Stage Which)
    : Seed(Seed), Which(Which), IsPixel(Which == Pixel),
      IsCompute(Which == Compute), HasArray(Seed % 3 == 0),
      IsPreloaded(Seed & 2), Language(getLanguage(Seed, Which)), Random(Seed) {
  auto Fill = [&](std::vector<Interface> &List, const char *Name,
                  unsigned Count) {
    // Braces evaluate their elements from left to right, unlike the arguments of a function call,
    // so the count is drawn before the float flag with each compiler.
    for (unsigned N = 0; N != Count; ++N)
      List.push_back({Name + std::to_string(N), 1 + pick(4), pick(2) != 0});
  };
  Fill(Inputs, "in", 1 + pick(6));
  Fill(Outputs, "out", 1 + pick(IsPixel ? 4 : 8));
  // The shift varies the magnitude of the entries, so that small numbers occur as well as large
  // ones.
  for (unsigned N = 0; N != TableSize; ++N)
    Table.push_back(Random() >> pick(32));
  // Has to come before NumVariables is set, since makeFunctions leaves it at the size for a
  // function, and before the program is drawn, since a Call needs an existing function to pick.
  makeFunctions();
  // Three shaders in four have 3 to 8 variables, the others 40. In the text, each loop then starts
  // with 40 phis for them.
  NumVariables = pick(4) ? 3 + pick(6) : 40;
  for (unsigned N = 0; N != NumVariables; ++N) {
    // Gives each variable a first value, in order, before a block can read it. The kind, target
    // and number that makeStatement drew are replaced: an Input needs a slot that exists, while a
    // Constant takes any number.
    Statement First = makeStatement(0);
    First.What = pick(4) ? Statement::Input : Statement::Constant;
    First.To = N;
    First.Number = First.What == Statement::Input ? pickSlot(Inputs) : Random();
    Program.push_back(First);
  }
  // Outputs that the shader doesn't write have undefined values.
  writeOutputs(/*All=*/true);
  // Two to five blocks of depth 2, so that If and Loop nest at most twice. Their statements are
  // appended one by one, which keeps the top level of Program flat.
  for (unsigned N = 2 + pick(4); N--;)
    for (Statement &S : makeBlock(2))
      Program.push_back(std::move(S));
  // Stores a random part of the outputs again, after the blocks. Without this, the work of blocks
  // that happen to draw no Output would rarely show in the results.
  writeOutputs(/*All=*/false);
}

/// Functions have no statements for inputs and outputs, and call no other
/// functions.
void RandomShader::makeFunctions() {
  // makeStatement reads this flag to keep calls, inputs and outputs out of the bodies. It also
  // picks operands below NumVariables, so they fit the variables that Interpreter::call and
  // writeFunction provide.
  IsInFunction = true;
  NumVariables = NumVariablesOfFunction;
  // Zero to two functions. At depth 1 they can hold an If or a Loop, but none inside another.
  for (unsigned N = pick(3); N--;)
    Functions.push_back(makeBlock(1));
  IsInFunction = false;
}

// Appends one store of a random variable for each component that exists. With All, the && stops
// early and no number is drawn for skipping; otherwise each component is skipped if pick(2) gives
// 0. Slots past NumComponents get no store and keep the zero that RandomShader::run puts there.
void RandomShader::writeOutputs(bool All) {
  for (unsigned Location = 0; Location != Outputs.size(); ++Location)
    for (unsigned C = 0; C != Outputs[Location].NumComponents; ++C) {
      if (!All && !pick(2))
        continue;
      Statement S;
      S.What = Statement::Output;
      S.A = pick(NumVariables);
      S.Number = 4 * Location + C;
      Program.push_back(S);
    }
}

// Component 1 of location 2 is slot 9; users split it again with / 4 and % 4. The list must not be
// empty. The component stays below the count of its own location, so a slot never names a
// component that is absent.
uint32_t RandomShader::pickSlot(const std::vector<Interface> &List) {
  const unsigned Location = pick(List.size());
  return 4 * Location + pick(List[Location].NumComponents);
}

// Has one to six statements, so a block is never empty. It recurses through makeStatement, which
// passes a smaller Depth for each nested body.
std::vector<Statement> RandomShader::makeBlock(unsigned Depth) {
  std::vector<Statement> Block;
  for (unsigned N = 1 + pick(6); N--;)
    Block.push_back(makeStatement(Depth));
  return Block;
}

// Draws the operands for any kind first, then the kind, then a Number that suits it. What decides
// the meaning of Number: a slot, a location, a word, a bit, a function, or raw bits for Texel.
// Choices that no branch takes, such as 13 to 19, keep the kind that a new Statement has.
Statement RandomShader::makeStatement(unsigned Depth) {
  Statement S;
  S.To = pick(NumVariables);
  S.A = pick(NumVariables);
  S.B = pick(NumVariables);
  S.Operation = pick(NumOperations);
  S.Number = Random();
  const unsigned Choice = pick(24);
  if (Choice >= 20) {
    static constexpr Statement::Kind Kinds[] = {
        Statement::TableRead, Statement::Texel, Statement::Call,
        Statement::Binary};
    S.What = Kinds[Choice - 20];
    // Functions can't call, which rules out recursion, and with no functions the modulo would
    // divide by zero. Both cases become Binary, whose operands and operation are already drawn.
    if (S.What == Statement::Call) {
      if (IsInFunction || Functions.empty())
        S.What = Statement::Binary;
      else
        S.Number %= Functions.size();
    }
  } else if (IsInFunction && Choice < 9) {
    // Inputs and outputs rely on names that only the prelude of main defines, such as %ij and
    // %outputs. Buffer reads and discards share this range of choices and are replaced along with
    // them.
    S.What = Statement::Binary;
  } else if (Choice < 3) {
    S.What = Statement::Input;
    S.Number = pickSlot(Inputs);
    // Pixel shaders keep a fixed component, because readInput converts it to a number for them.
    // For the other stages the division turns a slot into its location, 9 into 2, and variable A
    // selects the component when the shader runs.
    if (!IsPixel && !pick(4)) {
      S.What = Statement::AnyInput;
      S.Number /= 4;
    }
  } else if (Choice < 5) {
    // BufferRow takes its row from variable A and keeps a component from 0 to 3 in Number.
    // BufferWord has a fixed index below 4 * NumRows, the number of words that the buffer must
    // have.
    S.What = Choice < 4 ? Statement::BufferRow : Statement::BufferWord;
    S.Number = pick(Choice < 4 ? 4 : 4 * NumRows);
  } else if (Choice < 7) {
    S.What = Statement::Output;
    S.Number = pickSlot(Outputs);
  } else if (Choice < 8) {
    S.What = Statement::AnyOutput;
    S.Number = pick(Outputs.size());
  } else if (Choice < 9 && IsPixel) {
    S.What = Statement::Discard;
  } else if (Choice < 10 && HasArray) {
    // Reached by 9, and outside pixel shaders also by 8. Without an array, both go on to the next
    // branch and become an If where Depth allows one.
    S.What = pick(2) ? Statement::ArrayRead : Statement::ArrayWrite;
  } else if (Choice < 13 && Depth) {
    // 11 and 12 are loops, lower choices an If, for which Number is the bit of variable A to test.
    // The recursion ends because each level passes Depth - 1 and depth 0 doesn't get here.
    S.What = Choice < 11 ? Statement::If : Statement::Loop;
    S.Number = pick(32);
    S.Body = makeBlock(Depth - 1);
    if (pick(2))
      S.Else = makeBlock(Depth - 1);
  }
  return S;
}

//===----------------------------------------------------------------------===//
// Results
//===----------------------------------------------------------------------===//

constexpr uint32_t DiscardMask = 0x15;

namespace {
// Computes the expected results for one lane. Variables start at 0, just as those of Writer start
// as the literal "0". The shader, lane and buffer are held by reference and must outlive the
// object.
class Interpreter {
public:
  Interpreter(const RandomShader &Shader, RandomShader::Lane &L,
              const std::vector<uint32_t> &Buffer, unsigned NumVariables)
      : Inputs(Shader.Inputs), Outputs(Shader.Outputs), L(L), Buffer(Buffer),
        V(NumVariables), Shader(Shader) {}

  // A callee has its own variables and its own zeroed array, as writeFunction allocates an array
  // per function, but shares the lane. The arguments arrive in variables 0 and 1, and the result
  // is whatever variable 0 holds at the end, so a function needs at least two variables.
  uint32_t call(const std::vector<Statement> &Function, uint32_t A,
                uint32_t B) const {
    Interpreter Callee(Shader, L, Buffer, RandomShader::NumVariablesOfFunction);
    Callee.V[0] = A;
    Callee.V[1] = B;
    Callee.run(Function);
    return Callee.V[0];
  }

  void run(const std::vector<Statement> &Block) {
    for (const Statement &S : Block)
      run(S);
  }

private:
  void run(const Statement &S);

  const std::vector<Interface> &Inputs, &Outputs;
  RandomShader::Lane &L;
  const std::vector<uint32_t> &Buffer;
  std::vector<uint32_t> V;
  uint32_t readTexel(const Statement &S) const;

  const RandomShader &Shader;
  uint32_t Array[RandomShader::ArraySize] = {};
};
} // namespace

/// The intrinsics to read a texel. Selected by the number of a statement.
enum TexelRead : unsigned {
  // The order matters, as Number % NumTexelReads selects the kind; a new one goes before
  // NumTexelReads. Interpreter treats only WithOffsets and Gather specially, since the other kinds
  // read the very texel that A and B name.
  Fetch,
  ByLevel,
  WithOffsets,
  Gather,
  AsHalf,
  ByGradients,
  NumTexelReads
};

namespace {
/// The properties of a texel read, from the number of its statement.
struct TexelChoice {
  // Both walkers decode Number here, so they can't disagree about a read. For 0x53102, which is
  // 340226: 340226 % 6 = 2 selects WithOffsets, 56704 % 4 = 0 the component, bits 8 and 9 corner
  // 1, and the offsets are 3 - 8 = -5 and 5 - 8 = -3. Offsets range from -8 to 7.
  explicit TexelChoice(uint32_t Number)
      : How(TexelRead(Number % NumTexelReads)),
        Component(Number / NumTexelReads % 4), Corner(Number >> 8 & 3),
        OffsetX(int(Number >> 12 & 15) - 8),
        OffsetY(int(Number >> 16 & 15) - 8) {}
  TexelRead How;
  unsigned Component;
  unsigned Corner; ///< Of the four texels of a gather.
  int OffsetX, OffsetY;
};
} // namespace

// Coordinates wrap around, which the sampler has to do too. A negative offset works in unsigned
// arithmetic because Side divides 2^32: column 2 with offset -5 becomes 2^32 - 3, and that modulo
// 8 is 5. Side must be 8 to match the mask 7 and the factor 0.125 in Writer.
uint32_t Interpreter::readTexel(const Statement &S) const {
  const TexelChoice Choice(S.Number);
  unsigned X = V[S.A], Y = V[S.B];
  if (Choice.How == WithOffsets) {
    X += Choice.OffsetX;
    Y += Choice.OffsetY;
  } else if (Choice.How == Gather) {
    // A gather returns the texels below, below right, right, and the texel
    // itself.
    X += Choice.Corner == 1 || Choice.Corner == 2;
    Y += Choice.Corner < 2;
  }
  return RandomShader::getTexel(X % RandomShader::Side, Y % RandomShader::Side,
                                Choice.Component);
}

// An index from a variable can be any 32-bit number, so it is reduced by a modulo before use.
// Writer must emit the same reduction, as a urem or a mask, or the two forms diverge.
void Interpreter::run(const Statement &S) {
  switch (S.What) {
  case Statement::Binary:
    V[S.To] = Operations[S.Operation].Compute(V[S.A], V[S.B]);
    return;
  case Statement::Constant:
    V[S.To] = S.Number;
    return;
  case Statement::Input:
    V[S.To] = L.Inputs[S.Number];
    return;
  case Statement::AnyInput:
    // With Number 2, three components and A = 7, this reads slot 4 * 2 + 7 % 3 = 9.
    V[S.To] = L.Inputs[4 * S.Number + V[S.A] % Inputs[S.Number].NumComponents];
    return;
  case Statement::ArrayRead:
    V[S.To] = Array[V[S.A] % RandomShader::ArraySize];
    return;
  case Statement::ArrayWrite:
    Array[V[S.A] % RandomShader::ArraySize] = V[S.B];
    return;
  case Statement::TableRead:
    V[S.To] = Shader.Table[V[S.A] % RandomShader::TableSize];
    return;
  case Statement::Texel:
    V[S.To] = readTexel(S);
    return;
  case Statement::Call:
    V[S.To] = call(Shader.Functions[S.Number], V[S.A], V[S.B]);
    return;
  case Statement::BufferWord:
    V[S.To] = Buffer[S.Number];
    return;
  case Statement::BufferRow:
    V[S.To] = Buffer[4 * (V[S.A] % RandomShader::NumRows) + S.Number];
    return;
  case Statement::If:
    // The shift binds tighter than the &, and both bind tighter than the choice: A = 0x14 with
    // Number 2 gives 5 & 1, hence Body. An empty Else does nothing.
    return run(V[S.A] >> S.Number & 1 ? S.Body : S.Else);
  case Statement::Loop:
    // The count is fixed before the first pass, so a body that assigns variable A doesn't change
    // it. A = 6 gives 1 + 2 = 3 passes.
    for (unsigned N = 1 + V[S.A] % 4; N--;)
      run(S.Body);
    return;
  case Statement::Output:
    L.Outputs[S.Number] = V[S.A];
    return;
  case Statement::AnyOutput:
    L.Outputs[4 * S.Number + V[S.A] % Outputs[S.Number].NumComponents] = V[S.B];
    return;
  case Statement::Discard:
    // The mask keeps bits 0, 2 and 4, and the lane is discarded if all three are zero, as for
    // 0x2A. Execution goes on, so later outputs are still recorded, and no later statement clears
    // the flag.
    L.IsDiscarded |= !(V[S.A] & DiscardMask);
    return;
  }
}

// L.Inputs must hold four words per input location and Buffer four per row, as no index is checked
// against their sizes. Outputs are reset here but IsDiscarded isn't, so it must be false
// beforehand.
void RandomShader::run(Lane &L, const std::vector<uint32_t> &Buffer) const {
  L.Outputs.assign(4 * Outputs.size(), 0);
  Interpreter(*this, L, Buffer, NumVariables).run(Program);
}

//===----------------------------------------------------------------------===//
// Text
//===----------------------------------------------------------------------===//

static std::string getType(const Interface &I) {
  const std::string Scalar = I.IsFloat ? "float" : "i32";
  return I.NumComponents == 1
             ? Scalar
             : "<" + std::to_string(I.NumComponents) + " x " + Scalar + ">";
}

// Goes with getType: <3 x float> has the suffix v3f32, a single integer i32. The two must change
// together, since the name of an overloaded intrinsic encodes the type of its pointer.
static std::string getSuffix(const Interface &I) {
  return (I.NumComponents == 1 ? "" : "v" + std::to_string(I.NumComponents)) +
         (I.IsFloat ? "f32" : "i32");
}

namespace {
// V maps each variable to the name or literal that holds its value at this point, so an assignment
// only changes V and needs no memory. Block has to name the block being written, because phis
// refer to their predecessors. One object writes one function.
class Writer {
public:
  Writer(const RandomShader &Shader, unsigned NumVariables)
      : Shader(Shader), V(NumVariables, "0") {}

  std::string write(const std::vector<Statement> &Program);
  std::string writeFunction(unsigned Number);

private:
  void makeArray();
  std::string readTexel(const Statement &S);
  std::string getCoordinates(const Statement &S, const char *Place);
  void write(const Statement &S);
  void writeBlock(const std::vector<Statement> &Block) {
    for (const Statement &S : Block)
      write(S);
  }
  void writeIf(const Statement &S);
  void writeLoop(const Statement &S);
  std::string readInput(unsigned Location, const std::string &Component);
  /// Returns a pointer to an element of the array.
  std::string getElement(const std::string &Index);
  std::string readBuffer(const std::string &Row, unsigned Component);
  void writeOutput(unsigned Location, const std::string &Component,
                   const std::string &Value);

  std::string next() { return "%v" + std::to_string(++Names); }
  /// Adds an instruction, in which "$R" stands for the result, and returns
  /// that.
  std::string add(std::string Text, const std::string &A = "",
                  const std::string &B = "");
  // The preceding block must already end in a branch, as LLVM blocks don't fall through.
  void startBlock(const std::string &Label) {
    Code += Label + ":\n";
    Block = "%" + Label;
  }
  void join(const std::vector<std::string> &First, const std::string &FirstFrom,
            const std::vector<std::string> &Second,
            const std::string &SecondFrom);

  const RandomShader &Shader;
  std::vector<std::string> V; ///< The current value of each variable.
  std::string Code, Block = "%entry";
  unsigned Names = 0;
};
} // namespace

// The search resumes after the inserted text, so a By that contains What can't cause an endless
// loop.
static void replace(std::string &Text, const char *What,
                    const std::string &By) {
  for (size_t At = 0; (At = Text.find(What, At)) != std::string::npos;
       At += By.size())
    Text.replace(At, std::strlen(What), By);
}

// Operands that are themselves calls of add are evaluated first, so their instructions land in
// Code ahead of this one. Each call takes a new name, which keeps the SSA rule of one definition
// per name.
std::string Writer::add(std::string Text, const std::string &A,
                        const std::string &B) {
  const std::string Result = next();
  replace(Text, "$A", A);
  replace(Text, "$B", B);
  replace(Text, "$R", Result);
  Code += "  " + Text + "\n";
  return Result;
}

// Merges the variables of two paths into the current block. A variable with the same value on both
// needs no phi. Call this straight after startBlock, as phis must come first in a block; the two
// From arguments are the blocks that branch here.
void Writer::join(const std::vector<std::string> &First,
                  const std::string &FirstFrom,
                  const std::vector<std::string> &Second,
                  const std::string &SecondFrom) {
  for (size_t N = 0; N != V.size(); ++N)
    V[N] = First[N] == Second[N]
               ? First[N]
               : add("$R = phi i32 [ " + First[N] + ", " + FirstFrom +
                     " ], [ " + Second[N] + ", " + SecondFrom + " ]");
}

// Labels take their number from the counter for values, so a set such as then5, else5 and end5
// occurs once per function. The truncation to i1 keeps the lowest bit of the shifted value, the
// same test as in Interpreter.
void Writer::writeIf(const Statement &S) {
  const std::string Id = std::to_string(++Names);
  const std::string Bit =
      add("$R = lshr i32 $A, " + std::to_string(S.Number), V[S.A]);
  const std::string Condition = add("$R = trunc i32 $A to i1", Bit);
  Code += "  br i1 " + Condition + ", label %then" + Id + ", label %else" + Id +
          "\n";
  const std::vector<std::string> Before = V;
  startBlock("then" + Id);
  writeBlock(S.Body);
  Code += "  br label %end" + Id + "\n";
  // Keeps the values at the end of the first branch and puts back those from before it, since the
  // else branch must not see assignments made in the other.
  const std::vector<std::string> Then = std::exchange(V, Before);
  // Not necessarily the block that startBlock opened: a nested If or Loop leaves Block at its own
  // last label, and the phis must name that one.
  const std::string ThenBlock = Block;
  startBlock("else" + Id);
  writeBlock(S.Else);
  Code += "  br label %end" + Id + "\n";
  const std::vector<std::string> Else = V;
  const std::string ElseBlock = Block;
  startBlock("end" + Id);
  join(Then, ThenBlock, Else, ElseBlock);
}

// The phis at the head need the values from the end of the body, which aren't known until the body
// is written. So the text so far moves to Outside, the body goes into an empty Code, and label,
// phis and body are joined afterwards. The test comes last: A = 6 gives Last = 2 and passes with
// counters 0, 1 and 2, three as in Interpreter.
void Writer::writeLoop(const Statement &S) {
  const std::string Id = std::to_string(++Names);
  const std::string Last = add("$R = and i32 $A, 3", V[S.A]);
  const std::vector<std::string> Before = V;
  // Must be read before startBlock changes Block, since the edge into the loop leaves from here.
  const std::string From = Block, Counter = "%i" + Id;
  Code += "  br label %loop" + Id + "\n";
  std::string Outside = std::move(Code);
  Code.clear();
  startBlock("loop" + Id);
  const std::string Label = std::exchange(Code, "");
  std::vector<std::string> Phis;
  // Each variable gets a phi, whether the body changes it or not, and the body reads the names of
  // these phis.
  for (std::string &Value : V)
    Phis.push_back(Value = next());
  writeBlock(S.Body);
  // Block now names the last block of the body, where the back edge starts. After a nested If or
  // Loop that isn't the head.
  Outside += Label + "  " + Counter + " = phi i32 [ 0, " + From + " ], [ " +
             Counter + ".next, " + Block + " ]\n";
  for (size_t N = 0; N != V.size(); ++N)
    Outside += "  " + Phis[N] + " = phi i32 [ " + Before[N] + ", " + From +
               " ], [ " + V[N] + ", " + Block + " ]\n";
  Code = Outside + Code + "  " + Counter + ".next = add i32 " + Counter +
         ", 1\n  " + Counter + ".more = icmp ult i32 " + Counter + ", " + Last +
         "\n  br i1 " + Counter + ".more, label %loop" + Id + ", label %done" +
         Id + "\n";
  // The only way in is from the end of the body, so the values in V remain valid here without
  // phis.
  startBlock("done" + Id);
}

// Returns the bits of an input as an i32, whatever its type. Compute shaders have a formula
// instead: (slot + 1) * 0x01010101 + %lane, so component 2 of location 1 gives 0x07070707 plus the
// lane. Lane::Inputs must hold the same numbers for the results to agree.
std::string Writer::readInput(unsigned Location, const std::string &Component) {
  const Interface &In = Shader.Inputs[Location];
  std::string Value;
  if (Shader.IsCompute)
    return add("$R = add i32 $A, %lane",
               add("$R = mul i32 $A, 16843009",
                   add("$R = add i32 $A, " + std::to_string(4 * Location + 1),
                       Component)));
  // Component must be a literal number here, as std::stoul throws for a name such as %v7. This
  // holds because makeStatement draws AnyInput only for other stages.
  if (Shader.IsPixel)
    // Integers aren't interpolated.
    Value = add("$R = call float @llvm.kgpu.interp.f32(i32 " +
                std::string(In.IsFloat ? "2" : "0") + ", i32 " +
                std::to_string(4 * Location + std::stoul(Component)) +
                ", i32 0, <2 x float> %ij)");
  else
    Value = add("$R = call " + std::string(In.IsFloat ? "float" : "i32") +
                " @llvm.kgpu.global." +
                (In.IsFloat ? "fget.reg.f32.p0" : "iget.reg.i32.p0") +
                getSuffix(In) + "(" + getType(In) + "* @" + In.Name + ", i32 " +
                Component + ", i32 1)");
  // Interpolation returns a float even for an integer input, and the cast recovers its bits.
  return Shader.IsPixel || In.IsFloat
             ? add("$R = bitcast float $A to i32", Value)
             : Value;
}

// The bits of Value go out unchanged: a bitcast, not a conversion, gives them the type of a float
// output. Compute shaders store them as i32 for either type.
void Writer::writeOutput(unsigned Location, const std::string &Component,
                         const std::string &Value) {
  const Interface &Out = Shader.Outputs[Location];
  std::string Written = "i32 " + Value;
  if (Shader.IsCompute) {
    const std::string Slot =
        add("$R = add i32 $A, " + std::to_string(4 * Location), Component);
    // The call of add appends the address to Code before += appends the store, so the address is
    // defined first in the text.
    Code += "  store " + Written + ", i32 addrspace(1)* " +
            add("$R = getelementptr i32, i32 addrspace(1)* %outputs, i32 $A",
                Slot) +
            "\n";
    return;
  }
  if (Out.IsFloat)
    Written = "float " + add("$R = bitcast i32 $A to float", Value);
  Code += "  call void @llvm.kgpu.global." +
          std::string(Out.IsFloat ? "f" : "i") + "set.reg.p0" + getSuffix(Out) +
          (Out.IsFloat ? ".f32(" : ".i32(") + getType(Out) + "* @" + Out.Name +
          ", " + Written + ", i32 " + Component + ", i32 1)\n";
}

// The 8 in the type has to equal ArraySize. The urem keeps any index within the array, like the
// modulo in Interpreter.
std::string Writer::getElement(const std::string &Index) {
  const std::string N = add(
      "$R = urem i32 $A, " + std::to_string(RandomShader::ArraySize), Index);
  return add("$R = getelementptr [8 x i32], [8 x i32]* %array, i32 0, i32 $A",
             N);
}

/// Half of the components use loads of rows, the others loads of words. Half of
/// both have an upper bound for the bytes that they may read.
std::string Writer::readBuffer(const std::string &Row, unsigned Component) {
  // The integer division comes first: components 0 and 1 give 0, components 2 and 3 give 16 *
  // NumRows, the size of the rows in bytes.
  const std::string End =
      std::to_string(Component / 2 * 16 * RandomShader::NumRows);
  const std::string Arguments =
      "(i32 0, i32 -1, i32 0, i32 $A, i32 0, i32 " + End + ")";
  // Odd components compute a word index: row 5 and component 3 give 5 * 4 + 3 = 23. Even ones load
  // the whole row and extract a component.
  if (Component % 2) {
    const std::string Word =
        add("$R = add i32 $A, " + std::to_string(Component),
            add("$R = shl i32 $A, 2", Row));
    return add(
        "$R = extractelement <1 x i32> $A, i32 0",
        add("$R = call <1 x i32> @llvm.kgpu.scalar.ldc.v1i32" + Arguments,
            Word));
  }
  return add("$R = extractelement <4 x i32> $A, i32 " +
                 std::to_string(Component),
             add("$R = call <4 x i32> @llvm.kgpu.ldc.v4i32" + Arguments, Row));
}

/// The coordinates of a texel, from 0 to 1: \p Place is 0.5 for its centre, 1.0
/// for its end.
std::string Writer::getCoordinates(const Statement &S, const char *Place) {
  std::string All = "undef";
  // Texel 3 gives (3 + 0.5) * 0.125 = 0.4375 for its centre and 0.5 for its end. These values are
  // exact in binary, so no rounding can move a read to a neighbour.
  for (unsigned N : {0, 1}) {
    const std::string Texel = add("$R = and i32 $A, 7", V[N ? S.B : S.A]),
                      Whole = add("$R = uitofp i32 $A to float", Texel),
                      Middle = add("$R = fadd float $A, " + std::string(Place),
                                   Whole),
                      X = add("$R = fmul float $A, 0.125", Middle);
    All = add("$R = insertelement <2 x float> $A, float $B, i32 " +
                  std::to_string(N),
              All, X);
  }
  return All;
}

/// Two dimensions; texture 0 and sampler 0, without a base.
static constexpr char Bound[] =
    "i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 ";

std::string Writer::readTexel(const Statement &S) {
  const TexelChoice Choice(S.Number);
  const std::string Name = "$R = call <4 x float> @llvm.kgpu.";
  std::string Texel;
  switch (Choice.How) {
  case Fetch: {
    const std::string X = add("$R = and i32 $A, 7", V[S.A]),
                      Y = add("$R = and i32 $A, 7", V[S.B]),
                      Both =
                          add("$R = insertelement <2 x i32> $A, i32 $B, i32 1",
                              add("$R = insertelement <2 x i32> undef, i32 "
                                  "$A, i32 0",
                                  X),
                              Y);
    Texel = add(Name + "isample.v4f32.v2i32.v2i32.i32(i32 32, " + Bound +
                    "1, <2 x i32> $A, i32 0)",
                Both);
    break;
  }
  // The end of a texel is the middle of a group of four: this one and its neighbours to the right
  // and below. At a centre, rounding would decide which four are read. For texel 7 the coordinate
  // is 1.0, and the neighbour wraps to texel 0.
  case Gather:
    Texel =
        add(Name + "gather.4x.v4f32.v2f32.i32(i32 32, " + Bound +
                std::to_string(Choice.Component) + ", <2 x float> $A, i32 0)",
            getCoordinates(S, "1.0"));
    break;
  case WithOffsets:
    Texel = add(Name + "fsample.v4f32.v2f32.v4i32(i32 544, " + Bound +
                    "2, <2 x float> $A, <4 x i32> <i32 " +
                    std::to_string(Choice.OffsetX) + ", i32 " +
                    std::to_string(Choice.OffsetY) + ", i32 0, i32 0>)",
                getCoordinates(S, "0.5"));
    break;
  case AsHalf:
    Texel = add("$R = fpext <4 x half> $A to <4 x float>",
                add("$R = call <4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32("
                    "i32 32, " +
                        std::string(Bound) + "2, <2 x float> $A, i32 0)",
                    getCoordinates(S, "0.5")));
    break;
  // The shuffle puts x and y first, leaves two elements undefined and ends with 0.0625, 0, 0,
  // 0.0625. On a side of 8 that is half a texel per step, so the gradients ask for no smaller
  // level.
  case ByGradients:
    Texel = add(Name + "fsample.v4f32.v8f32.i32(i32 32, " + Bound +
                    "3, <8 x float> $A, i32 0)",
                add("$R = shufflevector <2 x float> $A, <2 x float> <float "
                    "0.0625, float 0.0>, <8 x i32> <i32 0, i32 1, i32 undef, "
                    "i32 undef, i32 2, i32 3, i32 3, i32 2>",
                    getCoordinates(S, "0.5")));
    break;
  default:
    Texel = add(Name + "fsample.v4f32.v2f32.i32(i32 32, " + Bound +
                    "2, <2 x float> $A, i32 0)",
                getCoordinates(S, "0.5"));
  }
  // The elements of a gather are corners, as the component is chosen in its call; other reads
  // return the components of one texel. Adding 0.5 below makes the truncation round to the nearest
  // number. That also absorbs the error of a half, at most 2^-12 below 1, or about 0.06 after the
  // factor 255.
  const std::string Part =
      add("$R = extractelement <4 x float> $A, i32 " +
              std::to_string(Choice.How == Gather ? Choice.Corner
                                                  : Choice.Component),
          Texel);
  // Bytes from 0 to 1 become whole numbers again.
  return add(
      "$R = fptoui float $A to i32",
      add("$R = fadd float $A, 0.5", add("$R = fmul float $A, 255.0", Part)));
}

// Has to match Interpreter::run case by case. V[S.To] is replaced only after the operands have
// been used, so a statement may assign a variable that it reads.
void Writer::write(const Statement &S) {
  switch (S.What) {
  case Statement::Binary:
    V[S.To] = add(Operations[S.Operation].Text, V[S.A], V[S.B]);
    return;
  case Statement::Constant:
    // The literal itself becomes the value, without an instruction, and later instructions contain
    // it as an operand. It is written as signed: 0xFFFFFFFF becomes -1.
    V[S.To] = std::to_string(int32_t(S.Number));
    return;
  case Statement::Input:
    V[S.To] = readInput(S.Number / 4, std::to_string(S.Number % 4));
    return;
  case Statement::AnyInput: {
    const std::string Component =
        add("$R = urem i32 $A, " +
                std::to_string(Shader.Inputs[S.Number].NumComponents),
            V[S.A]);
    V[S.To] = readInput(S.Number, Component);
    return;
  }
  case Statement::ArrayRead:
    V[S.To] = add("$R = load i32, i32* $A", getElement(V[S.A]));
    return;
  case Statement::ArrayWrite: {
    const std::string Element = getElement(V[S.A]);
    Code += "  store i32 " + V[S.B] + ", i32* " + Element + "\n";
    return;
  }
  case Statement::TableRead: {
    // The mask 31 and the type [32 x i32] require a TableSize of 32 to match the modulo in
    // Interpreter.
    const std::string N = add("$R = and i32 $A, 31", V[S.A]);
    V[S.To] = add("$R = load i32, i32 addrspace(2)* $A",
                  add("$R = getelementptr [32 x i32], [32 x i32] addrspace(2)* "
                      "@table, i32 0, i32 $A",
                      N));
    return;
  }
  case Statement::Texel:
    V[S.To] = readTexel(S);
    return;
  case Statement::Call:
    V[S.To] =
        add("$R = call i32 @f" + std::to_string(S.Number) + "(i32 $A, i32 $B)",
            V[S.A], V[S.B]);
    return;
  case Statement::BufferWord:
    V[S.To] = readBuffer(std::to_string(S.Number / 4), S.Number % 4);
    return;
  case Statement::BufferRow:
    // The mask equals the modulo in Interpreter only while NumRows is a power of two.
    V[S.To] = readBuffer(
        add("$R = and i32 $A, " + std::to_string(RandomShader::NumRows - 1),
            V[S.A]),
        S.Number);
    return;
  case Statement::If:
    return writeIf(S);
  case Statement::Loop:
    return writeLoop(S);
  case Statement::Output:
    return writeOutput(S.Number / 4, std::to_string(S.Number % 4), V[S.A]);
  case Statement::AnyOutput: {
    const std::string Component =
        add("$R = urem i32 $A, " +
                std::to_string(Shader.Outputs[S.Number].NumComponents),
            V[S.A]);
    return writeOutput(S.Number, Component, V[S.B]);
  }
  case Statement::Discard: {
    const std::string Bits =
        add("$R = and i32 $A, " + std::to_string(DiscardMask), V[S.A]);
    Code += "  call void @llvm.kgpu.kill(i1 " +
            add("$R = icmp eq i32 $A, 0", Bits) + ")\n";
    return;
  }
  }
}

/// Where a work-item is, and where its outputs go.
static std::string getComputePrelude(const RandomShader &Shader) {
  // The second dimension is 64 / Width, so a group has 64 items in each shape, from 64 x 1 to 1 x
  // 64.
  static constexpr unsigned Widths[] = {64, 16, 8, 1};
  const unsigned Width = Widths[Shader.Seed % 4];
  // An item is y * Width + x and owns 16 bytes, four words, for each output location. With Width
  // 8, x = 3, y = 2 and two outputs, the item is 19 and its offset 19 * 32 = 608. readInput uses
  // %lane and writeOutput uses %outputs, so these names must stay in step.
  std::string Code =
      "  call void @llvm.opencl.reqd.work.group.size(i32 " +
      std::to_string(Width) + ", i32 " + std::to_string(64 / Width) +
      ", i32 1)\n"
      "  %x = call i32 @llvm.opencl.get.local.id(i32 0)\n"
      "  %y = call i32 @llvm.opencl.get.local.id(i32 1)\n"
      "  %row = mul i32 %y, " +
      std::to_string(Width) +
      "\n  %item = add i32 %row, %x\n  %lane = mul i32 %item, 1793\n"
      "  %dst = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 "
      "0, i32 1)\n  %offset = mul i32 %item, " +
      std::to_string(16 * Shader.Outputs.size()) +
      "\n  %address = add i32 %dst, %offset\n"
      "  %outputs = inttoptr i32 %address to i32 addrspace(1)*\n";
  // Odd seeds have widths 16 and 1, so the barrier occurs only with those. Interpreter needs no
  // counterpart, as each item writes only its own outputs.
  if (Shader.Seed % 2)
    Code += "  call void @llvm.kstr.barrier(i32 1)\n";
  return Code;
}

// The prelude comes first because its names must be defined before the statements that use them.
// It replaces Code, so a Writer can't be used for a second text.
std::string Writer::write(const std::vector<Statement> &Program) {
  if (Shader.IsCompute)
    Code = getComputePrelude(Shader);
  if (Shader.IsPixel)
    Code = "  %ij = call <2 x float> "
           "@llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, "
           "i32 0, i32 2)\n";
  makeArray();
  writeBlock(Program);
  return Code;
}

// Runs ahead of the statements, which puts the alloca in the entry block, outside any loop. The
// stores of 0 match the zeroed Array of Interpreter, as an alloca starts undefined.
void Writer::makeArray() {
  if (!Shader.HasArray)
    return;
  Code += "  %array = alloca [8 x i32]\n";
  for (unsigned N = 0; N != RandomShader::ArraySize; ++N) {
    const std::string Element = getElement(std::to_string(N));
    Code += "  store i32 0, i32* " + Element + "\n";
  }
}

// The parameters become variables 0 and 1, and variable 0 is read for the return only after the
// body has been written. There is no prelude, so %ij, %lane and %outputs don't exist here.
std::string Writer::writeFunction(unsigned Number) {
  V[0] = "%a";
  V[1] = "%b";
  makeArray();
  writeBlock(Shader.Functions[Number]);
  return "define internal i32 @f" + std::to_string(Number) +
         "(i32 %a, i32 %b) noinline {\nentry:\n" + Code + "  ret i32 " + V[0] +
         "\n}\n";
}

/// The record of a symbol that lives in registers or only in a slot.
static std::string getRecord(const std::string &Type, const std::string &Name,
                             unsigned Category, unsigned NumComponents,
                             uint64_t RegisterWord, unsigned Usage,
                             bool IsFloat) {
  // NumComponents must be 1 to 4, as it selects the column. Usage lies above the low eight bits:
  // four floats with Usage 32 give 36 + 256 * 32 = 8228.
  static constexpr unsigned Types[2][4] = {{4, 22, 23, 24}, {8, 35, 36, 36}};
  return "!{" + Type + "* @" + Name + ", i32 " + std::to_string(Category) +
         ", i32 " + std::to_string(NumComponents) + ", i64 " +
         std::to_string(RegisterWord) + ", i32 " +
         std::to_string(Types[IsFloat][NumComponents - 1] + 256 * Usage) +
         ", i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}";
}

/// Some drivers have few constant registers, or keep some for themselves.
static std::string getDriverLimits(unsigned Seed) {
  // Remainder 0 writes the reserved form, 1 the limits, and 2 to 4 nothing. Seed 70 gives the
  // reserved form with 12 + 70 % 64 = 18. Node 1001 is far above the few numbers that AddRecord
  // counts up from 0.
  if (Seed % 5 > 1)
    return "";
  return std::string("!kgpu.constant_store.") +
         (Seed % 5 ? "limits" : "reserved") + " = !{!1001}\n!1001 = !{i32 " +
         std::to_string(12 + Seed % 64) + "}\n";
}

// Draws no random numbers, so repeated calls return the same text. Records and declarations are
// collected while the globals are written and follow main, since LLVM lets a module refer to
// functions and metadata defined later.
std::string RandomShader::getText() const {
  enum {
    Attribute = 2,
    Varying = 3,
    BuiltinInput = 4,
    BuiltinOutput = 5,
    Interpolated = 9,
    PerspectiveCentre = 9,
    Colour = 32
  };
  std::string Text =
      "target datalayout = \"e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-"
      "i16:16:16-n8:16:32\"\ntarget triple = \"kgpu\"\n"
      "@__kstr_gShaderLang = constant <4 x i32> <i32 " +
      std::to_string(IsCompute ? 7 : IsPixel) + ", i32 " +
      std::to_string(Language) + ", i32 0, i32 0>\n";
  std::string InputRecords, OutputRecords, Nodes, Declarations;
  unsigned NumNodes = 0;
  // Inputs and outputs share one count of nodes, so each record has its own number. The list
  // receives the reference, Nodes the definition.
  auto AddRecord = [&](std::string &List, const std::string &Record) {
    const std::string Node = "!" + std::to_string(NumNodes++);
    List += (List.empty() ? "" : ", ") + Node;
    Nodes += Node + " = " + Record + "\n";
  };
  // LLVM rejects a second declaration of a function, and several inputs or outputs may share a
  // type. The text before the parenthesis includes the type suffix, so overloads count as
  // different functions.
  auto Declare = [&](const std::string &Function) {
    if (Declarations.find(Function.substr(0, Function.find('('))) ==
        std::string::npos)
      Declarations += "declare " + Function + "\n";
  };
  if (IsPixel) {
    Text += "@ij = external constant <2 x float>\n";
    AddRecord(InputRecords, getRecord("<2 x float>", "ij", BuiltinInput, 2, 0,
                                      PerspectiveCentre, true));
    Declare("<2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x "
            "float>*, i32, i32)");
    Declare("float @llvm.kgpu.interp.f32(i32, i32, i32, <2 x float>)");
    Declare("void @llvm.kgpu.kill(i1)");
  }
  Declare("<4 x i32> @llvm.kgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)");
  Declare(
      "<1 x i32> @llvm.kgpu.scalar.ldc.v1i32(i32, i32, i32, i32, i32, i32)");
  Text += "@table = internal addrspace(2) constant [32 x i32] [";
  for (const uint32_t &Number : Table)
    Text += (&Number == &Table[0] ? "i32 " : ", i32 ") +
            std::to_string(int32_t(Number));
  Text += "]\n";
  for (const char *Sample :
       {"<4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32, i32, i32, "
        "<2 x i32>, i32, <2 x i32>, i32)",
        "<4 x float> @llvm.kgpu.gather.4x.v4f32.v2f32.i32(i32, i32, i32, <2 x "
        "i32>, i32, <2 x float>, i32)",
        "<4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x "
        "i32>, i32, <2 x float>, i32)",
        "<4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32, i32, i32, <2 x "
        "i32>, i32, <2 x float>, <4 x i32>)",
        "<4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32, i32, i32, <2 x "
        "i32>, i32, <8 x float>, i32)",
        "<4 x half> @llvm.kgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x "
        "i32>, i32, <2 x float>, i32)"})
    Declare(Sample);
  if (IsCompute) {
    Text += "@dst = external constant i32\n";
    Declare("i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)");
    Declare("void @llvm.opencl.reqd.work.group.size(i32, i32, i32)");
    Declare("i32 @llvm.opencl.get.local.id(i32)");
    Declare("void @llvm.kstr.barrier(i32)");
    // An assignment loses nothing here, as a compute shader adds no records.
    Nodes = "!kgpu.symbols.const = !{!1000}\n"
            "!1000 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4}\n";
  }
  // Compute shaders skip this loop and the next, since they derive inputs from the lane and store
  // outputs through @dst.
  for (unsigned N = 0; !IsCompute && N != Inputs.size(); ++N) {
    const Interface &In = Inputs[N];
    Text += "@" + In.Name + " = external constant " + getType(In) + "\n";
    // Pixel inputs carry 2 for floats or 1 for integers from bit 53 upwards, so the cast to 64
    // bits has to precede the shift. The low bits hold 4 * N, the first slot of the location.
    const uint64_t Mode = IsPixel ? uint64_t(In.IsFloat ? 2 : 1) << 53 : 0;
    AddRecord(InputRecords,
              getRecord(getType(In), In.Name,
                        IsPixel ? Interpolated : Attribute, In.NumComponents,
                        4 * N | Mode, 0, In.IsFloat));
    if (!IsPixel)
      Declare((In.IsFloat ? "float @llvm.kgpu.global.fget.reg.f32.p0"
                          : "i32 @llvm.kgpu.global.iget.reg.i32.p0") +
              getSuffix(In) + "(" + getType(In) + "*, i32, i32)");
  }
  for (unsigned N = 0; !IsCompute && N != Outputs.size(); ++N) {
    const Interface &Out = Outputs[N];
    Text += "@" + Out.Name + " = external global " + getType(Out) + "\n";
    AddRecord(OutputRecords,
              getRecord(getType(Out), Out.Name,
                        IsPixel ? BuiltinOutput : Varying, Out.NumComponents,
                        4 * N, IsPixel ? Colour : 0, Out.IsFloat));
    Declare("void @llvm.kgpu.global." + std::string(Out.IsFloat ? "f" : "i") +
            "set.reg.p0" + getSuffix(Out) + (Out.IsFloat ? ".f32(" : ".i32(") +
            getType(Out) + "*, " + (Out.IsFloat ? "float" : "i32") +
            ", i32, i32)");
  }
  // A new Writer for each function restarts the names at %v1, which is valid because LLVM keeps
  // value names local to a function.
  for (unsigned N = 0; N != Functions.size(); ++N)
    Text += Writer(*this, NumVariablesOfFunction).writeFunction(N);
  return Text + "define void @main() {\nentry:\n" +
         Writer(*this, NumVariables).write(Program) + "  ret void\n}\n" +
         Declarations + "!kgpu.symbols.input = !{" + InputRecords +
         "}\n!kgpu.symbols.output = !{" + OutputRecords + "}\n" +
         (IsPreloaded ? "!kgpu_no_base_pointers = !{}\n" : "") +
         getDriverLimits(Seed) + Nodes;
}
