//===- SampleFeedback.cpp - Lower samples that request feedback -----------===//
//
// Lowers samples that request feedback. If a driver loads only parts of a
// texture, it needs to know which parts shaders sample. So a shader sets bits
// for the sampled parts in a bitmap in memory. The texture unit computes which
// bits, in eight steps, each of which is a separate texture instruction with
// the index of the step:
//
//   sample with feedback   =>   for each N from 0 to 7:
//                                 address, bits = sample with feedback, step N
//                                 if (bits)
//                                   atomic_or(address, bits)
//
// No ordinary sample remains, and the result of the call becomes undefined.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Expansion/ExpansionPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
class SampleFeedback : public FunctionPass {
public:
  static char ID;
  SampleFeedback() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace

char SampleFeedback::ID;
INITIALIZE_PASS(SampleFeedback, "kgpu-sample-feedback",
                "Lower samples that request feedback", false, false)

FunctionPass *llvm::createSampleFeedbackPass() { return new SampleFeedback; }

static bool requestsFeedback(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_fsample:
  case Intrinsic::kgpu_gather_4x:
  case Intrinsic::kgpu_isample: {
    const auto *Word = dyn_cast<ConstantInt>(I.getOperand(fsample::Attributes));
    return Word && TextureAttributes::Feedback.get(Word->getZExtValue()) &&
           !TextureAttributes::LowLevelFeedback.get(Word->getZExtValue());
  }
  default:
    return false;
  }
}

/// Clones \p Sample for step \p N. The result is a 64-bit address and 64 bits.
static Value *createStep(IRBuilder<> &B, const CallInst &Sample, unsigned N) {
  SmallVector<Value *, 8> Arguments(Sample.args());
  uint64_t Word = cast<ConstantInt>(Arguments[0])->getZExtValue();
  TextureAttributes::LowLevelFeedback.set(Word, 1);
  TextureAttributes::FeedbackMask.set(Word, N);
  Arguments[fsample::Attributes] = B.getInt32(Word);
  SmallVector<Type *, 4> Types{FixedVectorType::get(B.getInt32Ty(), 4)};
  const unsigned Id = getIntrinsicID(Sample);
  if (Id == Intrinsic::kgpu_isample)
    Types.push_back(Arguments[isample::IDs]->getType());
  Types.push_back(Arguments[fsample::Coordinates]->getType());
  Types.push_back(Arguments[fsample::Operand]->getType());
  CallInst *Step = B.CreateCall(
      KGPU::getDeclaration(B.GetInsertBlock()->getModule(), Id, Types),
      Arguments);
  Step->copyMetadata(Sample);
  return Step;
}

/// The address in the first two elements of \p Result.
static Value *createAddress(IRBuilder<> &B, Value *Result) {
  Module *M = B.GetInsertBlock()->getModule();
  Value *Address = B.CreateExtractElement(Result, uint64_t(0));
  if (M->getDataLayout().getPointerSizeInBits(GLOBAL_ADDR_SPACE) == 64)
    Address =
        B.CreateCall(KGPU::getDeclaration(M, Intrinsic::kgpu_compose_i64),
                     {Address, B.CreateExtractElement(Result, uint64_t(1))});
  return B.CreateIntToPtr(Address,
                          B.getInt32Ty()->getPointerTo(GLOBAL_ADDR_SPACE));
}

static void expand(CallInst &Sample) {
  constexpr unsigned Steps = 8;
  IRBuilder<> B(&Sample);
  for (unsigned N = 0; N != Steps; ++N) {
    Value *Result = createStep(B, Sample, N);
    Value *Bits[] = {B.CreateExtractElement(Result, uint64_t(2)),
                     B.CreateExtractElement(Result, uint64_t(3))};
    B.SetInsertPoint(SplitBlockAndInsertIfThen(
        B.CreateIsNotNull(B.CreateOr(Bits[0], Bits[1])), &Sample,
        /*Unreachable=*/false));
    Value *Address = createAddress(B, Result);
    for (unsigned Word = 0; Word != 2; ++Word)
      B.CreateAtomicRMW(AtomicRMWInst::Or,
                        B.CreateConstGEP1_32(B.getInt32Ty(), Address, Word),
                        Bits[Word], Align(4), AtomicOrdering::Monotonic);
    B.SetInsertPoint(&Sample);
  }
  Sample.replaceAllUsesWith(UndefValue::get(Sample.getType()));
  Sample.eraseFromParent();
}

bool SampleFeedback::runOnFunction(Function &F) {
  SmallVector<CallInst *, 4> Samples;
  for (Instruction &I : instructions(F))
    if (requestsFeedback(I))
      Samples.push_back(cast<CallInst>(&I));
  for (CallInst *Sample : Samples)
    expand(*Sample);
  return !Samples.empty();
}
