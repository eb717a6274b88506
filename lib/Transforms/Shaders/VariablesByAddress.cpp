//===- VariablesByAddress.cpp - Pass private variables by address ---------===//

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

/// The functions, except entry functions, that use \p Variables directly or
/// through calls. Empty if the address of one is taken.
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

/// The number of instructions that inlining all calls of \p Users would add to
/// the entry functions; 0 if there is recursion.
static uint64_t getInlinedSize(Module &M, const Functions &Users) {
  CallGraph Calls(M);
  DenseMap<const Function *, uint64_t> Sizes;
  uint64_t InlinedSize = 0;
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
      InlinedSize = SaturatingAdd(InlinedSize, Called);
  }
  return InlinedSize;
}

/// Appends a parameter to \p F, for which all calls pass \p Passed.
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

/// Replaces the uses of \p G in each function with the result of \p Create.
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

/// Merges \p Parts into one variable, a struct, and returns their member
/// indexes in \p Indexes.
static GlobalVariable &mergeVariables(Module &M,
                                      ArrayRef<GlobalVariable *> Parts,
                                      SmallVectorImpl<unsigned> &Indexes) {
  const DataLayout &Layout = M.getDataLayout();
  SmallVector<Constant *, 8> Members;
  uint64_t Size = 0;
  Align MaxAlignment;
  for (GlobalVariable *Part : Parts) {
    // Accesses may rely on the default alignment of a separate variable.
    const Align Alignment = Part->getPointerAlignment(Layout);
    MaxAlignment = std::max(MaxAlignment, Alignment);
    if (const uint64_t Gap = offsetToAlignment(Size, Alignment))
      Members.push_back(UndefValue::get(
          ArrayType::get(Type::getInt8Ty(M.getContext()), Gap)));
    Indexes.push_back(Members.size());
    Members.push_back(Part->getInitializer());
    Size = alignTo(Size, Alignment) +
           Layout.getTypeAllocSize(Part->getValueType());
  }
  Constant *Value =
      ConstantStruct::getAnon(M.getContext(), Members, /*Packed=*/true);
  auto *Merged = new GlobalVariable(
      M, Value->getType(), /*isConstant=*/false, GlobalValue::InternalLinkage,
      Value, "variables", /*InsertBefore=*/nullptr, GlobalValue::NotThreadLocal,
      Parts.front()->getAddressSpace());
  Merged->setAlignment(MaxAlignment);
  return *Merged;
}

bool KGPU::passVariables(Module &M, ArrayRef<GlobalVariable *> Variables) {
  constexpr uint64_t MaxInlinedSize = 5000;
  const Functions Users = getUsers(Variables);
  if (Users.empty() || getInlinedSize(M, Users) <= MaxInlinedSize)
    return false;
  SmallVector<unsigned, 8> Indexes;
  GlobalVariable &Merged = mergeVariables(M, Variables, Indexes);
  for (Function *F : Users)
    addParameter(*F, Merged);
  const auto GetAddress = [&Merged](Function &F) -> Value * {
    return isEntryFunction(F) ? cast<Value>(&Merged)
                              : F.getArg(F.arg_size() - 1);
  };
  replaceInFunctions(Merged, GetAddress);
  for (unsigned N = 0; N != Variables.size(); ++N) {
    replaceInFunctions(*Variables[N], [&](Function &F) {
      IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
      return B.CreateStructGEP(Merged.getValueType(), GetAddress(F),
                               Indexes[N]);
    });
    Variables[N]->eraseFromParent();
  }
  return true;
}
