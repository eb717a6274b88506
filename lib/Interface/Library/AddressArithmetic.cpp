//===- AddressArithmetic.cpp - What LLVM would fold to expressions --------===//
//
// Numbers made from the address of a variable stay instructions, as they are
// for the address of an argument: IR/Rewrite/AddressExpressions.h says why.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/AddressExpressions.h"
#include "IR/ValueSearch.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

#define FOLD_OPERATION(PREFIX)                                                 \
  PREFIX##_ZN4llvm28ConstantFoldBinaryOpOperandsEjPNS_8ConstantES1_RKNS_10DataLayoutE
#define SIMPLIFY(PREFIX)                                                       \
  PREFIX##_ZN4llvm19SimplifyInstructionEPNS_11InstructionERKNS_13SimplifyQueryEPNS_25OptimizationRemarkEmitterE
#define SIMPLIFY_COMPARE(PREFIX)                                               \
  PREFIX##_ZN4llvm16SimplifyICmpInstEjPNS_5ValueES1_RKNS_13SimplifyQueryE
#define COMBINE_XOR(PREFIX)                                                    \
  PREFIX##_ZN4llvm16InstCombinerImpl8visitXorERNS_14BinaryOperatorE
#define COMBINE_NUMBER(PREFIX)                                                 \
  PREFIX##_ZN4llvm16InstCombinerImpl13visitPtrToIntERNS_12PtrToIntInstE
#define FOLD_INTO_CHOICE(PREFIX)                                               \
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
extern "C" Instruction *COMBINE_XOR(__real_)(void *Combiner,
                                             BinaryOperator &Operation);
extern "C" Instruction *COMBINE_NUMBER(__real_)(void *Combiner,
                                                PtrToIntInst &Number);
extern "C" Instruction *FOLD_INTO_CHOICE(__real_)(void *Combiner,
                                                  Instruction &Operation,
                                                  SelectInst *Choice);

extern "C" CastInst *CAST_POINTER(__real_)(Value *V, Type *T, const Twine &Name,
                                           Instruction *Place);

extern "C" Constant *FOLD_OPERATION(__wrap_)(unsigned Opcode, Constant *X,
                                             Constant *Y,
                                             const DataLayout &DL) {
  return KGPU::discardIfAddress(FOLD_OPERATION(__real_)(Opcode, X, Y, DL));
}

/// An expression that is there already may take the place of \p I.
extern "C" Value *SIMPLIFY(__wrap_)(Instruction *I, const SimplifyQuery &Query,
                                    OptimizationRemarkEmitter *Remarks) {
  Value *Result = SIMPLIFY(__real_)(I, Query, Remarks);
  return is_contained(I->operand_values(), Result)
             ? Result
             : KGPU::discardIfAddress(Result);
}

/// Whether branches have chosen \p V from many addresses. A comparison asks for
/// each what it may be: 500 statements "if (p == a) p = b;" took the cube of
/// their number.
static bool isOfManyAddresses(const Value &V) {
  constexpr unsigned MostChoices = 64;
  const auto Judge = [](const Value &Source) {
    return Source.getType()->isPointerTy() &&
                   isa<PHINode, SelectInst, GetElementPtrInst>(Source)
               ? KGPU::Verdict::Open
               : KGPU::Verdict::Accepted;
  };
  return V.getType()->isPointerTy() &&
         !KGPU::acceptsSources(V, Judge, MostChoices);
}

extern "C" Value *SIMPLIFY_COMPARE(__wrap_)(unsigned Predicate, Value *X,
                                            Value *Y,
                                            const SimplifyQuery &Query) {
  return isOfManyAddresses(*X) || isOfManyAddresses(*Y)
             ? nullptr
             : KGPU::discardIfAddress(
                   SIMPLIFY_COMPARE(__real_)(Predicate, X, Y, Query));
}

/// Instruction combining takes "(x ^ A) ^ B" for "(x ^ B) ^ A" where A is a
/// constant vector, and back if B is one, too, for ever.
extern "C" Instruction *COMBINE_XOR(__wrap_)(void *Combiner,
                                             BinaryOperator &Operation) {
  const bool HasAddresses =
      Operation.getType()->isVectorTy() &&
      any_of(Operation.operand_values(),
             [](const Value *V) { return KGPU::dependsOnAddress(*V); });
  return HasAddresses ? nullptr : COMBINE_XOR(__real_)(Combiner, Operation);
}

/// Instruction combining would get the number in the size of a pointer first,
/// as a constant.
extern "C" Instruction *COMBINE_NUMBER(__wrap_)(void *Combiner,
                                                PtrToIntInst &Number) {
  return isa<Constant>(Number.getPointerOperand())
             ? nullptr
             : COMBINE_NUMBER(__real_)(Combiner, Number);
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

/// Where a pointer is made of a number that is one of several addresses,
/// instruction combining joins the pointers, also if they lead to different
/// memory.
extern "C" CastInst *CAST_POINTER(__wrap_)(Value *V, Type *T, const Twine &Name,
                                           Instruction *Place) {
  return V->getType()->isPointerTy() && T->isPointerTy()
             ? CastInst::CreatePointerBitCastOrAddrSpaceCast(V, T, Name, Place)
             : CAST_POINTER(__real_)(V, T, Name, Place);
}
