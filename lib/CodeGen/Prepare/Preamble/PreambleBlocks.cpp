//===- PreambleBlocks.cpp - Emit the blocks of a preamble -----------------===//

#include "CodeGen/Prepare/Preamble/PreambleBlocks.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Prepare/Preamble/PreambleSamples.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/BiasedBases.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

static Value *readWord(GlobalVariable &Word, IRBuilderBase &B) {
  Type *T = Word.getValueType();
  Function *Read = KGPU::getDeclaration(
      Word.getParent(),
      T->isIntegerTy() ? unsigned(Intrinsic::kgpu_global_iget_reg)
                       : unsigned(Intrinsic::kgpu_global_fget_reg),
      {T, Word.getType()});
  return B.CreateCall(Read, {&Word, B.getInt32(0), B.getInt32(1)});
}

Value *KGPU::readResult(ArrayRef<GlobalVariable *> Words, Type &T,
                        IRBuilderBase &B) {
  const unsigned Bits = T.getScalarSizeInBits();
  if (Bits == 32)
    return readWord(*Words[0], B);
  if (Bits < 32)
    return B.CreateBitCast(
        B.CreateTrunc(readWord(*Words[0], B), B.getIntNTy(Bits)), &T);
  Value *Low = B.CreateZExt(readWord(*Words[0], B), &T),
        *High = B.CreateZExt(readWord(*Words[1], B), &T);
  return B.CreateOr(Low, B.CreateShl(High, 32));
}

namespace {
class PreambleBuilder {
public:
  PreambleBuilder(Function &Kernel, const SetVector<Instruction *> &ToErase)
      : Kernel(Kernel), M(*Kernel.getParent()), B(M.getContext()),
        ToErase(ToErase) {}
  void run(const PreambleWork &Unlocked, const PreambleWork &Locked);

private:
  BasicBlock *createBlock(const Twine &Name, BasicBlock *Before) {
    return BasicBlock::Create(M.getContext(), Name, &Kernel, Before);
  }
  Value *call(unsigned Id, ArrayRef<Value *> Arguments = {}) {
    return B.CreateCall(KGPU::getDeclaration(&M, Id), Arguments);
  }
  /// Declares a constant register for one word of a result. \p Whole is the
  /// alignment of the whole result.
  GlobalVariable &createWord(Type &T, Align Whole = Align(4));
  SmallVector<GlobalVariable *, 2> store(Value &Result);
  void clone(const PreambleWork &Work);
  BasicBlock *buildLocked(const PreambleWork &Work, BasicBlock &Body,
                          GlobalVariable &IsDone);
  void replaceUses(Instruction &Old, ArrayRef<GlobalVariable *> Words);

  Function &Kernel;
  Module &M;
  IRBuilder<> B;
  const SetVector<Instruction *> &ToErase;
  SmallVector<std::pair<Instruction *, SmallVector<GlobalVariable *, 2>>, 8>
      Stored;
};
} // namespace

GlobalVariable &PreambleBuilder::createWord(Type &T, Align Whole) {
  enum { Int32 = 4, Float = 8 };
  auto &Result = *new GlobalVariable(
      M, &T, /*isConstant=*/false, GlobalValue::InternalLinkage,
      Constant::getNullValue(&T), "preamble", nullptr,
      GlobalValue::NotThreadLocal, CONSTANT_ADDR_SPACE);
  Result.setAlignment(Whole);
  KGPUSymbolAllocInfo Symbol;
  Symbol.Var = &Result;
  Symbol.Category = LGT_PREAMBLE_CONST;
  Symbol.NumComponents = 1;
  Symbol.DataType = T.isIntegerTy() ? Int32 : Float;
  Symbol.Aux5 = -1;
  M.getOrInsertNamedMetadata("kgpu.preamble.const")
      ->addOperand(Symbol.convertToMetadata(M.getContext()));
  return Result;
}

SmallVector<GlobalVariable *, 2> PreambleBuilder::store(Value &Result) {
  SmallVector<GlobalVariable *, 2> Words;
  const unsigned Bits = Result.getType()->getScalarSizeInBits();
  auto Add = [&](Value *Word) {
    Words.push_back(&createWord(*Word->getType(), Align(Bits > 32 ? 8 : 4)));
    B.CreateStore(Word, Words.back());
  };
  if (Bits == 32) {
    Add(&Result);
    return Words;
  }
  if (Bits < 32) {
    Add(B.CreateZExt(B.CreateBitCast(&Result, B.getIntNTy(Bits)),
                     B.getInt32Ty()));
    return Words;
  }
  Add(B.CreateTrunc(&Result, B.getInt32Ty()));
  Add(B.CreateTrunc(B.CreateLShr(&Result, 32), B.getInt32Ty()));
  return Words;
}

/// Clones \p Work to the insertion point, and stores the results.
void PreambleBuilder::clone(const PreambleWork &Work) {
  DenseMap<const Value *, Value *> Copies;
  for (Instruction *I : Work.All) {
    Instruction *Copy = I->clone();
    for (Use &Operand : Copy->operands())
      if (Value *New = Copies.lookup(Operand))
        Operand.set(New);
    Copy = &removeImplicitDerivatives(*B.Insert(Copy, I->getName()));
    Copies[I] = Copy;
    if (!Work.Results.count(I))
      continue;
    Stored.push_back({I, store(*Copy)});
    if (const Argument *Buffer = getBiasedBuffer(*I))
      setBiasedBaseRegisters(*Buffer, Stored.back().second);
  }
}

