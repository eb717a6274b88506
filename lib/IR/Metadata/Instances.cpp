//===- Instances.cpp - Whether waves contain one instance -----------------===//

#include "IR/Metadata/Instances.h"
#include "Chip/ProgramKind.h"
#include "Chip/TargetFeatures.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// Whether the instance index is wave-uniform. The driver specifies that for
/// vertex shaders; for pixel shaders it is true unless instances are packed.
static bool haveOneInstance(const Module &M) {
  const ProgramKind Kind(M);
  if (!Kind.isNewGraphics())
    return false;
  const bool MayBePacked =
      (getTargetFeatureFlag(KF_RESTRICT_UNIFORM_GLOBALS) && !Kind.isPixel()) ||
      M.getModuleFlag("kgpu.enable_fsinstance_packing");
  return !MayBePacked || M.getNamedMetadata("treat_instance_as_wave_uniform");
}

static const GlobalVariable *findInstance(const Module &M) {
  const NamedMDNode *Inputs = M.getNamedMetadata("kgpu.symbols.input");
  if (!Inputs)
    return nullptr;
  for (const MDNode *Record : Inputs->operands()) {
    KGPUSymbolAllocInfo Symbol;
    KGPUSymbolAllocInfo::getSymbolMetadata(Record, Symbol);
    if (Symbol.Var &&
        SymbolDataType::Usage.get(Symbol.DataType) == Usage_Instance)
      return Symbol.Var;
  }
  return nullptr;
}

bool KGPU::isWaveUniformInstance(const Value &Variable) {
  const auto *G = dyn_cast<GlobalVariable>(Variable.stripPointerCasts());
  return G && G->getParent() && haveOneInstance(*G->getParent()) &&
         findInstance(*G->getParent()) == G;
}

bool KGPU::needsWaveUniformInstance(const Module &M) {
  return haveOneInstance(M) && findInstance(M);
}
