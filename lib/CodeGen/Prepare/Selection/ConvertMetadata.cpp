//===- ConvertMetadata.cpp - Convert vector metadata to combine calls -----===//
//
// Calls of llvm.kgpu.[fi]combine tell instruction selection that their
// arguments should get consecutive registers. Earlier passes use metadata for
// the same hint (VectorComponent.h), since a call would keep its arguments
// alive, and in the same block. This pass runs last and replaces the metadata
// with calls. Here, %x and %y are components 0 and 1 of the vector !v:
//
//   %y = fadd %a, 2.0, !combine !{!v, 1}      %y = fadd %a, 2.0
//   %x = fadd %a, 1.0, !combine !{!v, 0}  =>  %x = fadd %a, 1.0
//                                             call @llvm.kgpu.fcombine2(%x, %y)
//
// Only for shaders of the newer graphics drivers.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/VectorComponent.h"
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
                "Convert vector metadata to combine calls", false, false)

FunctionPass *llvm::createConvertMetadataPass() { return new ConvertMetadata; }

static constexpr unsigned MaxComponents = 4;

/// Whether \p I is clamped. Instruction selection folds the clamp into \p I,
/// which then has no register of its own.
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

/// Emits a combine call after the last component of \p Vector. Ignores missing
/// components, and those of another type than the first.
static void combine(ArrayRef<Instruction *> Vector) {
  SmallVector<Value *, MaxComponents> Members;
  Instruction *Last = nullptr;
  for (Instruction *I : Vector) {
    if (I && (Members.empty() || I->getType() == Members[0]->getType())) {
      Members.push_back(I);
      if (!Last || Last->comesBefore(I))
        Last = I;
      // An instruction that interpolates several components can't skip one.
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
    KGPU::VectorComponent::remove(I);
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
