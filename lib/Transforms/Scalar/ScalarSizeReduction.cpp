//===- ScalarSizeReduction.cpp - Narrow integer arithmetic by value range -===//
//
// Narrows 32-bit arithmetic to 16 bits if value ranges show that this doesn't
// change the result. A 16-bit division takes a fraction of the instructions:
//
//   %x = zext i16 %a to i32      %y = zext i8 %b to i16
//   %y = zext i8 %b to i32   =>  %r = udiv i16 %a, %y
//   %q = udiv i32 %x, %y         %q = zext i16 %r to i32
//
// Connected instructions are narrowed together, if that saves at least what the
// conversions of their operands and results cost. Programs that load bytes and
// store the results as bytes often need no conversions then, as in image
// filters. In functions without slow divisions, only groups that need none are
// narrowed.
//
// 64-bit arithmetic, except comparisons, is only narrowed on chips with 64-bit
// instructions, which drivers specify by metadata: on others, legalisation
// splits it anyway.
//
// Without this, some kernels that divide narrow integers run 8 to 30 % longer.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IntegerRanges.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LazyValueInfo.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace {

class ScalarSizeReduction : public FunctionPass {
public:
  static char ID;
  ScalarSizeReduction() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LazyValueInfoWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
};

/// How a narrow value is extended to its original type.
enum Extension { Zeros, Sign };

/// Finds instructions that can be narrowed, and narrows connected groups of
/// them if that is profitable.
class Reduction {
public:
  Reduction(Function &F, LazyValueInfo &Ranges, bool Divides)
      : F(F), Ranges(Ranges), Divides(Divides) {}
  bool run();

private:
  using Group = SmallVector<Instruction *, 16>;
  using Set = SmallSetVector<Instruction *, 16>;

  ConstantRange getRange(Value *V, Instruction &User) const;
  bool fits(Value *V, Instruction &User, unsigned Bits, Extension E) const;
  bool fits(Value *V, Instruction &User, unsigned Bits) const {
    return fits(V, User, Bits, Zeros) || fits(V, User, Bits, Sign);
  }
  bool operandsFit(Instruction &I, unsigned Bits, Extension E) const;
  bool isReducible(Instruction &I, unsigned Bits) const;
  unsigned getReducedBits(Instruction &I) const;

  bool isMember(const Value *V) const {
    const auto *I = dyn_cast<Instruction>(V);
    return I && Members.count(const_cast<Instruction *>(I));
  }
  bool isRoot(const Instruction &I) const;
  bool isProfitable(const Group &Values) const;

  void replaceWideUses(Instruction &I, Value &New, const Set &Narrow);
  void reduce(const Group &Values);
  Value *narrow(Value *V, unsigned Bits);
  Value *createReduced(Instruction &I, unsigned Bits);

  Function &F;
  LazyValueInfo &Ranges;
  const bool Divides;
  /// The instructions that can be narrowed, with the new width of their result,
  /// or of a comparison's operands.
  MapVector<Instruction *, unsigned> Members;
  /// The narrow value that replaces each original one.
  DenseMap<Value *, Value *> Reduced;
  /// Erased at the end, since LazyValueInfo caches ranges by address.
  SmallVector<Instruction *, 16> Replaced;
};

} // namespace

char ScalarSizeReduction::ID;
INITIALIZE_PASS_BEGIN(ScalarSizeReduction, "ScalarSizeReduction",
                      "Scalar Size Reduction", false, false)
INITIALIZE_PASS_DEPENDENCY(LazyValueInfoWrapperPass)
INITIALIZE_PASS_END(ScalarSizeReduction, "ScalarSizeReduction",
                    "Scalar Size Reduction", false, false)

FunctionPass *llvm::createScalarSizeReductionPass() {
  return new ScalarSizeReduction;
}

//===----------------------------------------------------------------------===//
// Legality
//===----------------------------------------------------------------------===//

ConstantRange Reduction::getRange(Value *V, Instruction &User) const {
  if (const auto *C = dyn_cast<ConstantInt>(V))
    return ConstantRange(C->getValue());
  // Only minimums and maximums with a constant: long chains of others would
  // take too much compile time.
  auto *Limit = dyn_cast<CallInst>(V);
  if (Limit && Limit->arg_size() == 2 &&
      isa<ConstantInt>(Limit->getArgOperand(1)))
    if (const auto Limited = KGPU::getMinMaxRange(
            *Limit, [&](Value &Operand) { return getRange(&Operand, *Limit); }))
      return *Limited;
  return Ranges.getConstantRange(V, &User, /*UndefAllowed=*/false);
}

