//===- ShuffleVectorCost.cpp - If-conversion cost of shufflevector --------===//

#include "IR/Metadata/ShuffleVectorCost.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr StringLiteral Flag =
    "simplifycfg.ifconvert.shufflevector.cost";

uint32_t KGPU::getShuffleVectorCost(const Module &M) {
  const auto *Cost =
      mdconst::extract_or_null<ConstantInt>(M.getModuleFlag(Flag));
  return Cost ? Cost->getZExtValue() : 0;
}

void KGPU::setShuffleVectorCost(Module &M, uint32_t Cost) {
  M.setModuleFlag(Module::Error, Flag,
                  ConstantAsMetadata::get(ConstantInt::get(
                      Type::getInt32Ty(M.getContext()), Cost)));
}
