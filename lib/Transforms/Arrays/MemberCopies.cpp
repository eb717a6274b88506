//===- MemberCopies.cpp - Copy small structures by member -----------------===//
//
// InstCombine replaces a memcpy of up to 8 bytes with a load and a store of one
// integer. For a structure of smaller members, later passes then extract these
// by shifts, and merge them again for the next copy. So this pass runs before,
// and copies each member:
//
//   memcpy(%pixel, %from, 4)   =>   %r = load i8, %from.r   store %r, %pixel.r
//                                   %g = load i8, %from.g   ...
//
// Without this, kernels that blend pixels in structures of four bytes run twice
// as long.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Arrays/ArrayPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

/// The longest copy that InstCombine replaces.
static constexpr unsigned MaxBytes = 8;

namespace {
class MemberCopies : public ModulePass {
public:
  static char ID;
  MemberCopies() : ModulePass(ID) {}

  bool runOnModule(Module &M) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};

/// A scalar in a structure.
struct Scalar {
  Type *Ty;
  uint64_t Offset;
  SmallVector<Value *, 4> Indexes; ///< of a GEP
};
} // namespace

char MemberCopies::ID;
INITIALIZE_PASS(MemberCopies, "kgpu-member-copies",
                "Copy small structures by member", false, false)

ModulePass *llvm::createMemberCopiesPass() { return new MemberCopies; }

/// Appends the scalars of \p Ty, which has up to 8 bytes. \p Last has its
/// offset and indexes.
static void findScalars(Type *Ty, const Scalar &Last, const DataLayout &Layout,
                        SmallVectorImpl<Scalar> &Scalars) {
  Type *Index = Type::getInt32Ty(Ty->getContext());
  const auto *Structure = dyn_cast<StructType>(Ty);
  if (!Structure && !Ty->isArrayTy()) {
    Scalars.push_back({Ty, Last.Offset, Last.Indexes});
    return;
  }
  const unsigned Count =
      Structure ? Structure->getNumElements() : Ty->getArrayNumElements();
  for (unsigned N = 0; N != Count; ++N) {
    Type *Element = GetElementPtrInst::getTypeAtIndex(Ty, N);
    Scalar Next = Last;
    Next.Offset +=
        Structure ? Layout.getStructLayout(const_cast<StructType *>(Structure))
                        ->getElementOffset(N)
                  : N * Layout.getTypeAllocSize(Element);
    Next.Indexes.push_back(ConstantInt::get(Index, N));
    findScalars(Element, Next, Layout, Scalars);
  }
}

/// Returns the scalars of the structure that \p Pointer points to, or none if
/// it has a single one or another size. A union may have data between them.
static SmallVector<Scalar, 8> getMembers(Type *&Ty, uint64_t Size,
                                         const DataLayout &Layout) {
  SmallVector<Scalar, 8> Scalars;
  if (!Ty->isAggregateType() || !Ty->isSized() ||
      Layout.getTypeAllocSize(Ty) != Size)
    return {};
  Scalar Whole = {
      Ty, 0, {ConstantInt::get(Type::getInt32Ty(Ty->getContext()), 0)}};
  findScalars(Ty, Whole, Layout, Scalars);
  uint64_t Sum = 0;
  for (const Scalar &S : Scalars)
    Sum += Layout.getTypeStoreSize(S.Ty);
  if (Scalars.size() < 2 || Sum != Size)
    return {};
  return Scalars;
}

static bool copyMembers(MemCpyInst &Copy) {
  const auto *Length = dyn_cast<ConstantInt>(Copy.getLength());
  if (!Length || Length->getValue().ugt(MaxBytes) || Copy.isVolatile())
    return false;
  const DataLayout &Layout = Copy.getModule()->getDataLayout();
  for (Value *Side : {Copy.getRawDest(), Copy.getRawSource()}) {
    Type *Ty = Side->stripPointerCasts()->getType()->getPointerElementType();
    const auto Members = getMembers(Ty, Length->getZExtValue(), Layout);
    if (Members.empty())
      continue;
    IRBuilder<> B(&Copy);
    const auto GetAddress = [&](Value *Pointer, const Scalar &Member) {
      return B.CreateInBoundsGEP(
          Ty,
          B.CreateBitCast(
              Pointer,
              Ty->getPointerTo(Pointer->getType()->getPointerAddressSpace())),
          Member.Indexes);
    };
    // Both sides may be the same.
    SmallVector<Value *, 8> Values;
    for (const Scalar &Member : Members)
      Values.push_back(B.CreateAlignedLoad(
          Member.Ty, GetAddress(Copy.getRawSource(), Member),
          commonAlignment(Copy.getSourceAlign().valueOrOne(), Member.Offset)));
    for (const auto &[Member, V] : zip(Members, Values))
      B.CreateAlignedStore(
          V, GetAddress(Copy.getRawDest(), Member),
          commonAlignment(Copy.getDestAlign().valueOrOne(), Member.Offset));
    Copy.eraseFromParent();
    return true;
  }
  return false;
}

bool MemberCopies::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : M)
    if (F.getIntrinsicID() == Intrinsic::memcpy)
      for (User *U : make_early_inc_range(F.users()))
        Changed |= copyMembers(*cast<MemCpyInst>(U));
  return Changed;
}
