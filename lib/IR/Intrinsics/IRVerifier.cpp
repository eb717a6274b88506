//===- IRVerifier.cpp - Verify GPU intrinsics and attributes --------------===//

#include "IR/Intrinsics/IRVerifier.h"
#include "IR/AttributeWord.h"
#include "IR/Intrinsics/IntrinsicCatalogue.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Intrinsics/TypeNames.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace llvm::KGPU;

// Checks GPU intrinsics, attribute words and symbol records, in addition to LLVM's verifier. The
// entry points for modules and functions each create a Report and pass it to the same static
// checks. A DeclarationCheck compares an intrinsic's declaration with its table row: first the
// shape of the prototype, then each type, then the name suffix that these types imply, then the
// attributes. The module check covers every function and the symbol metadata; the function check
// covers one function and the callees of its direct calls. The pass runs the latter and makes an
// error fatal.
static cl::opt<bool>
    VerifyIR("verify-ir", cl::Hidden,
             cl::desc("Verify functions by LLVM's rules, too"));

namespace {

// Collects the outcome of several checks. They carry on after a failure, so one run can print more
// than one error.
class Report {
public:
  explicit Report(raw_ostream *Stream) : Stream(Stream) {}

  void fail(const Twine &Message, const Function *F = nullptr) {
    Broken = true;
    // A null stream only suppresses the text. Broken is already set, so the result is the same
    // with or without output.
    if (!Stream)
      return;
    *Stream << Message << '\n';
    if (F)
      F->print(*Stream);
  }
  bool isBroken() const { return Broken; }

private:
  raw_ostream *Stream;
  bool Broken = false;
};

/// Compares the declaration of an intrinsic with its row in the table.
class DeclarationCheck {
public:
  // Fetches the table row at once, so the caller has to rule out normal functions and LLVM's own
  // intrinsics first, as checkIntrinsic() does.
  DeclarationCheck(const Function &F, unsigned Id, Report &Findings)
      : F(F), Id(Id), Record(getIntrinsicRecord(Id)), Findings(Findings) {}

  void run();

private:
  void fail(const Twine &Message) { Findings.fail(Message, &F); }
  /// The declared type at \p Position, which counts results before parameters.
  Type *getType(unsigned Position) const;
  std::string describe(unsigned Position) const;
  // This and the next three return false after they report a mismatch, which ends the loop in
  // run() that called them.
  bool checkEntry(unsigned Position);
  bool checkFixed(unsigned Position, const TypeEntry &E, Type *T);
  bool checkSlot(unsigned Position, const TypeEntry &E, Type *T);
  bool checkSame(unsigned Position, unsigned Slot, Type *T);
  void checkName();
  void checkAttributes();

  const Function &F;
  unsigned Id;
  const IntrinsicRecord &Record;
  Report &Findings;
  // Built by checkSlot() from the overloaded types, results first, and read by checkName(), which
  // therefore has to run after the types are checked.
  std::string Suffix;
};

} // namespace

Type *DeclarationCheck::getType(unsigned Position) const {
  if (Position >= Record.NumResults)
    return F.getFunctionType()->getParamType(Position - Record.NumResults);
  // run() has already matched the number of struct elements with the row, so the index is in
  // range. A type that isn't a struct is the single result.
  auto *Struct = dyn_cast<StructType>(F.getReturnType());
  return Struct ? Struct->getElementType(Position) : F.getReturnType();
}

std::string DeclarationCheck::describe(unsigned Position) const {
  // Both numbers count from 0: in a row with one result, position 3 is parameter #2.
  if (Position >= Record.NumResults)
    return "Intrinsic parameter #" + utostr(Position - Record.NumResults);
  if (Record.NumResults == 1)
    return "Intrinsic result type";
  return "Intrinsic result type #" + utostr(Position);
}

void DeclarationCheck::run() {
  // The checks of the counts return early because getType() would otherwise index past the
  // declared parameters or results.
  if (F.getFunctionType()->getNumParams() != Record.NumParameters)
    return fail("Intrinsic prototype has incorrect number of arguments!");
  if (!Record.NumResults && !F.getReturnType()->isVoidTy())
    return fail("Intrinsic should return void");
  auto *Struct = dyn_cast<StructType>(F.getReturnType());
  // A single result may be a plain type or a struct of one element; two or more need a struct. If
  // one result is expected, a void return gets through here and is left to checkEntry().
  if (Struct ? Struct->getNumElements() != Record.NumResults
             : Record.NumResults > 1)
    return fail("Intrinsic prototype has incorrect number of return types!");

  // Checks the parameters even if a result is wrong.
  unsigned End = Record.NumResults + Record.NumParameters;
  // An entry that fails ends its loop, so at most one result and one parameter are reported.
  for (unsigned P = 0; P != Record.NumResults && checkEntry(P); ++P)
    ;
  for (unsigned P = Record.NumResults; P != End && checkEntry(P); ++P)
    ;
  checkName();
  checkAttributes();
}

