//===- GlobalPacking.cpp - Merge global variables -------------------------===//
//
// The addresses of program-scope variables and constant tables occupy constant
// registers. If a program has too many such variables, this pass merges those
// of the same address space into one structure, so that they share its address.
//
// With 64-bit pointers, it also inserts padding before an array if the program
// initialises a pointer with an address shortly before it, such as &array[-1]
// for indexes that begin with 1. The runtime relocates such addresses with
// unsigned offsets from the start of an object, so that they have to be inside
// of it.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class GlobalPacking : public ModulePass {
public:
  static char ID;
  GlobalPacking() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char GlobalPacking::ID;
INITIALIZE_PASS(GlobalPacking, "kgpu-global-packing", "Merge global variables",
                false, false)

ModulePass *llvm::createGlobalPackingPass() { return new GlobalPacking; }

static SmallVector<GlobalVariable *, 0> findVariables(Module &M,
                                                      unsigned AddressSpace) {
  SmallVector<GlobalVariable *, 0> Found;
  for (GlobalVariable &G : M.globals())
    if (G.getAddressSpace() == AddressSpace && G.hasInitializer() &&
        !G.use_empty())
      Found.push_back(&G);
  return Found;
}

/// Replaces \p Variables with members of one structure that begins with
/// \p Padding bytes. It is packed, with explicit padding for the preferred
/// alignment of each variable.
static void mergeVariables(Module &M, ArrayRef<GlobalVariable *> Variables,
                           uint64_t Padding = 0) {
  const DataLayout &DL = M.getDataLayout();
  Type *Byte = Type::getInt8Ty(M.getContext());
  SmallVector<Constant *, 0> Parts;
  SmallVector<unsigned, 0> MemberIndexes;
  uint64_t End = Padding;
  if (Padding)
    Parts.push_back(ConstantAggregateZero::get(ArrayType::get(Byte, Padding)));
  Align MaxAlign;
  for (const GlobalVariable *G : Variables) {
    const Align Alignment = DL.getPreferredAlign(G);
    MaxAlign = std::max(MaxAlign, Alignment);
    if (const uint64_t Gap = offsetToAlignment(End, Alignment))
      Parts.push_back(ConstantAggregateZero::get(ArrayType::get(Byte, Gap)));
    MemberIndexes.push_back(Parts.size());
    Parts.push_back(const_cast<Constant *>(G->getInitializer()));
    End = alignTo(End, Alignment) + DL.getTypeAllocSize(G->getValueType());
  }

  Constant *Values =
      ConstantStruct::getAnon(M.getContext(), Parts, /*Packed=*/true);
  const bool IsConstant = all_of(
      Variables, [](const GlobalVariable *G) { return G->isConstant(); });
  auto *Merged = new GlobalVariable(
      M, Values->getType(), IsConstant, GlobalValue::InternalLinkage, Values,
      "joined.variables", nullptr, GlobalValue::NotThreadLocal,
      Variables.front()->getAddressSpace());
  Merged->setAlignment(MaxAlign);
  Type *Int32 = Type::getInt32Ty(M.getContext());
  for (size_t I = 0; I != Variables.size(); ++I) {
    Constant *GEPIndices[] = {ConstantInt::get(Int32, 0),
                              ConstantInt::get(Int32, MemberIndexes[I])};
    Variables[I]->replaceAllUsesWith(ConstantExpr::getInBoundsGetElementPtr(
        Values->getType(), Merged, GEPIndices));
    Variables[I]->eraseFromParent();
  }
}

using PaddingSizes = MapVector<GlobalVariable *, uint64_t>;

/// Finds constants in \p C that are addresses before a variable, and records
/// the largest distance of each variable in \p Padding, in bytes.
static void findPadding(const Constant &C, const DataLayout &DL,
                        PaddingSizes &Padding) {
  if (C.getType()->isPointerTy()) {
    APInt Offset(DL.getIndexTypeSizeInBits(C.getType()), 0);
    const Value *Base = C.stripAndAccumulateConstantOffsets(
        DL, Offset, /*AllowNonInbounds=*/true);
    if (const auto *G = dyn_cast<GlobalVariable>(Base)) {
      if (Offset.isNegative()) {
        uint64_t &Bytes = Padding[const_cast<GlobalVariable *>(G)];
        Bytes = std::max(Bytes, (-Offset).getZExtValue());
      }
      return;
    }
  }
  for (const Use &Part : C.operands())
    findPadding(*cast<Constant>(Part), DL, Padding);
}

/// Programs define pointers to the element before an array to use indexes from
/// 1. The runtime relocates 64-bit addresses with unsigned offsets, so that the
/// element has to be in the same object.
static bool padVariables(Module &M) {
  constexpr uint64_t MaxPadding = 1 << 16;
  const DataLayout &DL = M.getDataLayout();
  if (DL.getPointerSize(GLOBAL_ADDR_SPACE) != 8)
    return false;
  PaddingSizes Padding;
  for (const GlobalVariable &G : M.globals())
    if (G.hasInitializer())
      findPadding(*G.getInitializer(), DL, Padding);
  Padding.remove_if([](const auto &R) {
    return R.second > MaxPadding || !R.first->hasInitializer();
  });
  for (const auto &[G, Bytes] : Padding)
    mergeVariables(M, G, Bytes);
  return !Padding.empty();
}

bool GlobalPacking::runOnModule(Module &M) {
  const bool IsPadded = padVariables(M);
  // All chips have enough constant registers for these addresses and for the
  // arguments.
  constexpr size_t MaxAddresses = 96;
  const auto Global = findVariables(M, GLOBAL_ADDR_SPACE),
             Constant = findVariables(M, CONSTANT_ADDR_SPACE);
  if (Global.size() + Constant.size() <= MaxAddresses)
    return IsPadded;
  for (const auto &Variables : {Global, Constant})
    if (Variables.size() > 1)
      mergeVariables(M, Variables);
  return true;
}
