//===- MachineCode.cpp - The instruction words of a module ----------------===//

#include "CodeGen/Encode/MachineCode.h"
#include "Formats/InstructionWord.h"
#include "llvm/IR/Function.h"

using namespace llvm;

Optional<unsigned> KGPUMachineCode::getEntryPC(const Function &F) const {
  auto Entry = Entries.find(&F);
  if (Entry == Entries.end())
    return None;
  return Blocks.find(Entry->second)->second;
}

void KGPUMachineCode::resolveReferences() {
  for (const Reference &R : References) {
    Optional<unsigned> Target;
    if (R.Callee) {
      Target = getEntryPC(*R.Callee);
      // A failed assertion of the source language ends here: the call goes to
      // itself when nobody has supplied a handler.
      if (!Target) {
        if (R.Callee->getName() != "_assert")
          R.Callee->getContext().emitError("Nobody defines the function '" +
                                           R.Callee->getName() + "'");
        Target = R.PC;
      }
    } else {
      auto Block = Blocks.find(R.Block);
      KCLC_ASSERT(Block != Blocks.end() && "target block has no code");
      Target = Block->second;
    }
    CInstrIsaFLOW::Target.set(Words[R.PC], uint32_t(*Target - R.PC));
  }
}
