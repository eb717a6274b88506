//===- ConstantRamMode.cpp - Local memory for constants -------------------===//

#include "IR/Metadata/ConstantRamMode.h"
#include "Chip/TargetFeatures.h"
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

static Optional<unsigned> getForcedMode(const Module &M) {
  const NamedMDNode *Node = M.getNamedMetadata(Name);
  if (!Node || getNumber(*Node, 0) != 1)
    return None;
  return getNumber(*Node, 1);
}

unsigned KGPU::getConstantRamMode(const Module &M, unsigned NumConstants) {
  if (const Optional<unsigned> Forced = getForcedMode(M))
    return *Forced;
  const E_KGPU_VALUE_ID Limits[] = {KV_CONST_RAM_LIMIT_0, KV_CONST_RAM_LIMIT_1,
                                    KV_CONST_RAM_LIMIT_2};
  unsigned Mode = 0;
  while (Mode < array_lengthof(Limits) &&
         NumConstants > getTargetFeatureValue(Limits[Mode]))
    ++Mode;
  return Mode;
}

unsigned KGPU::getConstantRamReserve(const Module &M, unsigned NumConstants) {
  if (!M.getNamedMetadata(Name))
    return 0;
  constexpr unsigned Reserves[] = {0, 1024, 2048, 6144};
  const unsigned Mode = getConstantRamMode(M, NumConstants);
  return Mode < array_lengthof(Reserves) ? Reserves[Mode] : 0;
}
