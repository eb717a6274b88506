//===- FlatStructures.cpp - Structures accessed as flat memory ------------===//

#include "Transforms/Arrays/FlatStructures.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/Arrays/ArrayPasses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/TypeFinder.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class RecordFlatStructures : public ModulePass {
public:
  static char ID;
  RecordFlatStructures() : ModulePass(ID) {}

  bool runOnModule(Module &M) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

char RecordFlatStructures::ID;
INITIALIZE_PASS(RecordFlatStructures, "kgpu-record-flat-structures",
                "Record structures accessed as flat memory", false, true)

ModulePass *llvm::createRecordFlatStructuresPass() {
  return new RecordFlatStructures;
}

static void record(NamedMDNode &List, StructType &Ty) {
  List.addOperand(MDNode::get(Ty.getContext(),
                              ConstantAsMetadata::get(UndefValue::get(&Ty))));
}

/// Returns the structure that \p Pointer points to, or to an array of which.
static StructType *getStructure(const Type &Pointer) {
  const unsigned Space = Pointer.getPointerAddressSpace();
  if (Space != PRIVATE_ADDR_SPACE && Space != GENERIC_ADDR_SPACE)
    return nullptr;
  Type *Ty = Pointer.getPointerElementType();
  while (Ty->isArrayTy())
    Ty = Ty->getArrayElementType();
  auto *Structure = dyn_cast<StructType>(Ty);
  return Structure && !Structure->isOpaque() ? Structure : nullptr;
}

/// Returns the structure that \p I converts the address of to another type or
/// to an integer, or null. Copies and fills access structures as a whole.
static StructType *getCastStructure(const Instruction &I) {
  if (!isa<BitCastInst, AddrSpaceCastInst, PtrToIntInst>(I) ||
      !I.getOperand(0)->getType()->isPointerTy())
    return nullptr;
  StructType *From = getStructure(*I.getOperand(0)->getType());
  if (!From ||
      (I.getType()->isPointerTy() && From == getStructure(*I.getType())))
    return nullptr;
  const bool OnlyCopies = all_of(I.users(), [](const User *U) {
    return isa<MemIntrinsic>(U) ||
           (isa<IntrinsicInst>(U) &&
            cast<IntrinsicInst>(U)->isLifetimeStartOrEnd());
  });
  return OnlyCopies ? nullptr : From;
}

/// Returns the type of the numbers in \p Ty, an array.
static const Type *getNumberType(const Type &Ty) {
  const Type *Element = &Ty;
  while (Element->isArrayTy())
    Element = Element->getArrayElementType();
  return Element;
}

/// If \p I is the address of an array whose next member has elements of the
/// same type, returns the structure of both, or null. The program may access
/// the members as one array through a pointer, but not by a plain index.
static StructType *getRowStructure(const Instruction &I) {
  const auto *Element = dyn_cast<GetElementPtrInst>(&I);
  if (!Element || !Element->getSourceElementType()->isArrayTy())
    return nullptr;
  const auto *Member =
      dyn_cast<GetElementPtrInst>(Element->getPointerOperand());
  StructType *Structure = Member && Member->getNumIndices() == 2
                              ? getStructure(*Member->getPointerOperandType())
                              : nullptr;
  if (!Structure || Member->getSourceElementType() != Structure)
    return nullptr;
  const uint64_t Next =
      cast<ConstantInt>(Member->getOperand(2))->getZExtValue() + 1;
  if (Next == Structure->getNumElements() ||
      !Structure->getElementType(Next)->isArrayTy() ||
      getNumberType(*Structure->getElementType(Next)) !=
          getNumberType(*Element->getSourceElementType()))
    return nullptr;
  const bool IsPlain = all_of(I.users(), [&](const User *U) {
    return isa<LoadInst, GetElementPtrInst>(U) || getPointerOperand(U) == &I;
  });
  return IsPlain ? nullptr : Structure;
}

bool RecordFlatStructures::runOnModule(Module &M) {
  SmallSetVector<StructType *, 4> Flat;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      for (StructType *Ty : {getCastStructure(I), getRowStructure(I)})
        if (Ty)
          Flat.insert(Ty);
  // An empty list shows that there are none (recordUnknownStructures).
  NamedMDNode &List = *M.getOrInsertNamedMetadata(KGPU::Mark::FlatStructures);
  for (unsigned N = 0; N != Flat.size(); ++N) {
    StructType *Ty = Flat[N];
    record(List, *Ty);
    for (Type *Element : Ty->elements()) {
      while (Element->isArrayTy())
        Element = Element->getArrayElementType();
      if (auto *Inner = dyn_cast<StructType>(Element))
        Flat.insert(Inner);
    }
  }
  return true;
}

void KGPU::recordUnknownStructures(Module &M) {
  if (M.getNamedMetadata(Mark::FlatStructures))
    return;
  NamedMDNode &List = *M.getOrInsertNamedMetadata(Mark::FlatStructures);
  TypeFinder Structures;
  Structures.run(M, /*onlyNamed=*/false);
  for (StructType *Ty : Structures)
    if (!Ty->isOpaque())
      record(List, *Ty);
}

KGPU::FlatStructures::FlatStructures(const Module &M) {
  if (const NamedMDNode *List = M.getNamedMetadata(Mark::FlatStructures))
    for (const MDNode *Node : List->operands())
      Types.insert(cast<StructType>(
          mdconst::extract<Constant>(Node->getOperand(0))->getType()));
}

bool KGPU::FlatStructures::contain(const StructType &Ty) const {
  // Two sources may have different names for the same structure.
  return any_of(Types, [&](const StructType *Flat) {
    return Flat == &Ty ||
           Flat->isLayoutIdentical(const_cast<StructType *>(&Ty));
  });
}
