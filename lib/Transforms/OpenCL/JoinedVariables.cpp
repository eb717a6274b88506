//===- JoinedVariables.cpp - One address for many variables ---------------===//
//
// Every variable of program scope and every constant table takes constant
// registers for its address. Where a program has hundreds of them, they share
// one object in each address space.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class JoinedVariables : public ModulePass {
public:
  static char ID;
  JoinedVariables() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char JoinedVariables::ID;
INITIALIZE_PASS(JoinedVariables, "joined-variables",
                "One address for many variables", false, false)

ModulePass *llvm::createJoinedVariablesPass() { return new JoinedVariables; }

static SmallVector<GlobalVariable *, 0> findVariables(Module &M,
                                                      unsigned AddressSpace) {
  SmallVector<GlobalVariable *, 0> Found;
  for (GlobalVariable &G : M.globals())
    if (G.getAddressSpace() == AddressSpace && G.hasInitializer() &&
        !G.use_empty())
      Found.push_back(&G);
  return Found;
}

/// A packed structure, so that every variable stands where its own alignment
/// wants it.
static void join(Module &M, ArrayRef<GlobalVariable *> Variables) {
  const DataLayout &DL = M.getDataLayout();
  Type *Byte = Type::getInt8Ty(M.getContext());
  SmallVector<Constant *, 0> Parts;
  SmallVector<unsigned, 0> Indexes;
  uint64_t End = 0;
  Align Strictest;
  for (const GlobalVariable *G : Variables) {
    const Align Needed = DL.getPreferredAlign(G);
    Strictest = std::max(Strictest, Needed);
    if (const uint64_t Gap = offsetToAlignment(End, Needed))
      Parts.push_back(ConstantAggregateZero::get(ArrayType::get(Byte, Gap)));
    Indexes.push_back(Parts.size());
    Parts.push_back(const_cast<Constant *>(G->getInitializer()));
    End = alignTo(End, Needed) + DL.getTypeAllocSize(G->getValueType());
  }

  Constant *Values =
      ConstantStruct::getAnon(M.getContext(), Parts, /*Packed=*/true);
  const bool IsConstant = all_of(
      Variables, [](const GlobalVariable *G) { return G->isConstant(); });
  auto *Joined = new GlobalVariable(
      M, Values->getType(), IsConstant, GlobalValue::InternalLinkage, Values,
      "joined.variables", nullptr, GlobalValue::NotThreadLocal,
      Variables.front()->getAddressSpace());
  Joined->setAlignment(Strictest);
  Type *Int32 = Type::getInt32Ty(M.getContext());
  for (size_t I = 0; I != Variables.size(); ++I) {
    Constant *Path[] = {ConstantInt::get(Int32, 0),
                        ConstantInt::get(Int32, Indexes[I])};
    Variables[I]->replaceAllUsesWith(ConstantExpr::getInBoundsGetElementPtr(
        Values->getType(), Joined, Path));
    Variables[I]->eraseFromParent();
  }
}

bool JoinedVariables::runOnModule(Module &M) {
  // All chips have registers for that many addresses beside the arguments.
  constexpr size_t Enough = 96;
  const auto Global = findVariables(M, GLOBAL_ADDR_SPACE),
             Constant = findVariables(M, CONSTANT_ADDR_SPACE);
  if (Global.size() + Constant.size() <= Enough)
    return false;
  for (const auto &Variables : {Global, Constant})
    if (Variables.size() > 1)
      join(M, Variables);
  return true;
}
