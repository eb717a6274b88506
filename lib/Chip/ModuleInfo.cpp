//===- ModuleInfo.cpp - Language, stage and subgroup size of a module -----===//

#include "Chip/ModuleInfo.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

// Returns an element of the global GlobalName, whose initialiser may be a
// ConstantDataVector or a ConstantVector. Returns \p Default if it is missing
// or anything else.
static uint32_t readCode(const Module &M, unsigned Element, uint32_t Default) {
  const GlobalVariable *G =
      M.getGlobalVariable(KGPUModuleInfo::GlobalName, /*AllowInternal=*/true);
  if (!G || !G->hasInitializer())
    return Default;
  const Constant *Codes = G->getInitializer();
  if (const auto *Packed = dyn_cast<ConstantDataVector>(Codes))
    return Element < Packed->getNumElements() &&
                   Packed->getElementType()->isIntegerTy()
               ? Packed->getElementAsInteger(Element)
               : Default;
  if (!isa<ConstantVector>(Codes))
    return Default;
  auto *Code =
      dyn_cast_or_null<ConstantInt>(Codes->getAggregateElement(Element));
  if (!Code)
    return Default;
  KCLC_ASSERT(Code->getValue().getActiveBits() <= 64 &&
              "Too many bits for uint64_t");
  return Code->getZExtValue();
}

LLVM_Language_Type KGPUModuleInfo::getModuleLanguage(const Module &M) {
  return LLVM_Language_Type(readCode(M, 1, Language_None));
}

LLVM_Shader_Type KGPUModuleInfo::getModuleShaderType(const Module &M) {
  return LLVM_Shader_Type(readCode(M, 0, Shader_None));
}

ProgramKind::ProgramKind(const Module &M)
    : Language(KGPUModuleInfo::getModuleLanguage(M)),
      Shader(KGPUModuleInfo::getModuleShaderType(M)) {}

// Named metadata with the size and its binary logarithm: one node with one
// integer each.
static constexpr const char *SizeList = "kgpu.subgroupsize";
static constexpr const char *LogList = "kgpu.subgroupsize_log2";

static Optional<unsigned> readNumber(const Module &M, StringRef List) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands())
    return None;
  auto *Number = mdconst::dyn_extract_or_null<ConstantInt>(
      Nodes->getOperand(0)->getOperand(0));
  KCLC_ASSERT(Number && "a subgroup size must be a number");
  return Number->getZExtValue();
}

static void writeNumber(Module &M, StringRef List, unsigned Number) {
  NamedMDNode *Nodes = M.getOrInsertNamedMetadata(List);
  Nodes->clearOperands();
  Nodes->addOperand(MDNode::get(
      M.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                          Type::getInt32Ty(M.getContext()), Number))));
}

bool KGPUModuleInfo::hasFixedSubgroupSize(const Module &M) {
  return !isModuleDX11Shader(M) &&
         getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE);
}

bool KGPUModuleInfo::getSubgroupSize(const Module &M, unsigned &Size) {
  unsigned ChipSize = getTargetFeatureValue(KV_SUBGROUP_SIZE);
  if (hasFixedSubgroupSize(M)) {
    Size = ChipSize;
    return true;
  }
  if (Optional<unsigned> Stored = readNumber(M, SizeList)) {
    Size = *Stored;
    return true;
  }
  if (Optional<unsigned> Log = readNumber(M, LogList)) {
    Size = 1u << *Log % 32;
    return true;
  }
  Size = 2 * ChipSize;
  return false;
}

void KGPUModuleInfo::setSubgroupSize(Module &M, unsigned Size) {
  writeNumber(M, SizeList, Size);
  writeNumber(M, LogList, Log2_32(Size));
}
