//===- AddressArithmetic.cpp - Don't fold arithmetic on addresses ---------===//
//
// Integers computed from the address of a variable stay instructions, like
// those computed from a pointer argument: as constant expressions, no pass
// could lower them (IR/Rewrite/AddressExpressions.h). So the functions below
// return no such constant.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/AddressExpressions.h"
#include "IR/ValueSearch.h"
#include "Interface/Optimizer/ZeroDivisors.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

#define FOLD_OPERATION(PREFIX)                                                 \
  PREFIX##_ZN4llvm28ConstantFoldBinaryOpOperandsEjPNS_8ConstantES1_RKNS_10DataLayoutE
#define SIMPLIFY(PREFIX)                                                       \
  PREFIX##_ZN4llvm19SimplifyInstructionEPNS_11InstructionERKNS_13SimplifyQueryEPNS_25OptimizationRemarkEmitterE
#define SIMPLIFY_COMPARE(PREFIX)                                               \
  PREFIX##_ZN4llvm16SimplifyICmpInstEjPNS_5ValueES1_RKNS_13SimplifyQueryE
#define VISIT_XOR(PREFIX)                                                      \
  PREFIX##_ZN4llvm16InstCombinerImpl8visitXorERNS_14BinaryOperatorE
#define VISIT_PTRTOINT(PREFIX)                                                 \
  PREFIX##_ZN4llvm16InstCombinerImpl13visitPtrToIntERNS_12PtrToIntInstE
#define FOLD_INTO_SELECT(PREFIX)                                               \
  PREFIX##_ZN4llvm16InstCombinerImpl16FoldOpIntoSelectERNS_11InstructionEPNS_10SelectInstE
#define CAST_POINTER(PREFIX)                                                   \
  PREFIX##_ZN4llvm8CastInst22CreateBitOrPointerCastEPNS_5ValueEPNS_4TypeERKNS_5TwineEPNS_11InstructionE

extern "C" Constant *FOLD_OPERATION(__real_)(unsigned Opcode, Constant *X,
                                             Constant *Y, const DataLayout &DL);
extern "C" Value *SIMPLIFY(__real_)(Instruction *I, const SimplifyQuery &Query,
                                    OptimizationRemarkEmitter *Remarks);
extern "C" Value *SIMPLIFY_COMPARE(__real_)(unsigned Predicate, Value *X,
                                            Value *Y,
                                            const SimplifyQuery &Query);
extern "C" Instruction *VISIT_XOR(__real_)(void *Combiner,
                                           BinaryOperator &Operation);
extern "C" Instruction *VISIT_PTRTOINT(__real_)(void *Combiner,
                                                PtrToIntInst &Number);
extern "C" Instruction *FOLD_INTO_SELECT(__real_)(void *Combiner,
                                                  Instruction &Operation,
                                                  SelectInst *Select);

extern "C" CastInst *CAST_POINTER(__real_)(Value *V, Type *T, const Twine &Name,
                                           Instruction *Place);

extern "C" Constant *FOLD_OPERATION(__wrap_)(unsigned Opcode, Constant *X,
                                             Constant *Y,
                                             const DataLayout &DL) {
  return KGPU::discardIfAddress(FOLD_OPERATION(__real_)(Opcode, X, Y, DL));
}

static Value *simplify(Instruction *I, const SimplifyQuery &Query,
                       OptimizationRemarkEmitter *Remarks) {
  if (!I->isIntDivRem())
    return SIMPLIFY(__real_)(I, Query, Remarks);
  Value *Result = KGPU::simplifyDivision(
      *I, Query.CxtI ? Query : Query.getWithInstruction(I));
  // In unreachable code, an instruction may be its own operand.
  return Result == I ? UndefValue::get(I->getType()) : Result;
}

/// Operands may be returned, since they are constant expressions already.
extern "C" Value *SIMPLIFY(__wrap_)(Instruction *I, const SimplifyQuery &Query,
                                    OptimizationRemarkEmitter *Remarks) {
  Value *Result = simplify(I, Query, Remarks);
  return is_contained(I->operand_values(), Result)
             ? Result
             : KGPU::discardIfAddress(Result);
}

/// Whether PHIs and selects merge many addresses to \p V. A comparison looks at
/// each: 500 statements "if (p == a) p = b;" took cubic time.
static bool mayBeManyAddresses(const Value &V) {
  constexpr unsigned MaxSources = 64;
  const auto Judge = [](const Value &Source) {
    return Source.getType()->isPointerTy() &&
                   isa<PHINode, SelectInst, GetElementPtrInst>(Source)
               ? KGPU::Verdict::Open
               : KGPU::Verdict::Accepted;
  };
  return V.getType()->isPointerTy() &&
         !KGPU::acceptsSources(V, Judge, MaxSources);
}

extern "C" Value *SIMPLIFY_COMPARE(__wrap_)(unsigned Predicate, Value *X,
                                            Value *Y,
                                            const SimplifyQuery &Query) {
  return mayBeManyAddresses(*X) || mayBeManyAddresses(*Y)
             ? nullptr
             : KGPU::discardIfAddress(
                   SIMPLIFY_COMPARE(__real_)(Predicate, X, Y, Query));
}

/// InstCombine turns "(x ^ A) ^ B" into "(x ^ B) ^ A" if A is a constant
/// vector, and back if B is constant, too. With addresses, which it can't fold,
/// that never ends.
extern "C" Instruction *VISIT_XOR(__wrap_)(void *Combiner,
                                           BinaryOperator &Operation) {
  const bool DependsOnAddress =
      Operation.getType()->isVectorTy() &&
      any_of(Operation.operand_values(),
             [](const Value *V) { return KGPU::dependsOnAddress(*V); });
  return DependsOnAddress ? nullptr : VISIT_XOR(__real_)(Combiner, Operation);
}

/// InstCombine would first convert the address to an integer of the size of a
/// pointer, as a constant expression.
extern "C" Instruction *VISIT_PTRTOINT(__wrap_)(void *Combiner,
                                                PtrToIntInst &Number) {
  return isa<Constant>(Number.getPointerOperand())
             ? nullptr
             : VISIT_PTRTOINT(__real_)(Combiner, Number);
}

/// InstCombine moves an operation into a select with a constant operand, where
/// it folds. An address doesn't fold, so that in "max(n ? n : address, 1)"
/// InstCombine would move the operation out of the select and in again for
/// ever.
extern "C" Instruction *FOLD_INTO_SELECT(__wrap_)(void *Combiner,
                                                  Instruction &Operation,
                                                  SelectInst *Select) {
  const auto Folds = [](const Value *Operand) {
    return isa<Constant>(Operand) && !KGPU::dependsOnAddress(*Operand);
  };
  return Folds(Select->getTrueValue()) || Folds(Select->getFalseValue())
             ? FOLD_INTO_SELECT(__real_)(Combiner, Operation, Select)
             : nullptr;
}

/// InstCombine replaces a pointer that is computed from an integer PHI by a PHI
/// of pointers, also if they have different address spaces.
extern "C" CastInst *CAST_POINTER(__wrap_)(Value *V, Type *T, const Twine &Name,
                                           Instruction *Place) {
  return V->getType()->isPointerTy() && T->isPointerTy()
             ? CastInst::CreatePointerBitCastOrAddrSpaceCast(V, T, Name, Place)
             : CAST_POINTER(__real_)(V, T, Name, Place);
}
