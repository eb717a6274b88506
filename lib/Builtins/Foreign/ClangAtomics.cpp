//===- ClangAtomics.cpp - Expand atomic instructions that Clang emits -----===//

#include "Builtins/Foreign/ClangAtomics.h"
#include "Builtins/BuiltinTypes.h"
#include "Builtins/ExchangeLoop.h"
#include "IR/AddressSpaces.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinElement;
using clang::BuiltinFunction;

//===----------------------------------------------------------------------===//
// Bytes, shorts and nand: compare-and-swap loops
//===----------------------------------------------------------------------===//

static Value *emitCmpXchgLoop(IRBuilder<> &B, Value *Object, Type *Data,
                              AtomicOrdering Order,
                              function_ref<Value *(Value *Old)> Update) {
  // For LLVM, an access of the 32-bit word doesn't alias a smaller variable in
  // it. An ordering for all memory prevents reordering with accesses of that
  // variable.
  if (Data->getPrimitiveSizeInBits() < 32 && !isStrongerThanMonotonic(Order))
    Order = AtomicOrdering::AcquireRelease;
  return emitCmpXchgLoop(B, Object, Data, Order, SyncScope::System, Update);
}

static Value *combine(IRBuilder<> &B, AtomicRMWInst::BinOp Operation,
                      Value *Old, Value *Data) {
  const auto Select = [&](CmpInst::Predicate Predicate) {
    return B.CreateSelect(B.CreateICmp(Predicate, Old, Data), Old, Data);
  };
  switch (Operation) {
  case AtomicRMWInst::Xchg:
    return Data;
  case AtomicRMWInst::Add:
    return B.CreateAdd(Old, Data);
  case AtomicRMWInst::Sub:
    return B.CreateSub(Old, Data);
  case AtomicRMWInst::And:
    return B.CreateAnd(Old, Data);
  case AtomicRMWInst::Nand:
    return B.CreateNot(B.CreateAnd(Old, Data));
  case AtomicRMWInst::Or:
    return B.CreateOr(Old, Data);
  case AtomicRMWInst::Xor:
    return B.CreateXor(Old, Data);
  case AtomicRMWInst::Max:
    return Select(CmpInst::ICMP_SGT);
  case AtomicRMWInst::Min:
    return Select(CmpInst::ICMP_SLT);
  case AtomicRMWInst::UMax:
    return Select(CmpInst::ICMP_UGT);
  case AtomicRMWInst::UMin:
    return Select(CmpInst::ICMP_ULT);
  default:
    KCLC_UNREACHABLE("atomic operation on a float");
  }
}

static bool isNarrow(const Value &V) {
  return V.getType()->isIntegerTy(8) || V.getType()->isIntegerTy(16);
}

/// Returns null if \p I needs no expansion.
static Value *expand(Instruction &I) {
  IRBuilder<> B(&I);
  if (auto *Update = dyn_cast<AtomicRMWInst>(&I)) {
    if (!isNarrow(I) && Update->getOperation() != AtomicRMWInst::Nand)
      return nullptr;
    return emitCmpXchgLoop(B, Update->getPointerOperand(), I.getType(),
                           Update->getOrdering(), [&](Value *Old) {
                             return combine(B, Update->getOperation(), Old,
                                            Update->getValOperand());
                           });
  }
  auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I);
  if (!Exchange || !isNarrow(*Exchange->getCompareOperand()))
    return nullptr;
  Value *Wanted = Exchange->getCompareOperand();
  Value *Old = emitCmpXchgLoop(
      B, Exchange->getPointerOperand(), Wanted->getType(),
      Exchange->getSuccessOrdering(), [&](Value *Old) {
        return B.CreateSelect(B.CreateICmpEQ(Old, Wanted),
                              Exchange->getNewValOperand(), Old);
      });
  return B.CreateInsertValue(
      B.CreateInsertValue(PoisonValue::get(I.getType()), Old, 0),
      B.CreateICmpEQ(Old, Wanted), 1);
}

//===----------------------------------------------------------------------===//
// 64 bits
//===----------------------------------------------------------------------===//

namespace {

/// Replaces 64-bit atomic instructions with calls of OpenCL's functions, whose
/// lowering supports chips without such instructions.
class WideAtomics {
  Module &M;

public:
  explicit WideAtomics(Module &M) : M(M) {}
  /// Returns null if \p I needs no expansion.
  Value *lower(Instruction &I);

private:
  Value *lowerCmpXchg(AtomicCmpXchgInst &Exchange);
  Value *call(Instruction &I, StringRef Family, ArrayRef<Value *> Arguments,
              ArrayRef<AtomicOrdering> Orders, bool IsUnsigned = false);
};

} // namespace

