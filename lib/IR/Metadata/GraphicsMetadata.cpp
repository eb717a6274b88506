//===- GraphicsMetadata.cpp - What only graphics modules have -------------===//

#include "IR/Metadata/GraphicsMetadata.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// Set in the number of every named address space; the rest is its index.
static constexpr unsigned NamedAddressSpace = 1u << 23;

static const GlobalVariable *getVariable(const MDNode &Node) {
  return Node.getNumOperands()
             ? mdconst::dyn_extract_or_null<GlobalVariable>(Node.getOperand(0))
             : nullptr;
}

const GlobalVariable *KGPU::getNamedVariable(const Module &M,
                                             const Value &Pointer) {
  unsigned AddressSpace = Pointer.getType()->getPointerAddressSpace();
  if (!(AddressSpace & NamedAddressSpace))
    return nullptr;
  const NamedMDNode *Bases = M.getNamedMetadata("kgpu.named_addrspace.bases");
  unsigned Index = AddressSpace & ~NamedAddressSpace;
  return Bases && Index < Bases->getNumOperands()
             ? getVariable(*Bases->getOperand(Index))
             : nullptr;
}

static bool isInList(const Module &M, const Value &Pointer, StringRef List) {
  const GlobalVariable *Variable = KGPU::getNamedVariable(M, Pointer);
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  return Variable && Nodes && any_of(Nodes->operands(), [&](const MDNode *N) {
           return getVariable(*N) == Variable;
         });
}

bool KGPU::isInBuffer(const Module &M, const Value &Pointer) {
  return isInList(M, Pointer, "kgpu.symbols.buffer");
}

bool KGPU::isInConstantBuffer(const Module &M, const Value &Pointer) {
  return isInList(M, Pointer, "kglnext_cb_locations");
}

static constexpr const char *PixelShaderGlobal = "__kstr_PSMetaInfo";

KGPU::PixelShaderInfo KGPU::getPixelShaderInfo(const Module &M) {
  PixelShaderInfo Info = {};
  const GlobalVariable *G =
      M.getGlobalVariable(PixelShaderGlobal, /*AllowInternal=*/true);
  if (!G || !G->hasInitializer())
    return Info;
  for (unsigned Word = 0; Word != Info.size(); ++Word)
    if (auto *Value = dyn_cast_or_null<ConstantInt>(
            G->getInitializer()->getAggregateElement(Word)))
      Info[Word] = Value->getZExtValue();
  return Info;
}

void KGPU::addPSMetadataFlags(Module &M, uint32_t Flags) {
  GlobalVariable *G =
      M.getGlobalVariable(PixelShaderGlobal, /*AllowInternal=*/true);
  KCLC_ASSERT(G && "metaGV is Null");
  PixelShaderInfo Info = getPixelShaderInfo(M);
  Info[0] |= Flags;
  G->setInitializer(ConstantDataArray::get(M.getContext(), Info));
}
