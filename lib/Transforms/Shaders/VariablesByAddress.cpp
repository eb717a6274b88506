//===- VariablesByAddress.cpp - Variables that functions get --------------===//

#include "Transforms/Shaders/VariablesByAddress.h"
#include "IR/KernelQueries.h"
#include "IR/Rewrite/Signatures.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

using Functions = SmallSetVector<Function *, 8>;

/// The functions but for entries that use \p Variables, or call one that does.
/// None if somebody knows the address of one.
static Functions getUsers(ArrayRef<GlobalVariable *> Variables) {
  Functions All;
  const auto Add = [&All](User &U) {
    Function &F = *cast<Instruction>(U).getFunction();
    if (!KGPU::isEntryFunction(F))
      All.insert(&F);
  };
  for (GlobalVariable *G : Variables)
    for (User *U : G->users())
      Add(*U);
  for (unsigned N = 0; N != All.size(); ++N)
    for (User *U : All[N]->users()) {
      const auto *Call = dyn_cast<CallInst>(U);
      if (!Call || Call->getCalledOperand() != All[N])
        return {};
      Add(*U);
    }
  return All;
}

/// How many instructions the entry functions would get with all calls of
/// \p Users in them; 0 if these call themselves.
static uint64_t countCopies(Module &M, const Functions &Users) {
  CallGraph Calls(M);
  DenseMap<const Function *, uint64_t> Sizes;
  uint64_t Copies = 0;
  for (auto SCC = scc_begin(&Calls); !SCC.isAtEnd(); ++SCC) {
    const Function *F = SCC->front()->getFunction();
    const bool IsUser = F && Users.count(const_cast<Function *>(F));
    if (!F || (!IsUser && !KGPU::isEntryFunction(*F)))
      continue;
    if (IsUser && SCC.hasCycle())
      return 0;
    uint64_t Called = 0;
    for (const auto &Call : *SCC->front())
      Called = SaturatingAdd(Called, Sizes.lookup(Call.second->getFunction()));
    if (IsUser)
      Sizes[F] = SaturatingAdd<uint64_t>(Called, F->getInstructionCount());
    else
      Copies = SaturatingAdd(Copies, Called);
  }
  return Copies;
}

/// Lets \p F take a last argument, for which all calls pass \p Passed.
static void addParameter(Function &F, Value &Passed) {
  auto Types = to_vector<8>(F.getFunctionType()->params());
  Types.push_back(Passed.getType());
  Function &New = KGPU::changeType(
      F, *FunctionType::get(F.getReturnType(), Types, /*isVarArg=*/false));
  for (Argument &Old : F.args()) {
    Argument &A = *New.getArg(Old.getArgNo());
    A.takeName(&Old);
    Old.replaceAllUsesWith(&A);
  }
  for (User *U : make_early_inc_range(F.users())) {
    auto *Call = cast<CallInst>(U);
    SmallVector<Value *, 8> Arguments(Call->args());
    Arguments.push_back(&Passed);
    CallInst *Longer = CallInst::Create(&New, Arguments, "", Call);
    Longer->setCallingConv(Call->getCallingConv());
    Longer->setAttributes(Call->getAttributes());
    Longer->copyMetadata(*Call);
    Longer->takeName(Call);
    Call->replaceAllUsesWith(Longer);
    Call->eraseFromParent();
  }
  F.eraseFromParent();
}

/// Replaces \p G by what \p Create makes for each function that uses it.
static void replaceInFunctions(GlobalVariable &G,
                               function_ref<Value *(Function &)> Create) {
  DenseMap<const Function *, Value *> Replacements;
  for (Use &U : make_early_inc_range(G.uses())) {
    Function &F = *cast<Instruction>(U.getUser())->getFunction();
    Value *&New = Replacements[&F];
    if (!New)
      New = Create(F);
    U.set(New);
  }
}

/// A variable with \p Parts as its members, whose numbers go to \p Places.
static GlobalVariable &createWhole(Module &M, ArrayRef<GlobalVariable *> Parts,
                                   SmallVectorImpl<unsigned> &Places) {
  const DataLayout &Layout = M.getDataLayout();
  SmallVector<Constant *, 8> Members;
  uint64_t Size = 0;
  Align Most;
  for (GlobalVariable *Part : Parts) {
    // Accesses count on what a variable of its own has.
    const Align Own = Part->getPointerAlignment(Layout);
    Most = std::max(Most, Own);
    if (const uint64_t Gap = offsetToAlignment(Size, Own))
      Members.push_back(UndefValue::get(
          ArrayType::get(Type::getInt8Ty(M.getContext()), Gap)));
    Places.push_back(Members.size());
    Members.push_back(Part->getInitializer());
    Size = alignTo(Size, Own) + Layout.getTypeAllocSize(Part->getValueType());
  }
  Constant *Value =
      ConstantStruct::getAnon(M.getContext(), Members, /*Packed=*/true);
  auto *Whole = new GlobalVariable(
      M, Value->getType(), /*isConstant=*/false, GlobalValue::InternalLinkage,
      Value, "variables", /*InsertBefore=*/nullptr, GlobalValue::NotThreadLocal,
      Parts.front()->getAddressSpace());
  Whole->setAlignment(Most);
  return *Whole;
}

bool KGPU::passVariables(Module &M, ArrayRef<GlobalVariable *> Variables) {
  constexpr uint64_t MostCopies = 5000;
  const Functions Users = getUsers(Variables);
  if (Users.empty() || countCopies(M, Users) <= MostCopies)
    return false;
  SmallVector<unsigned, 8> Places;
  GlobalVariable &Whole = createWhole(M, Variables, Places);
  for (Function *F : Users)
    addParameter(*F, Whole);
  const auto GetAddress = [&Whole](Function &F) -> Value * {
    return isEntryFunction(F) ? cast<Value>(&Whole)
                              : F.getArg(F.arg_size() - 1);
  };
  replaceInFunctions(Whole, GetAddress);
  for (unsigned N = 0; N != Variables.size(); ++N) {
    replaceInFunctions(*Variables[N], [&](Function &F) {
      IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
      return B.CreateStructGEP(Whole.getValueType(), GetAddress(F), Places[N]);
    });
    Variables[N]->eraseFromParent();
  }
  return true;
}
