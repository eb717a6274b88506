//===- AddressArithmetic.cpp - What LLVM would fold to expressions --------===//

#include "Interface/Library/AddressArithmetic.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

#define FOLD_OPERATION(PREFIX)                                                 \
  PREFIX##_ZN4llvm28ConstantFoldBinaryOpOperandsEjPNS_8ConstantES1_RKNS_10DataLayoutE
#define SIMPLIFY(PREFIX)                                                       \
  PREFIX##_ZN4llvm19SimplifyInstructionEPNS_11InstructionERKNS_13SimplifyQueryEPNS_25OptimizationRemarkEmitterE
#define SIMPLIFY_COMPARE(PREFIX)                                               \
  PREFIX##_ZN4llvm16SimplifyICmpInstEjPNS_5ValueES1_RKNS_13SimplifyQueryE
#define FOLD_INTO_CHOICE(PREFIX)                                               \
  PREFIX##_ZN4llvm16InstCombinerImpl16FoldOpIntoSelectERNS_11InstructionEPNS_10SelectInstE

extern "C" Constant *FOLD_OPERATION(__real_)(unsigned Opcode, Constant *X,
                                             Constant *Y, const DataLayout &DL);
extern "C" Value *SIMPLIFY(__real_)(Instruction *I, const SimplifyQuery &Query,
                                    OptimizationRemarkEmitter *Remarks);
extern "C" Value *SIMPLIFY_COMPARE(__real_)(unsigned Predicate, Value *X,
                                            Value *Y,
                                            const SimplifyQuery &Query);
extern "C" Instruction *FOLD_INTO_CHOICE(__real_)(void *Combiner,
                                                  Instruction &Operation,
                                                  SelectInst *Choice);

extern "C" Constant *FOLD_OPERATION(__wrap_)(unsigned Opcode, Constant *X,
                                             Constant *Y,
                                             const DataLayout &DL) {
  return KGPU::unlessOfAddress(FOLD_OPERATION(__real_)(Opcode, X, Y, DL));
}

/// An expression that is there already may take the place of \p I.
extern "C" Value *SIMPLIFY(__wrap_)(Instruction *I, const SimplifyQuery &Query,
                                    OptimizationRemarkEmitter *Remarks) {
  Value *Result = SIMPLIFY(__real_)(I, Query, Remarks);
  return Result && KGPU::dependsOnAddress(*Result) &&
                 !is_contained(I->operand_values(), Result)
             ? nullptr
             : Result;
}

extern "C" Value *SIMPLIFY_COMPARE(__wrap_)(unsigned Predicate, Value *X,
                                            Value *Y,
                                            const SimplifyQuery &Query) {
  Value *Result = SIMPLIFY_COMPARE(__real_)(Predicate, X, Y, Query);
  return Result && KGPU::dependsOnAddress(*Result) ? nullptr : Result;
}

/// Instruction combining moves an operation into a choice that has a constant,
/// where it will fold. One with an address doesn't, and in "max(n ? n :
/// address, 1)" the maximum would move out again, and in, for ever.
extern "C" Instruction *FOLD_INTO_CHOICE(__wrap_)(void *Combiner,
                                                  Instruction &Operation,
                                                  SelectInst *Choice) {
  const auto Folds = [](const Value *Chosen) {
    return isa<Constant>(Chosen) && !KGPU::dependsOnAddress(*Chosen);
  };
  return Folds(Choice->getTrueValue()) || Folds(Choice->getFalseValue())
             ? FOLD_INTO_CHOICE(__real_)(Combiner, Operation, Choice)
             : nullptr;
}
