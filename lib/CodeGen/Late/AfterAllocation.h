//===- AfterAllocation.h - Passes after register allocation -----*- C++ -*-===//
//
// They run on machine code with physical registers, up to the encoder.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_AFTERALLOCATION_H
#define KCLC_CODEGEN_LATE_AFTERALLOCATION_H

namespace llvm {
class FunctionPass;

/// Renames registers so that sources don't conflict in a register bank.
FunctionPass *createKGPURegRenamerPass();
/// Removes the markers for register allocation, replaces the placeholders for
/// temporary registers with physical ones, and requests a register for the
/// stack pointer.
FunctionPass *createKGPUPreEmitPass();
/// Replaces pixel shaders that only copy inputs, or that return a constant
/// colour, with registers that the hardware initialises.
FunctionPass *createKGPUInitialInputsPass();
/// Instruments code with counters in a buffer of the driver: how often each
/// block runs, and how long instructions of slow units take.
FunctionPass *createKGPUProfilingInstrumentationPass();
/// Hoists the copies of a successor above the branch if it has no other code.
FunctionPass *createPhiCopyHoistingPass();
/// Hoists arithmetic from the successors of a branch into idle slots before it.
FunctionPass *createPostRASpeculationPass();
/// Merges identical tails of blocks.
FunctionPass *createTailMergingPass();
/// Replaces adds that wait for an operand with multiply-adds, which read their
/// addend later.
FunctionPass *createAddsToMadsPass();
/// Folds branches around jumps, and removes jumps to the next block.
FunctionPass *createBlockThreadingPass();
/// Marks the point after which a pixel shader reads no interpolated inputs.
FunctionPass *createKGPULastInputReadPass();
/// Marks join points and the last uses of the address register, and legalises
/// branches.
FunctionPass *createKGPUPreLatencyPass();
/// Resolves data hazards with NOPs and sync flags.
FunctionPass *createKGPULatencyHandlerPass();
/// Works around hardware errata, predicates small branches, and expands
/// instructions that depend on the final instruction order.
FunctionPass *createKGPUPostLatencyPass();
/// Estimates how long each function executes and stalls, to select the wave
/// size.
FunctionPass *createKGPUWavesizeSelectionPass();
/// Counts the instructions that a kernel executes, by kind, to select the wave
/// size.
FunctionPass *createKGPUResumeCountPass();
/// Records the registers that a function preserves, for its callers.
FunctionPass *createKGPURegUsageInfoCollector();
/// Inserts the longest possible wait before every instruction.
FunctionPass *createKGPUSafeModeNopInserterPass();
/// Ends the request if an instruction is illegal.
FunctionPass *createKGPUInstructionValidator();
/// For tests: ends the request if lanes can start the next iteration of a loop
/// before others have finished the current one, though they communicate.
FunctionPass *createIterationVerifierPass();

} // namespace llvm

#endif // KCLC_CODEGEN_LATE_AFTERALLOCATION_H
