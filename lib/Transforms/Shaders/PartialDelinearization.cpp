//===- PartialDelinearization.cpp - No light in the shadow ----------------===//
//
// Shaders multiply what a light gives by what a shadow map lets through. Where
// that is nothing, the light need not be computed: a long computation that only
// such a product uses moves behind a branch.
//
//===----------------------------------------------------------------------===//

#include "Analysis/Uniformity.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    KeepShadowed("disable-partial-delinearization", cl::Hidden,
                 cl::desc("Disable Partial Delinearization pass"));
static cl::opt<unsigned>
    LeastInstructions("min-branch-instructions", cl::Hidden, cl::init(50),
                      cl::desc("Minimum number of instructions to branch on"));

namespace {

/// Products, each with the factor that comes from a shadow map.
using Products = MapVector<Instruction *, Value *>;

class PartialDelinearization : public FunctionPass {
public:
  static char ID;
  PartialDelinearization() : FunctionPass(ID) {}
  StringRef getPassName() const override {
    return "Partial Delinearization Pass";
  }
  bool runOnFunction(Function &F) override;
};

/// Products in a row with the same factor, and what only they need.
struct Guarded {
  Value *Factor;
  SmallVector<Instruction *, 4> Results;
  SmallVector<Instruction *, 64> Moved; ///< in front of them, in their order
};

} // namespace

char PartialDelinearization::ID;
INITIALIZE_PASS(PartialDelinearization, "PartialDelinearization",
                "Partial Delinearization Pass", false, false)

FunctionPass *llvm::createPartialDelinearizationPass() {
  return new PartialDelinearization;
}

//===----------------------------------------------------------------------===//
// Products
//===----------------------------------------------------------------------===//

static bool isShadowSample(const Instruction &I) {
  if (getIntrinsicID(I) != Intrinsic::kgpu_fsample)
    return false;
  const auto *Attributes =
      dyn_cast<ConstantInt>(I.getOperand(fsample::Attributes));
  return Attributes &&
         TextureAttributes::IsShadow.get(Attributes->getZExtValue());
}

static bool isProduct(const Instruction &I) {
  return I.getOpcode() == Instruction::FMul ||
         getIntrinsicID(I) == Intrinsic::kgpu_mad;
}

/// Whether a branch asks for \p V already.
static bool isCompared(const Value &V) {
  return any_of(V.users(), [](const User *U) { return isa<CmpInst>(U); });
}

/// Adds the products that use what \p Sample has read.
static void findProducts(Instruction &Sample, Products &Found) {
  SmallVector<Instruction *, 8> Read = {&Sample};
  while (!Read.empty()) {
    Instruction &Value = *Read.pop_back_val();
    for (User *U : Value.users()) {
      auto &I = cast<Instruction>(*U);
      if (isa<ExtractElementInst, CastInst>(I)) {
        Read.push_back(&I);
        continue;
      }
      const bool IsSum = I.getOpcode() == Instruction::FAdd;
      if (!IsSum && !isProduct(I))
        continue;
      auto *X = dyn_cast<Instruction>(I.getOperand(0)),
           *Y = dyn_cast<Instruction>(I.getOperand(1));
      if (!X || !Y || X == Y)
        continue;
      const bool JoinsProducts = Found.count(X) && Found.count(Y);
      if (JoinsProducts && I.getOpcode() != Instruction::Call)
        Read.push_back(&I);
      else if (!IsSum && (X == &Value || Y == &Value) && I.hasNoNaNs() &&
               I.hasNoInfs() && !I.getType()->isVectorTy() &&
               !isCompared(Value))
        Found[&I] = &Value;
    }
  }
}

//===----------------------------------------------------------------------===//
// What only they need
//===----------------------------------------------------------------------===//

/// The products around \p I that can be skipped together.
static SmallVector<Instruction *, 4> getRow(Instruction &I,
                                            const Products &Known) {
  const Value *Factor = Known.lookup(&I);
  const auto Belongs = [&](Instruction *Other) {
    return Other && Known.lookup(Other) == Factor;
  };
  Instruction *First = &I;
  while (Belongs(First->getPrevNode()))
    First = First->getPrevNode();
  SmallVector<Instruction *, 4> Row;
  for (Instruction *Next = First; Belongs(Next); Next = Next->getNextNode()) {
    // What the row gives is known behind it, where only the sums are.
    if (is_contained(Row, Next->getOperand(0)) ||
        is_contained(Row, Next->getOperand(1))) {
      if (is_contained(Row, &I))
        break;
      Row.clear();
    }
    Row.push_back(Next);
  }
  return Row;
}

static bool readsRegister(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_global_fget_reg:
  case Intrinsic::kgpu_global_iget_reg:
  case Intrinsic::kgpu_global_vec_get_reg:
  case Intrinsic::kgpu_interpolate:
    return true;
  default:
    return false;
  }
}

/// The number that a product is added to, or null.
static Value *getAddend(const Instruction &Product) {
  return Product.getOpcode() == Instruction::FMul ? nullptr
                                                  : Product.getOperand(2);
}

