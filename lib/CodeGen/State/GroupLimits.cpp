//===- GroupLimits.cpp - Register limits by work-group size ---------------===//

#include "CodeGen/State/GroupLimits.h"
#include "Chip/Occupancy.h"
#include "Chip/ProgramKind.h"
#include "IR/GroupSize.h"
#include "IR/KernelQueries.h"
#include "llvm/IR/Module.h"

using namespace llvm;

unsigned KGPU::getMinRegisterLimit(const Module &M, unsigned Budget) {
  unsigned Min = Budget ? std::min(Budget, MaxQuads) : MaxQuads;
  if (!hasBarrier(M))
    return Min;
  for (const Function &F : M)
    if (const Optional<unsigned> Size = getRequiredGroupSize(F))
      if (const unsigned Limit = getThreadGPRLimit(*Size, /*AllowReuse=*/false))
        Min = std::min(Min, Limit);
  return Min;
}

/// The integer in the first operand of the named metadata \p List; 1 if there
/// is none.
static unsigned getFirstInteger(const Module &M, StringRef List) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands() ||
      !Nodes->getOperand(0)->getNumOperands())
    return 1;
  const auto *Number = mdconst::dyn_extract_or_null<ConstantInt>(
      Nodes->getOperand(0)->getOperand(0));
  return Number ? Number->getZExtValue() : 1;
}

/// The number of copies that the driver specifies for a shader that it has
/// merged with code of its own; 0 if it doesn't.
static unsigned getNumMergedCopies(const Module &M) {
  const GlobalVariable *Info =
      M.getNamedMetadata("kgpu_gluecode")
          ? M.getGlobalVariable("__kstr_DXMetaInfo", /*AllowInternal=*/true)
          : nullptr;
  constexpr unsigned Word = 1;
  const auto *Number =
      Info && Info->hasInitializer()
          ? dyn_cast_or_null<ConstantInt>(
                Info->getInitializer()->getAggregateElement(Word))
          : nullptr;
  return Number ? Number->getZExtValue() : 0;
}

/// The number of copies of the shader that share the registers; 0 if it shares
/// them with none.
static unsigned getNumCopies(const Module &M) {
  switch (ProgramKind(M).Shader) {
  case Shader_Geometry:
  case Shader_Hull:
    return getFirstInteger(M, "kgpu.previous.vertex.size");
  case Shader_Vertex:
  case Shader_Domain:
    return getNumMergedCopies(M);
  default:
    return 0;
  }
}

unsigned KGPU::getSharedRegisterLimit(const Module &M) {
  // All shaders need at least 8 registers.
  constexpr unsigned Total = 256, Min = 8;
  const unsigned Copies = getNumCopies(M);
  const unsigned PerCopy = Copies ? std::max(Total / Copies, Min) : MaxQuads;
  return PerCopy < MaxQuads ? PerCopy : 0;
}
