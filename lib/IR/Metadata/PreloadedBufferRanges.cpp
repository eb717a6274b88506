//===- PreloadedBufferRanges.cpp - Read ranges of preloaded constants -----===//

#include "IR/Metadata/PreloadedBufferRanges.h"
#include "IR/Metadata/Marks.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

SmallVector<PreloadedBufferRange, 8>
KGPU::getPlacedBufferRanges(const Module &M) {
  SmallVector<PreloadedBufferRange, 8> Ranges;
  const NamedMDNode *List = M.getNamedMetadata(PreloadedBufferRange::Key);
  if (!List || !List->getNumOperands())
    return Ranges;
  KCLC_ASSERT(M.getNamedMetadata(Mark::Binning) && "Found SCS in non BS!");
  for (unsigned N = 0; N + 1 != List->getNumOperands(); ++N) {
    const MDNode *Node = List->getOperand(N);
    const auto Get = [Node](unsigned Field) -> unsigned {
      auto *Value =
          Field < Node->getNumOperands()
              ? mdconst::dyn_extract<ConstantInt>(Node->getOperand(Field))
              : nullptr;
      return Value ? Value->getZExtValue() : 0;
    };
    Ranges.push_back({Get(0), Get(1), Get(2), Get(3)});
  }
  return Ranges;
}