bool DeclarationCheck::checkEntry(unsigned Position) {
  const TypeEntry &E = Record.types()[Position];
  Type *T = getType(Position);
  // For this kind, the entry's Type is the number of the slot whose type has to be repeated.
  if (E.Kind == Same)
    return checkSame(Position, E.Type, T);
  return E.isSlot() ? checkSlot(Position, E, T) : checkFixed(Position, E, T);
}

bool DeclarationCheck::checkFixed(unsigned Position, const TypeEntry &E,
                                  Type *T) {
  // A fixed pointer type in the table allows any pointee and address space.
  if (E.Kind == Pointer || E.Kind == EmptyPointer) {
    if (!T->isPointerTy())
      fail(describe(Position) + " is not a pointer and a pointer is required.");
    return T->isPointerTy();
  }
  Type *Expected = getFixedType(F.getContext(), E);
  // LLVM keeps one object for each such type in a context, so comparing pointers is enough.
  if (T == Expected)
    return true;
  auto *Vector = dyn_cast<FixedVectorType>(T);
  // The local variable hides the kind of the same name, hence the qualifier. If the row wants <4 x
  // i32>, then <4 x float> has the wrong element type, while <2 x i32> and a plain i32 both count
  // as a wrong number of elements.
  if (E.Kind == KGPU::Vector)
    fail(T->getScalarType() != Expected->getScalarType()
             ? "Intrinsic prototype has incorrect vector element type!"
             : "Intrinsic prototype has incorrect number of vector elements!");
  else
    fail(describe(Position) + (Vector && Vector->getElementType() == Expected
                                   ? " is a vector and a scalar is required."
                                   : " is wrong!"));
  return false;
}

bool DeclarationCheck::checkSlot(unsigned Position, const TypeEntry &E,
                                 Type *T) {
  const char *Complaint = nullptr;
  // Vectors qualify by their elements: <4 x i32> is accepted as AnyInt.
  if (E.Kind == AnyInt && !T->isIntOrIntVectorTy())
    Complaint = " is not an integer type.";
  else if (E.Kind == AnyFloat && !T->isFPOrFPVectorTy())
    Complaint = " is not a floating-point type.";
  else if (E.Kind == AnyVector && !T->isVectorTy())
    Complaint = " is not a vector type.";
  else if (E.Kind == AnyPointer && !T->isPointerTy())
    Complaint = " is not a pointer and a pointer is required.";
  if (Complaint) {
    fail(describe(Position) + Complaint);
    return false;
  }
  std::string Name = getOverloadSuffix(*T);
  // Recognises the rejected pointers by the end of their suffix, and returns before Suffix grows.
  if (E.Kind == AnyPointer && StringRef(Name).endswith("ch")) {
    Findings.fail("Intrinsic has pointer to complex type.");
    return false;
  }
  // The parts "i32" and "f32" in this order give ".i32.f32".
  Suffix += "." + Name;
  return true;
}

bool DeclarationCheck::checkSame(unsigned Position, unsigned Slot, Type *T) {
  unsigned Of = 0;
  // Finds the entry that defines the slot. The loop has no bound, so the table must contain a slot
  // entry with this number for every entry that refers to it.
  while (!Record.types()[Of].isSlot() || Record.types()[Of].Type != Slot)
    ++Of;
  if (T == getType(Of))
    return true;
  // The parameter number counts from 0, without results: with one result, a slot at position 2 is
  // parameter %1.
  fail(describe(Position) + (Of < Record.NumResults
                                 ? " does not match return type."
                                 : " does not match parameter %" +
                                       utostr(Of - Record.NumResults) + "."));
  return false;
}

// Older producers append a digit if two declarations have the same name.
void DeclarationCheck::checkName() {
  StringRef Actual = F.getName().drop_front(strlen(getBaseName(Id)));
  // With the suffix ".i32", names that continue with ".i32" or ".i321" pass, but ".i64" and
  // ".i32.1" fail: a single additional character is accepted, whatever it is. If Suffix is empty,
  // there is nothing to compare.
  if (!Suffix.empty() &&
      !(Actual.startswith(Suffix) && Actual.size() <= Suffix.size() + 1))
    fail("Overloaded intrinsic has incorrect suffix: '" + Actual +
         "'. It should be '" + Suffix + "'");
}

/// Whether \p A only allows more optimisations.
static bool isPermission(Attribute A) {
  // A declaration without one of these only loses optimisations, so checkAttributes() doesn't
  // insist on them.
  return A.hasAttribute(Attribute::WillReturn) ||
         A.hasAttribute(Attribute::Speculatable);
}

/// Whether \p A only prevents calls from being duplicated or merged.
static bool restrictsDuplication(Attribute A) {
  return A.hasAttribute(Attribute::Convergent) ||
         A.hasAttribute(Attribute::NoMerge);
}

