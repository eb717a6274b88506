//===- MachineCode.cpp - Instruction words and their references -----------===//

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

Optional<unsigned> KGPUMachineCode::getTarget(const Reference &R) const {
  if (R.Block) {
    const auto Block = Blocks.find(R.Block);
    KCLC_ASSERT(Block != Blocks.end() && "target block has no code");
    return Block->second;
  }
  if (!R.Callee) {
    const auto Yield = Yields.find(R.Yield);
    KCLC_ASSERT(Yield != Yields.end() && "a return from a yield that is none");
    return Yield->second;
  }
  const Optional<unsigned> Entry = getEntryPC(*R.Callee);
  // A failed assert() calls this function. If it isn't defined, the call
  // branches to itself.
  if (!Entry && R.Callee->getName() != "_assert")
    R.Callee->getContext().emitError("Nobody defines the function '" +
                                     R.Callee->getName() + "'");
  return Entry;
}

void KGPUMachineCode::resolveReferences() {
  for (const Reference &R : References)
    CInstrIsaFLOW::Target.set(Words[R.PC],
                              uint32_t(getTarget(R).getValueOr(R.PC) - R.PC));
}
