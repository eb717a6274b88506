//===- ConstantRamMode.cpp - Local memory for constants -------------------===//

#include "IR/Metadata/ConstantRamMode.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Name[] = "kgpu.use.constant_ram_mode";

/// The first node specifies whether the mode in the second one is forced.
static unsigned getNumber(const NamedMDNode &Node, unsigned Index) {
  KCLC_ASSERT(Node.getNumOperands() == 2);
  const MDNode *Operand = Node.getOperand(Index);
  const auto *Value =
      Operand->getNumOperands()
          ? mdconst::dyn_extract_or_null<ConstantInt>(Operand->getOperand(0))
          : nullptr;
  KCLC_ASSERT(Value && "constant RAM mode must be an integer");
  return Value->getZExtValue();
}

Optional<unsigned> KGPU::getForcedConstantRamMode(const Module &M) {
  const NamedMDNode *Node = M.getNamedMetadata(Name);
  if (!Node || getNumber(*Node, 0) != 1)
    return None;
  return getNumber(*Node, 1);
}

unsigned KGPU::getConstantRamReserve(const Module &M) {
  if (!M.getNamedMetadata(Name))
    return 0;
  constexpr unsigned Reserves[] = {0, 1024, 2048, 6144}, MaxMode = 3;
  // The number of constants is only known when the program is linked.
  const unsigned Mode = getForcedConstantRamMode(M).getValueOr(MaxMode);
  return Mode <= MaxMode ? Reserves[Mode] : 0;
}
