//===- AssemblyPlaces.cpp -------------------------------------------------===//

#include "IR/Metadata/AssemblyPlaces.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DiagnosticInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Kind[] = "srcloc";

void KGPU::replaceAssemblyPlaces(
    Module &M, function_ref<std::vector<std::string>(uint64_t)> Describe) {
  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      const auto *Call = dyn_cast<CallBase>(&I);
      const MDNode *Numbers =
          Call && Call->isInlineAsm() ? Call->getMetadata(Kind) : nullptr;
      if (!Numbers)
        continue;
      SmallVector<Metadata *, 8> Places;
      const auto *Begin = mdconst::extract<ConstantInt>(Numbers->getOperand(0));
      for (const std::string &Place : Describe(Begin->getZExtValue()))
        Places.push_back(MDString::get(M.getContext(), Place));
      I.setMetadata(Kind, MDNode::get(M.getContext(), Places));
    }
}

MDNode *KGPU::getAssemblyPlaces(const CallBase &Call) {
  MDNode *Places = Call.getMetadata(Kind);
  const bool AreTexts = Places && Places->getNumOperands() &&
                        all_of(Places->operands(), [](const MDOperand &Place) {
                          return isa_and_nonnull<MDString>(Place.get());
                        });
  return AreTexts ? Places : nullptr;
}

void KGPU::reportInAssembly(LLVMContext &Context, const MDNode *Places,
                            unsigned Part, const Twine &Message,
                            SourceMgr::DiagKind Kind) {
  StringRef Place;
  if (Places && Part < Places->getNumOperands())
    Place = cast<MDString>(Places->getOperand(Part))->getString();
  Context.diagnose(DiagnosticInfoSrcMgr(
      SMDiagnostic(Place, Kind, Message.str()), /*ModName=*/""));
}
