#include "Chip/ModuleInfo.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

// Producers write the codes as a packed vector or as a general constant
// vector; anything else counts as a module that says nothing.
static uint32_t readCode(const Module &M, unsigned Element, uint32_t Default) {
  const GlobalVariable *G =
      M.getGlobalVariable(KGPUModuleInfo::GlobalName, /*AllowInternal=*/true);
  if (!G || !G->hasInitializer())
    return Default;
  const Constant *Codes = G->getInitializer();
  if (!isa<ConstantDataVector>(Codes) && !isa<ConstantVector>(Codes))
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