bool Reduction::fits(Value *V, Instruction &User, unsigned Bits,
                     Extension E) const {
  const unsigned All = V->getType()->getIntegerBitWidth();
  if (Bits >= All)
    return false;
  const ConstantRange Range = getRange(V, User);
  return E == Zeros ? Range.getUnsignedMax().isIntN(Bits)
                    : Range.getSignedMin().isSignedIntN(Bits) &&
                          Range.getSignedMax().isSignedIntN(Bits);
}

bool Reduction::operandsFit(Instruction &I, unsigned Bits, Extension E) const {
  return fits(I.getOperand(0), I, Bits, E) && fits(I.getOperand(1), I, Bits, E);
}

/// Whether \p I can be computed in \p Bits bits and then extended to its type.
bool Reduction::isReducible(Instruction &I, unsigned Bits) const {
  if (I.isShift() && getRange(I.getOperand(1), I).getUnsignedMax().uge(Bits))
    return false;
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::And:
  case Instruction::Mul:
  case Instruction::Or:
  case Instruction::SExt:
  case Instruction::Select:
  case Instruction::Shl:
  case Instruction::Sub:
  case Instruction::Trunc:
  case Instruction::Xor:
  case Instruction::ZExt:
    // The low bits of the result only depend on those of the operands.
    return fits(&I, *I.getNextNode(), Bits);
  case Instruction::AShr:
    return fits(I.getOperand(0), I, Bits, Sign);
  case Instruction::LShr:
    return fits(I.getOperand(0), I, Bits, Zeros);
  case Instruction::SDiv:
  case Instruction::SRem:
  case Instruction::UDiv:
  case Instruction::URem:
    // Signed operands must not be negative, either: in 16 bits, -32768 / -1
    // would overflow.
    return operandsFit(I, Bits, Zeros);
  case Instruction::ICmp:
    return operandsFit(I, Bits, Sign) ||
           (!cast<ICmpInst>(I).isSigned() && operandsFit(I, Bits, Zeros));
  default:
    break;
  }
  switch (KGPU::getIntrinsicID(I)) {
  case Intrinsic::ctpop:
    return fits(I.getOperand(0), I, Bits, Zeros);
  case Intrinsic::kgpu_imax:
  case Intrinsic::kgpu_imin:
  case Intrinsic::smax:
  case Intrinsic::smin:
    return operandsFit(I, Bits, Sign);
  case Intrinsic::kgpu_umax:
  case Intrinsic::kgpu_umin:
  case Intrinsic::umax:
  case Intrinsic::umin:
    return operandsFit(I, Bits, Zeros);
  default:
    return false;
  }
}

/// Returns the smallest width in which \p I can be computed; 0 if it can't be
/// narrowed.
unsigned Reduction::getReducedBits(Instruction &I) const {
  const bool IsComparison = isa<ICmpInst>(I);
  const Type *T = IsComparison ? I.getOperand(0)->getType() : I.getType();
  if (!T->isIntegerTy() || isa<PHINode>(I) || I.isTerminator())
    return 0;
  const unsigned All = T->getIntegerBitWidth();
  // Without 64-bit instructions, legalisation splits the value into two words.
  if (!IsComparison && All == 64 &&
      !F.getParent()->getNamedMetadata("kgpu.has.i64.capability"))
    return 0;
  for (unsigned Bits = 16; Bits < All; Bits *= 2)
    if (isReducible(I, Bits))
      return Bits;
  return 0;
}

//===----------------------------------------------------------------------===//
// Profitability
//===----------------------------------------------------------------------===//

/// Whether \p I keeps its width, since its operands aren't narrow, and only its
/// result is truncated.
bool Reduction::isRoot(const Instruction &I) const {
  const auto IsNarrow = [&](const Value *V) {
    return isMember(V) || isa<ConstantInt>(V);
  };
  if (I.isIntDivRem())
    return !all_of(I.operands(), IsNarrow);
  return none_of(I.operands(), [&](const Value *V) { return isMember(V); });
}

/// Estimates how many instructions narrowing \p I saves.
static float getSavings(const Instruction &I) {
  const bool IsWide = I.getType()->isIntegerTy(64);
  switch (I.getOpcode()) {
  case Instruction::SDiv:
  case Instruction::SRem:
  case Instruction::UDiv:
  case Instruction::URem:
    return 30;
  case Instruction::Add:
  case Instruction::Sub:
    return IsWide ? 2 : 0.5;
  case Instruction::Mul:
    return 0.5;
  default:
    return IsWide ? 1 : 0.5;
  }
}

