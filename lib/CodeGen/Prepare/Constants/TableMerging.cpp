//===- TableMerging.cpp - Merge tables that one load may read -------------===//

#include "CodeGen/Prepare/Constants/TableMerging.h"
#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "CodeGen/Prepare/Constants/StackTables.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Replaces \p Tables with a structure that contains them.
static void mergeGroup(Module &M, ArrayRef<GlobalVariable *> Tables) {
  SmallVector<Constant *, 4> Initializers;
  for (const GlobalVariable *G : Tables)
    Initializers.push_back(const_cast<Constant *>(G->getInitializer()));
  Constant *Data = ConstantStruct::getAnon(Initializers);
  auto *Merged = new GlobalVariable(
      M, Data->getType(), /*isConstant=*/true, GlobalValue::InternalLinkage,
      Data, Tables[0]->getName(), nullptr, GlobalValue::NotThreadLocal,
      Tables[0]->getAddressSpace());
  for (unsigned N = 0; N != Tables.size(); ++N) {
    DenseMap<const Function *, Value *> Starts;
    for (Use &U : make_early_inc_range(Tables[N]->uses())) {
      Function &F = *cast<Instruction>(U.getUser())->getFunction();
      Value *&Start = Starts[&F];
      if (!Start)
        Start = GetElementPtrInst::CreateInBounds(
            Data->getType(), Merged,
            {ConstantInt::get(Type::getInt32Ty(M.getContext()), 0),
             ConstantInt::get(Type::getInt32Ty(M.getContext()), N)},
            "", &*F.getEntryBlock().getFirstInsertionPt());
      U.set(Start);
    }
    Tables[N]->eraseFromParent();
  }
}

void KGPU::mergeTables(Module &M) {
  EquivalenceClasses<GlobalVariable *> Classes;
  DenseMap<const Instruction *, GlobalVariable *> TableOf;
  std::vector<GlobalVariable *> Tables;
  for (GlobalVariable &G : M.globals()) {
    G.removeDeadConstantUsers();
    if (!isTable(G) ||
        !all_of(G.users(), [](const User *U) { return isa<Instruction>(U); }))
      continue;
    Tables.push_back(&G);
    Classes.insert(&G);
    SmallVector<Value *, 16> Worklist{&G};
    while (!Worklist.empty())
      for (User *U : Worklist.pop_back_val()->users()) {
        auto *I = dyn_cast<Instruction>(U);
        if (!I || !isAddress(*I))
          continue;
        GlobalVariable *&First = TableOf[I];
        if (First != &G)
          Worklist.push_back(I);
        if (First)
          Classes.unionSets(First, &G);
        First = &G;
      }
  }
  // Follows the order of the module, so that the layout is deterministic.
  MapVector<GlobalVariable *, SmallVector<GlobalVariable *, 4>> Groups;
  for (GlobalVariable *G : Tables)
    Groups[Classes.getLeaderValue(G)].push_back(G);
  for (const auto &[Leader, Group] : Groups)
    if (Group.size() > 1)
      mergeGroup(M, Group);
}
