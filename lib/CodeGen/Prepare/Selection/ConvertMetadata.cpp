//===- ConvertMetadata.cpp - Combine calls for components -----------------===//
//
// Selection gives neighbouring registers to what a combine call takes. Such
// calls keep their arguments alive and in one block, so there are none before
// all other passes have run: until then, marks (VectorPlace) say which scalars
// belong together.
//
//   %y = fadd %a, 2.0, !combine !{%v, 1}      %y = fadd %a, 2.0
//   %x = fadd %a, 1.0, !combine !{%v, 0}  =>  %x = fadd %a, 1.0
//                                             call @llvm.kgpu.fcombine2(%x, %y)
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/VectorPlace.h"
#include "Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> KeepMetadata("no-cm", cl::Hidden,
                                  cl::desc("disable convert metadata"));

namespace {

class ConvertMetadata : public FunctionPass {
public:
  static char ID;
  ConvertMetadata() : FunctionPass(ID) {}
  StringRef getPassName() const override {
    return "Convert Metadata to combine instructions";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

char ConvertMetadata::ID;
INITIALIZE_PASS(ConvertMetadata, "kgpu-convert-metadata",
                "Combine calls for the components of vectors", false, false)

FunctionPass *llvm::createConvertMetadataPass() { return new ConvertMetadata; }

static constexpr unsigned MaxComponents = 4;

/// Selection lets the instruction write the clamped result itself.
static bool isClamped(const Instruction &I) {
  return any_of(I.users(), [](const User *U) {
    const auto *Call = dyn_cast<Instruction>(U);
    return Call && KGPU::getIntrinsicID(*Call) == Intrinsic::kgpu_clamp;
  });
}

static bool isInterpolation(const Instruction &I) {
  const unsigned Id = KGPU::getIntrinsicID(I);
  return Id == Intrinsic::kgpu_interp || Id == Intrinsic::kgpu_interpolate;
}

/// Combines what is there of a vector, behind the last of its components.
static void combine(ArrayRef<Instruction *> Vector) {
  SmallVector<Value *, MaxComponents> Members;
  Instruction *Last = nullptr;
  for (Instruction *I : Vector) {
    if (I && (Members.empty() || I->getType() == Members[0]->getType())) {
      Members.push_back(I);
      if (!Last || Last->comesBefore(I))
        Last = I;
      // One instruction interpolates only components without a gap.
    } else if (!I && Last && isInterpolation(*Last)) {
      if (Members.size() > 1)
        break;
      Members.clear();
    }
  }
  if (Members.size() < 2)
    return;
  Type *Ty = Members[0]->getType();
  if (!Ty->isFloatingPointTy() && !Ty->isIntegerTy())
    return;
  IRBuilder<> B(isa<PHINode>(Last) ? &*Last->getParent()->getFirstInsertionPt()
                                   : Last->getNextNode());
  B.CreateCall(
      KGPU::getCombineDeclaration(Last->getModule(), Members.size(), Ty),
      Members);
}

static bool convert(BasicBlock &Block) {
  auto Vectors = KGPU::findVectors(Block);
  for (auto &Vector : Vectors) {
    for (Instruction *&I : Vector)
      if (I && isClamped(*I))
        I = nullptr;
    combine(Vector);
  }
  for (Instruction &I : Block)
    KGPU::VectorPlace::remove(I);
  return !Vectors.empty();
}

bool ConvertMetadata::runOnFunction(Function &F) {
  if (KeepMetadata || !ProgramKind(*F.getParent()).isNewGraphics())
    return false;
  bool Changed = false;
  for (BasicBlock &Block : F)
    Changed |= convert(Block);
  return Changed;
}
