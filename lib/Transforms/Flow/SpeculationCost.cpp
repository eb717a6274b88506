//===- SpeculationCost.cpp - What both arms of a branch may cost ----------===//

#include "Transforms/Flow/SpeculationCost.h"
#include "IR/AttributeWord.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using KGPU::SpeculationCost;

static cl::opt<unsigned>
    Threshold("bb-spec-threshold", cl::Hidden, cl::init(3),
              cl::desc("What an arm may cost that all lanes compute"));

/// Null where \p M has no such flag with a number.
static const ConstantInt *getChoice(const Module &M, StringRef Name) {
  return mdconst::dyn_extract_or_null<ConstantInt>(
      M.getModuleFlag(("simplifycfg." + Name).str()));
}

SpeculationCost::SpeculationCost(const Function &F)
    : Limit(Threshold), Chosen(Threshold.getNumOccurrences()) {
  if (getAttributeWord(F).getSchedulerHint() == 1) {
    ShuffleVector = 1;
    Chosen = true;
  }
  const std::pair<StringRef, unsigned &> Numbers[] = {
      {"ifconvert.threshold", Limit},
      {"ifconvert.shufflevector.cost", ShuffleVector},
      {"ifconvert.threshold.uniform", LongestSkippedArm}};
  for (const auto &[Name, Number] : Numbers)
    if (const ConstantInt *Choice = getChoice(*F.getParent(), Name)) {
      Number = Choice->getZExtValue();
      Chosen = true;
    }
  if (const ConstantInt *Choice =
          getChoice(*F.getParent(), "support.extra.instr"))
    Chosen |= FloatsAreCheap = !Choice->isZero();
}

static unsigned getCallCost(const Instruction &Call) {
  switch (KGPU::getIntrinsicID(Call)) {
  // Bits of the instruction that reads or computes the value.
  case Intrinsic::kgpu_absneg:
  case Intrinsic::kgpu_iabsneg:
  case Intrinsic::kgpu_clamp:
    return 0;
  default:
    return 1;
  }
}

unsigned SpeculationCost::getCost(const Instruction &I) const {
  switch (I.getOpcode()) {
  case Instruction::BitCast:
    return 0;
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::AShr:
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
  case Instruction::Load:
  case Instruction::Trunc:
  case Instruction::ZExt:
  case Instruction::SExt:
  case Instruction::ICmp:
  case Instruction::FCmp:
  case Instruction::FSub:
  case Instruction::FDiv:
    return 1;
  case Instruction::GetElementPtr:
    return cast<GEPOperator>(I).hasAllConstantIndices() ? 1 : Never;
  case Instruction::FAdd:
  case Instruction::FMul:
  case Instruction::FPTrunc:
  case Instruction::FPExt:
  case Instruction::IntToPtr:
    return FloatsAreCheap ? 1 : Never;
  case Instruction::Select: {
    // A choice by equality joins the comparisons around it.
    const auto *Compare = dyn_cast<ICmpInst>(I.getOperand(0));
    return !I.getType()->isIntegerTy(1) || !Compare || !Compare->isEquality();
  }
  case Instruction::ExtractElement:
    return isa<Constant>(I.getOperand(1)) ? 0 : Never;
  case Instruction::InsertElement:
    return FloatsAreCheap && isa<Constant>(I.getOperand(2)) ? 0 : Never;
  case Instruction::ShuffleVector:
    return ShuffleVector;
  case Instruction::Call:
    return getCallCost(I);
  default:
    return Never;
  }
}

bool SpeculationCost::isCheap(const BasicBlock &Arm) const {
  uint64_t Cost = 0;
  for (const Instruction &I : Arm.instructionsWithoutDebug())
    if (!I.isTerminator() && KGPU::getIntrinsicID(I) != Intrinsic::kgpu_kill) {
      if (!isSafeToSpeculativelyExecute(&I))
        return false;
      Cost += getCost(I);
    }
  return Cost <= Limit;
}
