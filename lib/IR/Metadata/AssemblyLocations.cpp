//===- AssemblyLocations.cpp - Source locations of inline assembly --------===//

#include "IR/Metadata/AssemblyLocations.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DiagnosticInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Kind[] = "srcloc";

void KGPU::replaceAssemblyLocations(
    Module &M, function_ref<std::vector<std::string>(uint64_t)> Describe) {
  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      const auto *Call = dyn_cast<CallBase>(&I);
      const MDNode *Encoded =
          Call && Call->isInlineAsm() ? Call->getMetadata(Kind) : nullptr;
      if (!Encoded)
        continue;
      SmallVector<Metadata *, 8> Locations;
      const auto *Begin = mdconst::extract<ConstantInt>(Encoded->getOperand(0));
      for (const std::string &Location : Describe(Begin->getZExtValue()))
        Locations.push_back(MDString::get(M.getContext(), Location));
      I.setMetadata(Kind, MDNode::get(M.getContext(), Locations));
    }
}

MDNode *KGPU::getAssemblyLocations(const CallBase &Call) {
  MDNode *Locations = Call.getMetadata(Kind);
  const bool AreTexts =
      Locations && Locations->getNumOperands() &&
      all_of(Locations->operands(), [](const MDOperand &Location) {
        return isa_and_nonnull<MDString>(Location.get());
      });
  return AreTexts ? Locations : nullptr;
}

void KGPU::reportInAssembly(LLVMContext &Context, const MDNode *Locations,
                            unsigned Part, const Twine &Message,
                            SourceMgr::DiagKind Kind) {
  StringRef Location;
  if (Locations && Part < Locations->getNumOperands())
    Location = cast<MDString>(Locations->getOperand(Part))->getString();
  Context.diagnose(DiagnosticInfoSrcMgr(
      SMDiagnostic(Location, Kind, Message.str()), /*ModName=*/""));
}
