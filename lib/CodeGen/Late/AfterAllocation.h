//===- AfterAllocation.h - From the allocator to the encoder ----*- C++ -*-===//
//
// Passes over machine code with physical registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_AFTERALLOCATION_H
#define KCLC_CODEGEN_LATE_AFTERALLOCATION_H

namespace llvm {
class FunctionPass;

/// Spreads the sources of instructions over the banks of the register file.
FunctionPass *createKGPURegRenamerPass();
/// Removes what only the allocators needed and gives the temporary registers
/// and the stack pointer real ones.
FunctionPass *createKGPUPreEmitPass();
/// Leaves to the hardware what pixel shaders only hand on.
FunctionPass *createKGPUInitialInputsPass();
/// Counts in a buffer of the driver how often blocks run, and how long slow
/// instructions take.
FunctionPass *createKGPUProfilingInstrumentationPass();
/// Copies registers in front of a branch that one path alone would copy.
FunctionPass *createPhiCopyHoistingPass();
/// Computes in front of a branch, while that waits, what one path alone needs.
FunctionPass *createPostRASpeculationPass();
/// Keeps equal ends of blocks once.
FunctionPass *createTailMergingPass();
/// Lets sums read what they wait for as the last source of a multiply-add.
FunctionPass *createAddsToMadsPass();
/// Takes jumps out of the way of branches.
FunctionPass *createBlockThreadingPass();
/// Marks where a pixel shader has read the last of its interpolated inputs.
FunctionPass *createKGPULastInputReadPass();
/// Marks join points and the last readers of the address register.
FunctionPass *createKGPUPreLatencyPass();
/// Waits where an instruction needs a register too early after another.
FunctionPass *createKGPULatencyHandlerPass();
/// Works around faults of the hardware and expands what needs the final order
/// of the instructions.
FunctionPass *createKGPUPostLatencyPass();
/// Estimates how long waves take, for the choice of their size.
FunctionPass *createKGPUWavesizeSelectionPass();
/// Counts what kinds of instructions a kernel runs, for the same choice.
FunctionPass *createKGPUResumeCountPass();
/// Records for the callers of a function which registers it leaves alone.
FunctionPass *createKGPURegUsageInfoCollector();
/// Waits before every instruction for everything that could be pending.
FunctionPass *createKGPUSafeModeNopInserterPass();
/// Ends the request when an instruction breaks a rule that nobody else checks.
FunctionPass *createKGPUInstructionValidator();
/// For tests: ends the request when some lanes would begin the next iteration
/// of a loop before others have come to the end of this one.
FunctionPass *createIterationVerifierPass();

} // namespace llvm

#endif // KCLC_CODEGEN_LATE_AFTERALLOCATION_H