// LLVM's passes add attributes to declarations, so additional ones are valid.
// Modules of older producers lack those that prevent duplication of atomics,
// which would only be slower.
void DeclarationCheck::checkAttributes() {
  AttributeList Actual = F.getAttributes();
  AttributeList Expected = getAttributes(F.getContext(), Id);
  // Goes from the table to the declaration and not back, which is what lets additional attributes
  // pass. Only the kind is compared, not the value of an attribute that has one. The first missing
  // attribute ends the check.
  for (unsigned Index : Expected.indexes())
    for (Attribute A : Expected.getAttributes(Index))
      if (!isPermission(A) &&
          !(Record.Facts & Atomic && restrictsDuplication(A)) &&
          !Actual.hasAttributeAtIndex(Index, A.getKindAsEnum()))
        return fail("Intrinsic has wrong parameter attributes!");
}

/// Returns the intrinsic of \p F, even if an overloaded one lacks its suffix.
static unsigned getIntendedIntrinsic(const Function &F) {
  const unsigned Id = getIntrinsicID(F);
  // The lookup with a period at the end can find the base name of an overloaded intrinsic. Its
  // declaration is then compared with the row instead of being reported as unknown.
  return Id || !F.isIntrinsic()
             ? Id
             : getIntrinsicIDFromName((F.getName() + ".").str());
}

static void checkIntrinsic(const Function &F, Report &Findings) {
  const unsigned Id = getIntendedIntrinsic(F);
  // Instruction selection would emit a call of a normal function.
  if (!Id && F.getName().startswith("llvm.kgpu."))
    return Findings.fail("Unknown intrinsic '" + F.getName() + "'");
  // Id 0, a normal function, also leaves here, so the test for unknown names has to come first.
  if (Id <= Intrinsic::last_stock_intrinsic)
    return;
  if (F.isDeclaration())
    DeclarationCheck(F, Id, Findings).run();
  else
    Findings.fail("Intrinsic functions should never be defined!", &F);
}

static void checkAttributeWords(const Function &F, Report &Findings) {
  // Each word is reduced to the part that doesn't belong in its place. Anything left over is an
  // error, and the message names just that part.
  if (AttributeWord Wrong = getAttributeWord(F).getParameterPart())
    Findings.fail("Attribute " + Wrong.getAsString() +
                      " does not apply to the function!",
                  &F);
  for (const Argument &A : F.args())
    if (AttributeWord Wrong = getAttributeWord(A).getFunctionPart())
      Findings.fail("Attribute " + Wrong.getAsString() +
                        " only applies to the function!",
                    &F);
}

/// Checks that symbol records have a first operand, the variable or null.
static void checkSymbolRecords(const Module &M, Report &Findings) {
  // A null operand still counts as an operand, so a record whose variable has become null passes.
  // Only the first empty record is reported.
  for (const NamedMDNode &List : M.named_metadata())
    if (List.getName().startswith("kgpu.symbols."))
      for (const MDNode *Record : List.operands())
        if (!Record->getNumOperands())
          return Findings.fail("A record in !" + List.getName() + " is empty");
}

bool KGPU::verifyModule(const Module &M, raw_ostream *Reasons) {
  // The GPU's rules are checked even if this fails, so that Reasons receives the errors of both.
  bool Broken = llvm::verifyModule(M, Reasons);
  Report Findings(Reasons);
  for (const Function &F : M) {
    checkIntrinsic(F, Findings);
    checkAttributeWords(F, Findings);
  }
  checkSymbolRecords(M, Findings);
  return Broken || Findings.isBroken();
}

/// Checks \p F for errors that LLVM's verifier doesn't know.
static bool violatesGPURules(const Function &F, raw_ostream *Reasons) {
  Report Findings(Reasons);
  checkAttributeWords(F, Findings);
  SmallPtrSet<const Function *, 16> Callees;
  // The set makes a callee be checked once, however often it is called. Indirect calls have no
  // called function and are skipped.
  for (const Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallBase>(&I))
      if (const Function *Callee = Call->getCalledFunction())
        if (Callees.insert(Callee).second)
          checkIntrinsic(*Callee, Findings);
  return Findings.isBroken();
}

bool KGPU::verifyFunction(const Function &F, raw_ostream *Reasons) {
  const bool Broken = llvm::verifyFunction(F, Reasons);
  // The call stands on the left because || would skip it if LLVM's verifier had already found an
  // error.
  return violatesGPURules(F, Reasons) || Broken;
}

bool KGPU::isVerifyingIR() { return VerifyIR; }

namespace {
class IRVerifier : public FunctionPass {
public:
  static char ID;
  IRVerifier() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    std::string Reasons;
    raw_string_ostream Stream(Reasons);
    if (VerifyIR ? KGPU::verifyFunction(F, &Stream)
                 : violatesGPURules(F, &Stream))
      report_fatal_error("Broken function: " + StringRef(Stream.str()));
    // Reached only if the function passed, since report_fatal_error() doesn't return. The result
    // says that the IR is unchanged.
    return false;
  }
  void getAnalysisUsage(AnalysisUsage &Usage) const override {
    Usage.setPreservesAll();
  }
};
} // namespace

// LLVM identifies the pass by the address of this variable; its value doesn't matter.
char IRVerifier::ID = 0;
INITIALIZE_PASS(IRVerifier, "kgpu-verify",
                "Verify GPU intrinsics and attributes", false, false)

FunctionPass *llvm::createIRVerifierPass() { return new IRVerifier; }