/// Whether \p I gives the same result in front of \p To, where fewer pixels may
/// be.
static bool canMove(const Instruction &I, const Instruction &To,
                    bool IsDivergent) {
  if (isa<PHINode>(I) || I.mayWriteToMemory() || I.mayThrow() ||
      readsRegister(I) ||
      (IsDivergent && (isImplicitGradientInstruction(I) ||
                       isSubgroupInstructionThatDependsOnWhoAreActive(I))))
    return false;
  return !I.mayReadFromMemory() ||
         none_of(
             make_range(I.getIterator(), To.getIterator()),
             [](const Instruction &Other) { return Other.mayWriteToMemory(); });
}

/// Only names the parts of a vector.
static bool isFree(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_fcreate_map2:
  case Intrinsic::kgpu_fcreate_map3:
  case Intrinsic::kgpu_icreate_map2:
  case Intrinsic::kgpu_icreate_map3:
    return true;
  default:
    return isa<ExtractElementInst>(I);
  }
}

/// Finds what only \p Work.Results use; false if that is not worth a branch.
static bool findMoved(Guarded &Work, bool IsDivergent) {
  Instruction &First = *Work.Results.front();
  SmallPtrSet<const Value *, 32> Needed(Work.Results.begin(),
                                        Work.Results.end());
  SmallVector<Value *, 64> Asked;
  const auto IsAddend = [&Work](const Value *V) {
    return any_of(Work.Results, [V](const Instruction *Result) {
      return getAddend(*Result) == V;
    });
  };
  for (const Instruction *Result : Work.Results)
    Asked.push_back(
        Result->getOperand(Result->getOperand(0) == Work.Factor ? 1 : 0));
  unsigned Count = 0;
  while (!Asked.empty()) {
    auto *I = dyn_cast<Instruction>(Asked.pop_back_val());
    if (!I || I->getParent() != First.getParent() || I == Work.Factor ||
        Needed.count(I) || IsAddend(I) ||
        !all_of(I->users(), [&](const User *U) { return Needed.count(U); }) ||
        !canMove(*I, First, IsDivergent))
      continue;
    Needed.insert(I);
    Count += !isFree(*I);
    append_range(Asked, I->operand_values());
  }
  if (Count < LeastInstructions)
    return false;
  for (Instruction &I :
       make_range(First.getParent()->begin(), First.getIterator()))
    if (Needed.count(&I))
      Work.Moved.push_back(&I);
  return true;
}

//===----------------------------------------------------------------------===//
// The branch
//===----------------------------------------------------------------------===//

static void guard(const Guarded &Work) {
  BasicBlock *Before = Work.Results.front()->getParent();
  BasicBlock *Behind = SplitBlock(Before, Work.Results.front());
  Behind->setName("zero_skip_dst");
  BasicBlock *Light = BasicBlock::Create(Before->getContext(), "zero_skip",
                                         Before->getParent(), Behind);
  IRBuilder<> B(Before->getTerminator());
  B.CreateCondBr(
      B.CreateFCmpOEQ(Work.Factor, ConstantFP::get(Work.Factor->getType(), 0)),
      Behind, Light);
  Before->getTerminator()->eraseFromParent();
  Instruction *End = BranchInst::Create(Behind, Light);
  for (Instruction *I : Work.Moved)
    I->moveBefore(End);
  for (Instruction *Result : Work.Results) {
    Value *Product = Result;
    B.SetInsertPoint(&Behind->front());
    PHINode *Either = B.CreatePHI(Result->getType(), 2);
    if (Value *Addend = getAddend(*Result)) {
      B.setFastMathFlags(Result->getFastMathFlags());
      B.SetInsertPoint(Result);
      Result->replaceAllUsesWith(B.CreateFAdd(Either, Addend));
      B.SetInsertPoint(End);
      Product = B.CreateFMul(Result->getOperand(0), Result->getOperand(1));
      Result->eraseFromParent();
    } else {
      Result->replaceAllUsesWith(Either);
      Result->moveBefore(End);
    }
    Either->addIncoming(Constant::getNullValue(Either->getType()), Before);
    Either->addIncoming(Product, Light);
  }
}

bool PartialDelinearization::runOnFunction(Function &F) {
  if (KeepShadowed || skipFunction(F))
    return false;
  Products Known;
  for (Instruction &I : instructions(F))
    if (isShadowSample(I))
      findProducts(I, Known);
  if (Known.empty())
    return false;
  // Asked before the first branch changes the function.
  const Uniformity Values(F);
  SmallPtrSet<const Value *, 8> Uniform;
  for (const auto &[Product, Factor] : Known)
    if (Values.isUniform(*cast<Instruction>(Factor)))
      Uniform.insert(Factor);
  SmallPtrSet<const Instruction *, 16> Handled;
  bool Changed = false;
  for (const auto &[Product, Factor] : Known) {
    if (Handled.count(Product))
      continue;
    Guarded Work = {Factor, getRow(*Product, Known), {}};
    Handled.insert(Work.Results.begin(), Work.Results.end());
    if (!findMoved(Work, !Uniform.count(Factor)))
      continue;
    guard(Work);
    // It erases some of them, whose addresses new instructions may get.
    for (Instruction *Result : Work.Results)
      Known[Result] = nullptr;
    Changed = true;
  }
  return Changed;
}
