//===- ConstantRegisters.cpp - Room for constants in a module -------------===//

#include "IR/ConstantRegisters.h"
#include "Chip/ModuleInfo.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

// Reads the first operand of the first node in the list. A missing or empty list, or an operand
// that isn't an integer, gives None, which callers can tell from a setting of 0.
static Optional<unsigned> getSetting(const Module &M, StringRef List) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands())
    return None;
  auto *Value = mdconst::dyn_extract_or_null<ConstantInt>(
      Nodes->getOperand(0)->getOperand(0));
  return Value ? Optional<unsigned>(Value->getZExtValue()) : None;
}

static bool isKernelLanguage(LLVM_Language_Type Language) {
  return Language == Language_OpenCL || Language == Language_OtherCompute;
}

unsigned KGPU::getReservedConstRegInScalar(const Module &M, bool UseSetting) {
  if (UseSetting) {
    unsigned Default =
        isKernelLanguage(KGPUModuleInfo::getModuleLanguage(M)) ? 0 : 32;
    return getSetting(M, "kgpu.constant_store.reserved").getValueOr(Default);
  }
  unsigned End = 0;
  if (const NamedMDNode *Symbols = M.getNamedMetadata("kgpu.symbols.const"))
    for (const MDNode *Node : Symbols->operands()) {
      KGPUSymbolAllocInfo Info;
      KGPUSymbolAllocInfo::getSymbolMetadata(Node, Info);
      // The result is one past the highest register in use, so gaps below it count as taken: four
      // components at index 8 give 12. Without placed constants it is 0.
      if (Info.isPlaced() &&
          (Info.Category == LGT_CONST || Info.Category == LGT_INTERNAL_CONST))
        End = std::max(End, Info.getIndex() + Info.NumComponents);
    }
  return End;
}

unsigned KGPU::getConstRegLimitInVec4(const Module &M) {
  // An explicit setting is returned for any language. Only without one does the language matter:
  // those before OpenCL, and Language_None, get no registers, and the others fail the assertion.
  if (Optional<unsigned> Limit = getSetting(M, "kgpu.constant_store.limits"))
    return *Limit;
  LLVM_Language_Type Language = KGPUModuleInfo::getModuleLanguage(M);
  KCLC_ASSERT((Language < Language_OpenCL || Language == Language_None) &&
              "Constant promotion limit not set");
  return 0;
}
