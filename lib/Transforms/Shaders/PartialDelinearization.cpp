//===- PartialDelinearization.cpp - Branch around products with 0 ---------===//
//
// Shaders multiply the light of a source by a sample of its shadow map, which
// is 0 in the shadow. If only such a product uses a long computation, it moves
// into a branch:
//
//   light = long_computation();          t = 0;
//   c = a + light * shadow;         ->   if (shadow != 0)
//                                          t = long_computation() * shadow;
//                                        c = a + t;
//
// That needs products without NaNs and infinities. Adjacent products with the
// same factor can share a branch.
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

static cl::opt<bool> Disable("disable-partial-delinearization", cl::Hidden,
                             cl::desc("Disable Partial Delinearization pass"));
static cl::opt<unsigned>
    MinInstructions("min-branch-instructions", cl::Hidden, cl::init(50),
                    cl::desc("Minimum number of instructions to branch on"));

namespace {

/// Products, each with the factor that depends on a shadow sample.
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

/// Adjacent products with a common factor, and the instructions that only they
/// use.
struct ProductGroup {
  Value *Factor;
  SmallVector<Instruction *, 4> Results;
  SmallVector<Instruction *, 64>
      Moved; ///< Before the products, in program order.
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

/// Whether \p V is compared: then a branch may depend on it already.
static bool isCompared(const Value &V) {
  return any_of(V.users(), [](const User *U) { return isa<CmpInst>(U); });
}

/// Adds the products with a factor that depends on \p Samples alone, such as a
/// weighted sum of them.
static void findProducts(SmallVectorImpl<Instruction *> &Samples,
                         Products &Found) {
  SmallVectorImpl<Instruction *> &Read = Samples;
  SmallPtrSet<const Value *, 16> Visited;
  while (!Read.empty()) {
    Instruction &Value = *Read.pop_back_val();
    if (!Visited.insert(&Value).second)
      continue;
    for (User *U : Value.users()) {
      auto &I = cast<Instruction>(*U);
      if (isa<ExtractElementInst, CastInst>(I)) {
        Read.push_back(&I);
        continue;
      }
      // A sum is zero if all addends are.
      if (I.getOpcode() == Instruction::FAdd) {
        if (Visited.count(I.getOperand(0)) && Visited.count(I.getOperand(1)))
          Read.push_back(&I);
        continue;
      }
      if (!isProduct(I))
        continue;
      if (I.getOpcode() == Instruction::FMul)
        Read.push_back(&I);
      const auto *X = dyn_cast<Instruction>(I.getOperand(0)),
                 *Y = dyn_cast<Instruction>(I.getOperand(1));
      if (X && Y && X != Y && (X == &Value || Y == &Value) && I.hasNoNaNs() &&
          I.hasNoInfs() && !I.getType()->isVectorTy() && !isCompared(Value))
        Found[&I] = &Value;
    }
  }
}

//===----------------------------------------------------------------------===//
// Instructions that only the products use
//===----------------------------------------------------------------------===//

/// The adjacent products around \p I that can share a branch.
static SmallVector<Instruction *, 4>
getAdjacentProducts(Instruction &I, const Products &Known) {
  const Value *Factor = Known.lookup(&I);
  const auto HasSameFactor = [&](Instruction *Other) {
    return Other && Known.lookup(Other) == Factor;
  };
  Instruction *First = &I;
  while (HasSameFactor(First->getPrevNode()))
    First = First->getPrevNode();
  SmallVector<Instruction *, 4> Group;
  for (Instruction *Next = First; HasSameFactor(Next);
       Next = Next->getNextNode()) {
    // The branch provides the products, and only addends are added after it: a
    // product that is an operand of the next one ends the group.
    if (is_contained(Group, Next->getOperand(0)) ||
        is_contained(Group, Next->getOperand(1))) {
      if (is_contained(Group, &I))
        break;
      Group.clear();
    }
    Group.push_back(Next);
  }
  return Group;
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

/// The value that a product is added to, or null.
static Value *getAddend(const Instruction &Product) {
  return Product.getOpcode() == Instruction::FMul ? nullptr
                                                  : Product.getOperand(2);
}

/// Whether \p I can move to \p To, where fewer lanes may be active if the
/// branch is divergent.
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

/// Whether \p I only builds or splits vectors, which takes no instruction.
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

/// Collects the instructions that only the products use. Returns false if there
/// are too few for a branch.
static bool collectMoved(ProductGroup &Work, bool IsDivergent) {
  Instruction &First = *Work.Results.front();
  SmallPtrSet<const Value *, 32> Needed(Work.Results.begin(),
                                        Work.Results.end());
  SmallVector<Value *, 64> Worklist;
  const auto IsAddend = [&Work](const Value *V) {
    return any_of(Work.Results, [V](const Instruction *Result) {
      return getAddend(*Result) == V;
    });
  };
  for (const Instruction *Result : Work.Results)
    Worklist.push_back(
        Result->getOperand(Result->getOperand(0) == Work.Factor ? 1 : 0));
  unsigned Count = 0;
  while (!Worklist.empty()) {
    auto *I = dyn_cast<Instruction>(Worklist.pop_back_val());
    if (!I || I->getParent() != First.getParent() || I == Work.Factor ||
        Needed.count(I) || IsAddend(I) ||
        !all_of(I->users(), [&](const User *U) { return Needed.count(U); }) ||
        !canMove(*I, First, IsDivergent))
      continue;
    Needed.insert(I);
    Count += !isFree(*I);
    append_range(Worklist, I->operand_values());
  }
  if (Count < MinInstructions)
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

static void createBranch(const ProductGroup &Work) {
  BasicBlock *Head = Work.Results.front()->getParent();
  BasicBlock *Tail = SplitBlock(Head, Work.Results.front());
  Tail->setName("zero_skip_dst");
  BasicBlock *Skipped = BasicBlock::Create(Head->getContext(), "zero_skip",
                                           Head->getParent(), Tail);
  IRBuilder<> B(Head->getTerminator());
  B.CreateCondBr(
      B.CreateFCmpOEQ(Work.Factor, ConstantFP::get(Work.Factor->getType(), 0)),
      Tail, Skipped);
  Head->getTerminator()->eraseFromParent();
  Instruction *End = BranchInst::Create(Tail, Skipped);
  for (Instruction *I : Work.Moved)
    I->moveBefore(End);
  for (Instruction *Result : Work.Results) {
    Value *Product = Result;
    B.SetInsertPoint(&Tail->front());
    PHINode *Phi = B.CreatePHI(Result->getType(), 2);
    if (Value *Addend = getAddend(*Result)) {
      B.setFastMathFlags(Result->getFastMathFlags());
      B.SetInsertPoint(Result);
      Result->replaceAllUsesWith(B.CreateFAdd(Phi, Addend));
      B.SetInsertPoint(End);
      Product = B.CreateFMul(Result->getOperand(0), Result->getOperand(1));
      Result->eraseFromParent();
    } else {
      Result->replaceAllUsesWith(Phi);
      Result->moveBefore(End);
    }
    Phi->addIncoming(Constant::getNullValue(Phi->getType()), Head);
    Phi->addIncoming(Product, Skipped);
  }
}

bool PartialDelinearization::runOnFunction(Function &F) {
  if (Disable || skipFunction(F))
    return false;
  SmallVector<Instruction *, 8> Samples;
  for (Instruction &I : instructions(F))
    if (isShadowSample(I))
      Samples.push_back(&I);
  Products Known;
  findProducts(Samples, Known);
  if (Known.empty())
    return false;
  // Queried before the first branch changes the function.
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
    ProductGroup Work = {Factor, getAdjacentProducts(*Product, Known), {}};
    Handled.insert(Work.Results.begin(), Work.Results.end());
    if (!collectMoved(Work, !Uniform.count(Factor)))
      continue;
    createBranch(Work);
    // Some products are erased, and new instructions may get their addresses.
    for (Instruction *Result : Work.Results)
      Known[Result] = nullptr;
    Changed = true;
  }
  return Changed;
}