/// Whether \p I is a conversion that can also use a narrow operand.
static bool acceptsAnyWidth(const User &I) {
  return isa<TruncInst, SIToFPInst, UIToFPInst>(I);
}

/// Whether narrowing the group saves more than the new conversions cost. In
/// functions without slow divisions, a group must not need any.
bool Reduction::isProfitable(const Group &Values) const {
  constexpr float ConversionCost = 1.25;
  float Savings = 0;
  unsigned NumExtended = 0;
  SmallPtrSet<const Value *, 16> Truncated;
  for (const Instruction *I : Values) {
    if (isRoot(*I)) {
      if (!isa<ZExtInst, SExtInst>(I))
        Truncated.insert(I);
      continue;
    }
    Savings += getSavings(*I);
    for (const Value *Operand : I->operands())
      if (!isMember(Operand) && !isa<Constant, ZExtInst, SExtInst>(Operand))
        Truncated.insert(Operand);
    NumExtended += !isa<ICmpInst>(I) && !all_of(I->users(), [&](const User *U) {
      return isMember(U) || acceptsAnyWidth(*U);
    });
  }
  const unsigned NumConversions = Truncated.size() + NumExtended;
  return Divides ? Savings >= ConversionCost * NumConversions : !NumConversions;
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Returns the low \p Bits bits of \p V: the narrowed instruction, or else a
/// truncation right after the definition.
Value *Reduction::narrow(Value *V, unsigned Bits) {
  Type *T = Type::getIntNTy(F.getContext(), Bits);
  if (auto *C = dyn_cast<ConstantInt>(V))
    return ConstantInt::get(T, C->getValue().trunc(Bits));
  Value *&Known = Reduced[V];
  if (Known && Known->getType() == T)
    return Known;
  auto *I = dyn_cast<Instruction>(V);
  // The low bits of a cast are those of its source.
  if (isa_and_nonnull<TruncInst, SExtInst, ZExtInst>(I)) {
    Value *Source = I->getOperand(0);
    const unsigned Has = Source->getType()->getIntegerBitWidth();
    if (Has >= Bits)
      return Has == Bits ? Source : narrow(Source, Bits);
    return Known = IRBuilder<>(I).CreateIntCast(Source, T, isa<SExtInst>(I));
  }
  IRBuilder<> B(isa_and_nonnull<PHINode>(I) ? I->getParent()->getFirstNonPHI()
                : I                         ? I->getNextNode()
                    : &*F.getEntryBlock().getFirstInsertionPt());
  return Known = B.CreateTrunc(V, T);
}

/// Whether the narrow result of \p I has to be zero-extended, since \p I is
/// only narrowed if its operands are zero-extended. Ranges don't always show
/// that: LazyValueInfo doesn't know all of these intrinsics.
static bool isUnsigned(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::LShr:
  case Instruction::SDiv:
  case Instruction::SRem:
  case Instruction::UDiv:
  case Instruction::URem:
    return true;
  default:
    break;
  }
  switch (KGPU::getIntrinsicID(I)) {
  case Intrinsic::kgpu_umax:
  case Intrinsic::kgpu_umin:
  case Intrinsic::umax:
  case Intrinsic::umin:
    return true;
  default:
    return false;
  }
}

/// Creates the same operation as \p I in \p Bits bits.
Value *Reduction::createReduced(Instruction &I, unsigned Bits) {
  if (isa<CastInst>(I))
    return narrow(&I, Bits);
  IRBuilder<> B(&I);
  if (auto *Select = dyn_cast<SelectInst>(&I))
    return B.CreateSelect(Select->getCondition(),
                          narrow(Select->getTrueValue(), Bits),
                          narrow(Select->getFalseValue(), Bits));
  SmallVector<Value *, 2> Operands;
  for (Use &Operand : I.operands())
    if (!isa<Function>(Operand))
      Operands.push_back(narrow(Operand, Bits));
  // The operands of divisions aren't negative (isReducible).
  if (I.getOpcode() == Instruction::SDiv)
    return B.CreateUDiv(Operands[0], Operands[1]);
  if (I.getOpcode() == Instruction::SRem)
    return B.CreateURem(Operands[0], Operands[1]);
  if (isa<BinaryOperator>(I))
    return B.CreateBinOp(Instruction::BinaryOps(I.getOpcode()), Operands[0],
                         Operands[1]);
  return B.CreateCall(KGPU::getDeclaration(F.getParent(),
                                           KGPU::getIntrinsicID(I),
                                           B.getIntNTy(Bits)),
                      Operands);
}