/// Emits a call of the overload with all memory orders and a scope.
Value *WideAtomics::call(Instruction &I, StringRef Family,
                         ArrayRef<Value *> Arguments,
                         ArrayRef<AtomicOrdering> Orders, bool IsUnsigned) {
  IRBuilder<> B(&I);
  constexpr int MemoryScopeDevice = 2;
  SmallVector<Value *, 6> All(Arguments.begin(), Arguments.end());
  // OpenCL's functions have no overloads for private memory.
  if (All[0]->getType()->getPointerAddressSpace() == PRIVATE_ADDR_SPACE)
    All[0] = B.CreateAddrSpaceCast(
        All[0], B.getInt64Ty()->getPointerTo(GENERIC_ADDR_SPACE));
  for (AtomicOrdering Order : Orders)
    All.push_back(B.getInt32(int(toCABI(Order))));
  All.push_back(B.getInt32(MemoryScopeDevice));
  for (const BuiltinFunction &F :
       clang::findBuiltinFamily(Family)->getFunctions(/*Is64Bit=*/false))
    if (F.NumParams == All.size() &&
        (F.getParamType(0).Element == BuiltinElement::Ulong) == IsUnsigned &&
        getBuiltinType(M, F)->getParamType(0) == All[0]->getType())
      return B.CreateCall(declareBuiltin(M, F), All);
  KCLC_UNREACHABLE("atomic operation that the front end lets through");
}

Value *WideAtomics::lowerCmpXchg(AtomicCmpXchgInst &Exchange) {
  IRBuilder<> B(&Exchange);
  Type *Data = B.getInt64Ty();
  IRBuilder<> Entry(
      &*Exchange.getFunction()->getEntryBlock().getFirstInsertionPt());
  Value *Expected = Entry.CreateAlloca(Data);
  B.CreateStore(Exchange.getCompareOperand(), Expected);
  Value *Argument =
      B.CreateAddrSpaceCast(Expected, Data->getPointerTo(GENERIC_ADDR_SPACE));
  Value *IsDone = call(
      Exchange, "atomic_compare_exchange_strong",
      {Exchange.getPointerOperand(), Argument, Exchange.getNewValOperand()},
      {Exchange.getSuccessOrdering(), Exchange.getFailureOrdering()});
  Value *Result = B.CreateInsertValue(PoisonValue::get(Exchange.getType()),
                                      B.CreateLoad(Data, Expected), 0);
  return B.CreateInsertValue(Result, IsDone, 1);
}

Value *WideAtomics::lower(Instruction &I) {
  if (auto *Load = dyn_cast<LoadInst>(&I))
    return Load->isAtomic() && Load->getType()->isIntegerTy(64)
               ? call(I, "atomic_load", Load->getPointerOperand(),
                      Load->getOrdering())
               : nullptr;
  if (auto *Store = dyn_cast<StoreInst>(&I))
    return Store->isAtomic() &&
                   Store->getValueOperand()->getType()->isIntegerTy(64)
               ? call(I, "atomic_store",
                      {Store->getPointerOperand(), Store->getValueOperand()},
                      Store->getOrdering())
               : nullptr;
  if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I))
    return Exchange->getCompareOperand()->getType()->isIntegerTy(64)
               ? lowerCmpXchg(*Exchange)
               : nullptr;
  auto *Update = dyn_cast<AtomicRMWInst>(&I);
  if (!Update || !Update->getType()->isIntegerTy(64))
    return nullptr;
  StringRef Name = AtomicRMWInst::getOperationName(Update->getOperation());
  const bool IsUnsigned = Name.consume_front("u");
  return call(
      I, Name == "xchg" ? "atomic_exchange" : ("atomic_fetch_" + Name).str(),
      {Update->getPointerOperand(), Update->getValOperand()},
      Update->getOrdering(), IsUnsigned);
}

//===----------------------------------------------------------------------===//
// The module
//===----------------------------------------------------------------------===//

static void replaceAtomics(Module &M,
                           function_ref<Value *(Instruction &)> Replace) {
  SmallVector<Instruction *, 8> Atomics;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (I.isAtomic())
        Atomics.push_back(&I);
  for (Instruction *I : Atomics)
    if (Value *Result = Replace(*I)) {
      I->replaceAllUsesWith(Result);
      I->eraseFromParent();
    }
}

void KGPU::lowerClangAtomics(Module &M) {
  // Comes first, since a 64-bit nand becomes a loop with a 64-bit cmpxchg.
  replaceAtomics(M, expand);
  WideAtomics Wide(M);
  replaceAtomics(M, [&](Instruction &I) { return Wide.lower(I); });
}
