//===- InstrQueriesBench.cpp - Queries of machine instructions ------------===//
//
// Many passes query these properties. They must not allocate memory, which is
// reported as an error. Times are for one instruction.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/MC/TargetRegistry.h"
#include <benchmark/benchmark.h>

using namespace llvm;
using namespace llvm::KGPU;
using II = KGPUInstrInfo;

static size_t NumAllocations;

extern "C" void *__libc_malloc(size_t);
extern "C" void *malloc(size_t Size) {
  ++NumAllocations;
  return __libc_malloc(Size);
}

/// Returns a block with the instructions of a typical kernel: mostly
/// arithmetic.
static const MachineBasicBlock &getLargeBlock() {
  static LLVMContext Context;
  static Module M("bench", Context);
  static const TargetMachine *TM = [] {
    LLVMInitializePavixTargetInfo();
    LLVMInitializePavixTargetMC();
    std::string Error;
    Triple TT("kgpu_64");
    return TargetRegistry::lookupTarget("kgpu_64", TT, Error)
        ->createTargetMachine("kgpu_64", "", "", TargetOptions(), None, None);
  }();
  static MachineModuleInfo MMI(static_cast<const LLVMTargetMachine *>(TM));
  static const MachineBasicBlock *Block = [] {
    MachineFunction &MF = MMI.getOrCreateMachineFunction(
        *Function::Create(FunctionType::get(Type::getVoidTy(Context), false),
                          GlobalValue::ExternalLinkage, "f", M));
    const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
    MachineBasicBlock *MBB = MF.CreateMachineBasicBlock();
    MF.push_back(MBB);
    auto Add = [&](unsigned Opcode, ArrayRef<unsigned> Regs,
                   ArrayRef<int64_t> Imms) {
      auto MIB = BuildMI(MBB, DebugLoc(), TII.get(Opcode), Regs[0]);
      for (unsigned Reg : Regs.drop_front())
        MIB.addReg(Reg);
      for (int64_t Imm : Imms)
        MIB.addImm(Imm);
    };
    for (unsigned I = 0; I != 1000; ++I) {
      unsigned R = R0_0 + I % 180;
      Add(FMAD32rrr, {R, R + 1, R + 2, R + 3}, {1});
      Add(IADDri, {R + 1, R + 2}, {4, 1 << 17 | 1 << 14});
      Add(ILOADg, {R + 2, R + 1}, {16, 1, 1});
      Add(IMOVrr, {R + 3, R}, {1});
    }
    return MBB;
  }();
  return *Block;
}

static void runQuery(benchmark::State &State,
                     unsigned (*Query)(const MachineInstr &)) {
  const MachineBasicBlock &MBB = getLargeBlock();
  size_t Before = NumAllocations;
  auto I = MBB.instr_begin(), End = MBB.instr_end();
  for (auto _ : State) {
    benchmark::DoNotOptimize(Query(*I));
    if (++I == End)
      I = MBB.instr_begin();
  }
  if (NumAllocations != Before)
    State.SkipWithError("allocates memory");
}

#define QUERY(NAME, RESULT)                                                    \
  BENCHMARK_CAPTURE(runQuery, NAME,                                            \
                    [](const MachineInstr &MI) -> unsigned { return RESULT; })
QUERY(nothing, 0);
QUERY(instructionClass, II::getInstrClass(MI));
QUERY(property, II::isMemTypePrivate(MI));
QUERY(family, II::isLDGA(MI));
QUERY(repeat, II::getDestRptVal(MI));
QUERY(sourceLocation, II::getISASrcOpdLoc(MI, 1).First);
QUERY(decodedSource, II::getISASrcOpd(MI, 0).getNumElems());
QUERY(constantAllowed, II::isOpdConstAllowed(MI, 1));
