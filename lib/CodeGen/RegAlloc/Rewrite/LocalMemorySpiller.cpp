//===- LocalMemorySpiller.cpp - Move spill slots to local memory ----------===//
//
// Moves spill slots from private to local memory, which has a lower latency, if
// the compute shader leaves enough of it unused. Either all slots move or none:
// local memory needs space for the slots of each work-item of a group.
// So the work-group size has to be known, with one or two dimensions, and the
// function has to be the only one in the module.
//
// Runs after register allocation, which inserts the spills, and before the
// frame is laid out. All uses of stack slots have to be loads and stores.
//
//===----------------------------------------------------------------------===//

#include "Chip/KernelLimits.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/RegAlloc/PhysicalLiveness.h"
#include "CodeGen/RegAlloc/Rewrite/RewritePasses.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/Metadata/ConstantRamMode.h"
#include "IR/ModuleFunctions.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> EnableLMSpilling("lm-spilling", cl::init(true), cl::Hidden,
                                      cl::desc("Enable spilling to LM"));

namespace {
class LocalMemorySpiller : public MachineFunctionPass {
public:
  static char ID;
  LocalMemorySpiller() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "KGPU LM Spiller pass"; }
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  bool assignOffsets(const MachineFrameInfo &Frame);
  bool findAccesses(MachineFunction &MF);
  void setStackPointer(unsigned Start, unsigned Width, unsigned Height);
  void rewriteAccesses();

  const KGPUInstrInfo *TII = nullptr;
  DenseMap<int, unsigned> Offsets; ///< By slot, in bytes.
  unsigned BytesPerItem = 0;
  SmallVector<MachineInstr *, 32> Accesses;
  /// The input markers of the work-item's position, and the last input marker.
  MachineInstr *LocalId = nullptr, *LastInput = nullptr;
};
} // namespace

char LocalMemorySpiller::ID;
INITIALIZE_PASS(LocalMemorySpiller, "kgpu-lm-spiller", "KGPU LM Spiller pass",
                false, false)

FunctionPass *llvm::createKGPULMSpillerPass() { return new LocalMemorySpiller; }

/// Returns the opcode of the same access to local memory, or 0.
static unsigned getLocalOpcode(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case FLOADp:
    return FLOADl;
  case HFLOADp:
    return HFLOADl;
  case FSTOREp:
    return FSTOREl;
  case HFSTOREp:
    return HFSTOREl;
  default:
    return 0;
  }
}

/// Assigns an offset to each slot. Returns false if there is none, or if the
/// frame has other objects.
bool LocalMemorySpiller::assignOffsets(const MachineFrameInfo &Frame) {
  Offsets.clear();
  BytesPerItem = 0;
  // Larger slots first, which avoids padding.
  for (const unsigned Size : {4, 2})
    for (int Slot = 0; Slot < Frame.getObjectIndexEnd(); ++Slot) {
      if (Frame.isDeadObjectIndex(Slot) || Frame.getObjectSize(Slot) != Size)
        continue;
      if (!Frame.isSpillSlotObjectIndex(Slot))
        return false;
      Offsets[Slot] = BytesPerItem;
      BytesPerItem += Size;
    }
  BytesPerItem = alignTo(BytesPerItem, 4);
  return BytesPerItem;
}

/// Returns false if a slot has a use that needs private memory, or if the
/// position of the work-item is unknown.
bool LocalMemorySpiller::findAccesses(MachineFunction &MF) {
  Accesses.clear();
  LocalId = LastInput = nullptr;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB) {
      if (KGPUInstrInfo::isFakeMove(MI)) {
        LastInput = &MI;
        if (any_of(MI.operands(), [](const MachineOperand &MO) {
              return MO.isGlobal() &&
                     MO.getGlobal()->getName() == "_CL_local_id";
            }))
          LocalId = &MI;
      }
      const auto UsesSlot = [&](const MachineOperand &MO) {
        return MO.isFI() && Offsets.count(MO.getIndex());
      };
      const bool IsAccess = any_of(MI.operands(), UsesSlot);
      if (IsAccess ? !getLocalOpcode(MI)
                   : any_of(MI.operands(), [](const MachineOperand &MO) {
                       return MO.isFI() || (MO.isReg() && MO.getReg() == HW_SP);
                     }))
        return false;
      if (IsAccess)
        Accesses.push_back(&MI);
    }
  return LocalId;
}