/// Replaces the uses of \p I outside of \p Narrow with an extension of \p New.
/// Conversions use \p New itself if possible.
void Reduction::replaceWideUses(Instruction &I, Value &New, const Set &Narrow) {
  const unsigned Bits = New.getType()->getIntegerBitWidth();
  const bool HasSign =
      !isUnsigned(I) && !fits(&I, *I.getNextNode(), Bits, Zeros);
  for (User *U : I.users()) {
    auto *Cast = dyn_cast<CastInst>(U);
    if (!Cast || !acceptsAnyWidth(*U) || Narrow.contains(Cast))
      continue;
    Type *T = Cast->getType();
    IRBuilder<> B(Cast);
    Value *Result;
    if (!isa<TruncInst>(Cast) && !HasSign)
      Result = B.CreateUIToFP(&New, T);
    else if (isa<SIToFPInst>(Cast))
      Result = B.CreateSIToFP(&New, T);
    else if (isa<TruncInst>(Cast) && T->getIntegerBitWidth() <= Bits)
      Result = B.CreateTrunc(&New, T);
    else
      continue;
    Cast->replaceAllUsesWith(Result);
    Replaced.push_back(Cast);
  }
  Value *Wide = IRBuilder<>(&I).CreateIntCast(&New, I.getType(), HasSign);
  I.replaceUsesWithIf(Wide, [&](const Use &U) {
    return !Narrow.contains(cast<Instruction>(U.getUser()));
  });
}

void Reduction::reduce(const Group &Values) {
  // Collected first, since isRoot depends on the original operands.
  Set Narrow;
  for (Instruction *I : Values)
    if (!isRoot(*I))
      Narrow.insert(I);
  for (Instruction *I : Narrow) {
    const unsigned Bits = Members.lookup(I);
    if (isa<ICmpInst>(I)) {
      for (Use &Operand : I->operands())
        Operand = narrow(Operand, Bits);
      continue;
    }
    Value *New = createReduced(*I, Bits);
    Reduced[I] = New;
    Replaced.push_back(I);
    replaceWideUses(*I, *New, Narrow);
  }
}

bool Reduction::run() {
  for (Instruction &I : instructions(F))
    if (const unsigned Bits = getReducedBits(I))
      Members[&I] = Bits;
  EquivalenceClasses<Instruction *> Connected;
  for (const auto &[I, Bits] : Members)
    for (Value *Operand : I->operands())
      if (isMember(Operand))
        Connected.unionSets(I, cast<Instruction>(Operand));
  MapVector<Instruction *, Group> Groups;
  for (const auto &[I, Bits] : Members)
    if (Connected.findLeader(I) != Connected.member_end())
      Groups[Connected.getLeaderValue(I)].push_back(I);
  bool Changed = false;
  for (const auto &[Leader, Values] : Groups)
    if (isProfitable(Values)) {
      reduce(Values);
      Changed = true;
    }
  for (Instruction *I : reverse(Replaced))
    if (I->use_empty())
      I->eraseFromParent();
  return Changed;
}

/// Whether \p I is a division that takes much longer than in 16 bits.
static bool isSlowDivision(const Instruction &I) {
  return I.isIntDivRem() && !isa<Constant>(I.getOperand(1)) &&
         I.getType()->isIntegerTy() && I.getType()->getIntegerBitWidth() > 16;
}

/// Whether \p F extends narrow integers, and truncates results or converts them
/// to floating point.
static bool computesWithBytes(const Function &F) {
  return any_of(instructions(F),
                [](const Instruction &I) {
                  return isa<SExtInst, ZExtInst>(I) &&
                         I.getOperand(0)->getType()->getScalarSizeInBits() > 1;
                }) &&
         any_of(instructions(F), [](const Instruction &I) {
           return acceptsAnyWidth(I) &&
                  I.getOperand(0)->getType()->isIntegerTy() &&
                  isa<BinaryOperator, CallInst, SelectInst>(I.getOperand(0));
         });
}

bool ScalarSizeReduction::runOnFunction(Function &F) {
  const bool Divides = any_of(instructions(F), isSlowDivision);
  // In other functions, conversions would cost more than narrowing saves.
  if (!Divides && !computesWithBytes(F))
    return false;
  return Reduction(F, getAnalysis<LazyValueInfoWrapperPass>().getLVI(), Divides)
      .run();
}