/// Replaces \p Old with reads of \p Words, one in each block with a use: a
/// constant register is a free operand, so that the value needn't stay live
/// between blocks.
void PreambleBuilder::replaceUses(Instruction &Old,
                                  ArrayRef<GlobalVariable *> Words) {
  DenseMap<BasicBlock *, Value *> Reads;
  for (Use &U : make_early_inc_range(Old.uses())) {
    auto *User = cast<Instruction>(U.getUser());
    if (ToErase.contains(User))
      continue;
    auto *Phi = dyn_cast<PHINode>(User);
    BasicBlock *Block = Phi ? Phi->getIncomingBlock(U) : User->getParent();
    Value *&New = Reads[Block];
    if (!New) {
      B.SetInsertPoint(&*Block->getFirstInsertionPt());
      New = readResult(Words, *Old.getType(), B);
    }
    U.set(New);
  }
}

/// Emits \p Work before \p Body, between the acquisition and the release of a
/// lock. The first wave executes it and sets \p IsDone, the others skip it.
/// Returns the first of the new blocks.
BasicBlock *PreambleBuilder::buildLocked(const PreambleWork &Work,
                                         BasicBlock &Body,
                                         GlobalVariable &IsDone) {
  BasicBlock *Unlock = createBlock("unlock", &Body),
             *Once = createBlock("locked", Unlock),
             *Elect = createBlock("choice", Once),
             *Lock = createBlock("lock", Elect);
  B.SetInsertPoint(Lock);
  call(Intrinsic::kgpu_fake_preamble_begin);
  B.CreateCondBr(B.CreateICmpEQ(readWord(IsDone, B), B.getInt32(0)), Elect,
                 Unlock);
  B.SetInsertPoint(Elect);
  B.CreateCondBr(call(Intrinsic::kgpu_getone), Once, Unlock);
  B.SetInsertPoint(Once);
  clone(Work);
  B.CreateStore(B.getInt32(1), &IsDone);
  B.CreateBr(Unlock);
  B.SetInsertPoint(Unlock);
  call(Intrinsic::kgpu_fake_preamble_end);
  // On the Mk6, the halves of a double wave have diverged at the lock.
  if (getTargetFeatureFlag(KF_HAS_MK6_ENCODING))
    call(Intrinsic::kgpu_fake_preamble_rejoin);
  B.CreateBr(&Body);
  return Lock;
}

void PreambleBuilder::run(const PreambleWork &Unlocked,
                          const PreambleWork &Locked) {
  BasicBlock *Body = &Kernel.getEntryBlock();
  BasicBlock *Head = createBlock("head", Body),
             *Preamble = createBlock("preamble", Body);
  // Static allocas have to be in the entry block.
  B.SetInsertPoint(Head);
  for (Instruction &I : make_early_inc_range(*Body))
    if (isa<AllocaInst>(I)) {
      I.removeFromParent();
      B.Insert(&I);
    }
  BasicBlock *Next = Body;
  GlobalVariable *IsDone = nullptr;
  if (!Locked.All.empty()) {
    IsDone = &createWord(*B.getInt32Ty());
    Next = buildLocked(Locked, *Body, *IsDone);
  }
  B.SetInsertPoint(Head);
  Value *Begin = call(Intrinsic::kgpu_preamble_begin);
  B.CreateCondBr(call(Intrinsic::kgpu_getone), Preamble, Next);
  B.SetInsertPoint(Preamble);
  clone(Unlocked);
  if (IsDone)
    B.CreateStore(B.getInt32(0), IsDone);
  call(Intrinsic::kgpu_preamble_end, Begin);
  B.CreateBr(Next);
  // After all instructions are cloned: the clones need the original operands.
  for (const auto &[I, Words] : Stored)
    replaceUses(*I, Words);
  for (Instruction *I : ToErase)
    I->eraseFromParent();
}

void KGPU::buildPreamble(Function &Kernel, const PreambleWork &Unlocked,
                         const PreambleWork &Locked,
                         const SetVector<Instruction *> &ToErase) {
  PreambleBuilder(Kernel, ToErase).run(Unlocked, Locked);
}

/// The blocks of the preamble, to which \p Branch leads from the entry block.
static SmallSetVector<const BasicBlock *, 8>
getPreamble(const BranchInst &Branch) {
  SmallSetVector<const BasicBlock *, 8> Blocks;
  Blocks.insert(Branch.getSuccessor(0));
  for (unsigned N = 0; N != Blocks.size(); ++N)
    for (const BasicBlock *Succ : successors(Blocks[N]))
      if (Succ != Branch.getSuccessor(1))
        Blocks.insert(Succ);
  return Blocks;
}

static bool isPreambleBegin(const Instruction &I) {
  return getIntrinsicID(I) == Intrinsic::kgpu_preamble_begin;
}

bool KGPU::clearPreambleHead(Function &F) {
  BasicBlock &Head = F.getEntryBlock();
  const auto *Branch = dyn_cast<BranchInst>(Head.getTerminator());
  if (!Branch || !Branch->isConditional() || none_of(Head, isPreambleBegin))
    return false;
  BasicBlock &Next = *Branch->getSuccessor(1);
  const auto Preamble = getPreamble(*Branch);
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(reverse(Head))) {
    if (I.isTerminator() || I.mayHaveSideEffects() || isa<AllocaInst>(I) ||
        isPreambleBegin(I) || &I == Branch->getCondition())
      continue;
    // The preamble may use the original, too.
    Instruction *Copy = I.clone();
    Copy->insertBefore(&*Next.getFirstInsertionPt());
    I.replaceUsesWithIf(Copy, [&](const Use &U) {
      const BasicBlock *Block = cast<Instruction>(U.getUser())->getParent();
      return Block != &Head && !Preamble.count(Block);
    });
    if (I.use_empty())
      I.eraseFromParent();
    Changed = true;
  }
  return Changed;
}
