//===- GlobalRegisters.cpp - Record the registers of globals --------------===//

#include "CodeGen/State/GlobalRegisters.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static void setOnce(KGPUGregInfo &Info, unsigned PhysReg) {
  if (Info.BasePhysReg == KGPUGregInfo::NotYetKnown)
    Info.BasePhysReg = PhysReg;
}

KGPUGregInfo *GlobalRegisters::findInList(const GlobalValue *G) {
  auto It = PositionInList.find(G);
  return It == PositionInList.end() ? nullptr : &List[It->second];
}

void GlobalRegisters::addGregInfotoGregMap(unsigned Register,
                                           const KGPUGregInfo &Info) {
  if (!Info.Global)
    return;
  ByRegister[Register] = Info;
  if (KGPUGregInfo *Known = findInList(Info.Global)) {
    *Known = Info;
    return;
  }
  PositionInList[Info.Global] = List.size();
  List.push_back(Info);
}

void GlobalRegisters::addBasePhysRegtoGregMap(unsigned Register,
                                              unsigned PhysReg) {
  auto It = ByRegister.find(Register);
  if (It == ByRegister.end())
    return;
  setOnce(It->second, PhysReg);
  if (KGPUGregInfo *Known = findInList(It->second.Global))
    setOnce(*Known, PhysReg);
}

void GlobalRegisters::addBasePhysRegtoGregMap(const GlobalValue *G,
                                              unsigned PhysReg) {
  KGPUGregInfo *Known = findInList(G);
  if (!Known)
    return;
  setOnce(*Known, PhysReg);
  auto It = ByRegister.find(Known->Register);
  if (It != ByRegister.end())
    setOnce(It->second, PhysReg);
}

void GlobalRegisters::setSlot(const GlobalValue &Input, uint32_t Slot) {
  if (KGPUGregInfo *Known = findInList(&Input))
    Known->Slot = Slot;
}

bool GlobalRegisters::getGregInfofromGregMapWithVR(unsigned Register,
                                                   KGPUGregInfo &Out) const {
  auto It = ByRegister.find(Register);
  if (It == ByRegister.end())
    return false;
  Out = It->second;
  return true;
}

bool GlobalRegisters::getGregInfofromGregMap(const GlobalValue *G,
                                             KGPUGregInfo &Out) const {
  auto It = PositionInList.find(G);
  if (It == PositionInList.end())
    return false;
  Out = List[It->second];
  return true;
}

bool GlobalRegisters::getEntryFromConstArgMap(unsigned Serial,
                                              ArgVal &Out) const {
  auto It = ConstArgs.find(Serial);
  if (It == ConstArgs.end())
    return false;
  Out = It->second;
  return true;
}

uint64_t GlobalRegisters::getGlobalValueSize(const GlobalVariable &G) {
  const DataLayout &DL = G.getParent()->getDataLayout();
  Type *Ty = G.getValueType();
  if (auto *Pointer = dyn_cast<PointerType>(Ty))
    return DL.getPointerSize(Pointer->getAddressSpace());
  if (Ty->isIntegerTy())
    return Ty->getIntegerBitWidth() / 8;
  if (Ty->isFloatingPointTy() || Ty->isStructTy() || Ty->isArrayTy() ||
      Ty->isVectorTy())
    return DL.getTypeAllocSize(Ty);
  return 0;
}

GlobalVariable *GlobalRegisters::getGlobalVariable(Module &M, StringRef Name) {
  return M.getGlobalVariable(Name, /*AllowInternal=*/true);
}
