//===- Profiling.cpp - Insert execution and cycle counters ----------------===//
//
// Instruments a shader, so that the driver finds its slow parts: inserts atomic
// additions to a buffer of the driver. The buffer has 32-bit counters:
//
// - for each block outside the preamble, how often work-items have executed it,
// - for each sequence of texture, memory and special function instructions in a
//   block, the cycles from its start until all results have arrived, added up
//   over all work-items.
//
// The counters of a function follow those of the function before it.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/InitializePasses.h"

using namespace llvm;
using namespace llvm::KGPU;

using Info = KGPUInstrInfo;

namespace llvm {
class ProfilingInstrumentation : public MachineFunctionPass {
public:
  static char ID;
  ProfilingInstrumentation() : MachineFunctionPass(ID) {}
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  /// The first counter that no function uses yet.
  unsigned NextCounter = 0;
};
} // namespace llvm

char ProfilingInstrumentation::ID = 0;
INITIALIZE_PASS(ProfilingInstrumentation, "kgpu-profiling",
                "KGPU Profiling Instrumentation Pass", false, false)

FunctionPass *llvm::createKGPUProfilingInstrumentationPass() {
  return new ProfilingInstrumentation;
}

//===----------------------------------------------------------------------===//
// Measured regions
//===----------------------------------------------------------------------===//

/// Whether \p MI executes on a unit with variable latency.
static bool isProfilingCandidate(const MachineInstr &MI) {
  switch (Info::getInstrClass(MI)) {
  case KIC_EFU:
  case KIC_TEX:
  case KIC_LDST:
    return true;
  default:
    return false;
  }
}

namespace {
/// A sequence of instructions in a block. End is exclusive.
struct Region {
  MachineBasicBlock *Block;
  MachineBasicBlock::iterator First, End;
};
} // namespace

static void findProfilingRegions(MachineBasicBlock &MBB,
                                 SmallVectorImpl<Region> &Regions) {
  for (auto I = MBB.begin(), E = MBB.end(); I != E;) {
    const auto First = find_if(make_range(I, E), isProfilingCandidate);
    if (First == E)
      return;
    I = find_if_not(make_range(First, E), isProfilingCandidate);
    Regions.push_back({&MBB, First, I});
  }
}

//===----------------------------------------------------------------------===//
// Counters
//===----------------------------------------------------------------------===//

namespace {
class Counters {
public:
  explicit Counters(MachineFunction &MF)
      : TM(KGPUTargetMachine::get(MF)), TII(*MF.getSubtarget().getInstrInfo()),
        Base(takeBase(MF)), CopiesBase(mustCopyBase(MF)) {}

  void countExecutions(MachineBasicBlock &MBB, unsigned Counter);
  void addCycles(const Region &R, unsigned Counter);

private:
  static Register takeBase(MachineFunction &MF);
  bool hasPixLodEnabled(const MachineFunction &MF) const;
  bool mustCopyBase(const MachineFunction &MF) const;
  MachineInstrBuilder build(MachineBasicBlock::iterator At, unsigned Opcode,
                            Register Dst) {
    return BuildMI(*Block, At, DebugLoc(), TII.get(Opcode), Dst);
  }
  void readClock(MachineBasicBlock::iterator At, Register To);
  MachineInstrBuilder buildAtomic(MachineBasicBlock::iterator At,
                                  unsigned Opcode, unsigned Counter);

  const KGPUTargetMachine &TM;
  const TargetInstrInfo &TII;
  /// The first of the constant registers with the buffer's address.
  const Register Base;
  const bool CopiesBase;
  MachineBasicBlock *Block = nullptr;
};
} // namespace

/// Returns the register with the buffer's address. Instruction selection has
/// inserted a pseudo instruction that defines it, which is deleted.
Register Counters::takeBase(MachineFunction &MF) {
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (MI.getOpcode() == PROFILE_BUFFER_BASE_PTR) {
        const Register Reg = MI.getOperand(0).getReg();
        KCLC_ASSERT(KGPURegisterInfo::isConstReg(Reg) &&
                    "Shader profiling only supports constant base registers "
                    "for the profile buffer base ptr");
        MI.eraseFromParent();
        return Reg;
      }
  KCLC_UNREACHABLE("PROFILE_BUFFER_BASE_PTR pseudo-instruction is missing");
}