/// Sets the stack pointer to the slots of the work-item.
void LocalMemorySpiller::setStackPointer(unsigned Start, unsigned Width,
                                         unsigned Height) {
  MachineBasicBlock &Entry = *LastInput->getParent();
  const auto InsertPt = std::next(LastInput->getIterator());
  const auto Build = [&](unsigned Opcode, Register Result = HW_SP) {
    return BuildMI(Entry, InsertPt, DebugLoc(), TII->get(Opcode), Result);
  };
  const Register X = LocalId->getOperand(0).getReg();
  Register Item = X;
  if (Height > 1) {
    Build(IMUL24ri).addReg(X + 1).addImm(Width).addImm(Mod::Default);
    Build(IADDrr).addReg(X).addReg(HW_SP).addImm(Mod::Default);
    Item = HW_SP;
  }
  Build(IMUL24ri).addReg(Item).addImm(BytesPerItem).addImm(Mod::Default);
  Build(IMOVri, HW_TREG32).addImm(Start).addImm(Mod::Default);
  Build(IADDrr).addReg(HW_SP).addReg(HW_TREG32).addImm(Mod::Default);
}

void LocalMemorySpiller::rewriteAccesses() {
  for (MachineInstr *MI : Accesses) {
    MI->setDesc(TII->get(getLocalOpcode(*MI)));
    for (unsigned I = 0; I < MI->getNumOperands(); ++I)
      if (MI->getOperand(I).isFI()) {
        const unsigned Offset = Offsets.lookup(MI->getOperand(I).getIndex());
        MI->getOperand(I).ChangeToRegister(HW_SP, /*isDef=*/false);
        MI->getOperand(I + 1).setImm(Offset);
      }
  }
}

/// Returns how many bytes of local memory a program can use.
static unsigned getLocalMemorySize(const KGPUTargetMachine &TM, const Module &M,
                                   unsigned Base) {
  const unsigned NumConstants = divideCeil(TM.Constants.getEnd(), 4);
  const unsigned Size = getTargetFeatureValue(KV_LOCAL_MEMORY_SIZE) - Base -
                        getConstantRamReserve(M, NumConstants);
  constexpr unsigned OfSmallChips = 16384;
  return Size < GrantedLocalMemory ? std::min(Size, OfSmallChips)
                                   : GrantedLocalMemory;
}

bool LocalMemorySpiller::runOnMachineFunction(MachineFunction &MF) {
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  TII = TM.getInstrInfo();
  const auto [X, Y, Z] = TM.Kernels.get_reqd_work_group_size(MF);
  if (!EnableLMSpilling || !(X * Y) || Z != 1 ||
      countDefinitions(*MF.getFunction().getParent()) != 1 ||
      !assignOffsets(MF.getFrameInfo()) || !findAccesses(MF))
    return false;
  constexpr unsigned WaveSize = 64;
  const unsigned Bytes = BytesPerItem * alignTo(X * Y, WaveSize);
  const unsigned Base = getTargetFeatureValue(KV_LOCAL_MEMORY_BASE);
  const unsigned UsedBytes = TM.Kernels.get_total_local_size(MF.getName());
  const unsigned Start = alignTo(UsedBytes, 4);
  if (Start + Bytes >
      getLocalMemorySize(TM, *MF.getFunction().getParent(), Base))
    return false;

  setStackPointer(Base + Start, X, Y);
  rewriteAccesses();
  for (auto [Slot, Offset] : Offsets)
    MF.getFrameInfo().RemoveStackObject(Slot);
  TM.Kernels.set_total_local_size(MF.getName(), Start + Bytes - UsedBytes);
  computePhysicalLiveness(MF);
  return true;
}