bool Counters::hasPixLodEnabled(const MachineFunction &MF) const {
  return any_of(MF, [&](const MachineBasicBlock &MBB) {
    return !TM.Preambles.isInPreamble(MBB) &&
           any_of(MBB, [](const MachineInstr &MI) {
             bool IsDerivative;
             return TEXInstrInfo::isLodEnableTexture(MI, IsDerivative);
           });
  });
}

/// Whether atomics can't read constant registers everywhere: some chips forbid
/// it between a move to the address register and its last use, others if a
/// fetch computes its level of detail.
bool Counters::mustCopyBase(const MachineFunction &MF) const {
  const KGPUWorkarounds &Workarounds = getTargetFeatures().getWorkarounds();
  return Workarounds.NoAliasInLockMk5() || Workarounds.NoAliasInLockMk6() ||
         (Workarounds.PixelLodReservesRegister() && hasPixLodEnabled(MF));
}

/// The sync flags make it wait for all pending results.
void Counters::readClock(MachineBasicBlock::iterator At, Register To) {
  build(At, GETCYCLE32, To).addImm(Mod::Default | Mod::Sync | Mod::SyncShort);
}

/// Builds an atomic up to its address operands. Callers add the data.
MachineInstrBuilder Counters::buildAtomic(MachineBasicBlock::iterator At,
                                          unsigned Opcode, unsigned Counter) {
  Register Low = Base;
  if (CopiesBase) {
    Low = UR1_1;
    build(At, IMOVrr, Low)
        .addReg(Base)
        .addImm(TM.is64Bit()
                    ? Mod::Default | Mod::SrcRpt[0].of(1) | Mod::Rpt.of(1)
                    : Mod::Default);
  }
  return build(At, Opcode, HW_R63)
      .addReg(Low)
      .addReg(TM.is64Bit() ? Register(Low + 1) : Register(HW_NULL0))
      .addImm(4 * Counter);
}

void Counters::countExecutions(MachineBasicBlock &MBB, unsigned Counter) {
  Block = &MBB;
  buildAtomic(MBB.getFirstTerminator(), AINCgu32, Counter)
      .addImm(1)
      .addImm(Mod::Default | Mod::GPUMemoryLayer);
}

void Counters::addCycles(const Region &R, unsigned Counter) {
  Block = R.Block;
  readClock(R.First, UR1_1);
  readClock(R.End, UR1_0);
  build(R.End, ISUBrr, UR1_0).addReg(UR1_0).addReg(UR1_1).addImm(Mod::Default);
  buildAtomic(R.End, AADDgu32, Counter)
      .addReg(UR1_0)
      .addImm(1)
      .addImm(Mod::Default | Mod::GPUMemoryLayer);
}

bool ProfilingInstrumentation::runOnMachineFunction(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (!TM.CompileOpts.EnableProfiling)
    return false;
  Counters C(MF);
  SmallVector<MachineBasicBlock *, 16> Blocks;
  SmallVector<Region, 16> Regions;
  for (MachineBasicBlock &MBB : MF)
    if (!TM.Preambles.isInPreamble(MBB)) {
      Blocks.push_back(&MBB);
      findProfilingRegions(MBB, Regions);
    }
  // Atomics have a signed byte offset of 13 bits.
  constexpr unsigned MaxCounters = 1024;
  const unsigned FirstRegion = NextCounter + Blocks.size(),
                 End = FirstRegion + Regions.size();
  if (End > MaxCounters) {
    const Function &F = MF.getFunction();
    F.getContext().emitError("Function '" + F.getName() +
                             "' is too large to be profiled");
    return true;
  }
  // Regions first, so that none of them includes the atomic of its block.
  for (unsigned N = 0; N != Regions.size(); ++N)
    C.addCycles(Regions[N], FirstRegion + N);
  for (unsigned N = 0; N != Blocks.size(); ++N)
    C.countExecutions(*Blocks[N], NextCounter + N);
  NextCounter = End;
  return true;
}
