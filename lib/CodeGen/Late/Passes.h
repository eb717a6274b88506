//===- Passes.h - Small passes over machine code ----------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_LATE_PASSES_H
#define KCLC_CODEGEN_LATE_PASSES_H

namespace llvm {
class FunctionPass;
class PassRegistry;

// Between selection and register allocation, in this order.

/// Gives the module's local variables their addresses in local memory.
FunctionPass *createKGPULocalAddrAlloc();
/// Ties the registers of vector operands together again where a pass has put
/// others in their place.
FunctionPass *createKGPUPostSchedFixups();
/// Replaces virtual constant registers by the ones they stand for, so that no
/// allocator sees them.
FunctionPass *createKGPUConstRegAlloc();
/// Marks the last uses of values that do not leave their block; shaders only.
FunctionPass *createKGPUFastLiveVariables();

// Behind it, on physical registers.

/// Spreads the sources of instructions over the banks of the register file.
FunctionPass *createKGPURegRenamerPass();
/// Removes what only the allocators needed and gives the temporary registers
/// and the stack pointer real ones.
FunctionPass *createKGPUPreEmitPass();
/// Marks join points and the last readers of the address register.
FunctionPass *createKGPUPreLatencyPass();
/// Waits where an instruction needs a register too early after another.
FunctionPass *createKGPULatencyHandlerPass();
/// Works around faults of the hardware and expands what needs the final order
/// of the instructions.
FunctionPass *createKGPUPostLatencyPass();
/// Records for the callers of a function which registers it leaves alone.
FunctionPass *createKGPURegUsageInfoCollector();
/// Waits before every instruction for everything that could be pending.
FunctionPass *createKGPUSafeModeNopInserterPass();

void initializeLatePasses(PassRegistry &Registry);

// One for each pass, by its class name.
void initializeFastLiveVariablesPass(PassRegistry &);
void initializeLocalAddrAllocPass(PassRegistry &);
void initializePostSchedFixupsPass(PassRegistry &);
void initializeConstRegAllocPass(PassRegistry &);
void initializeKGPURegRenamerPass(PassRegistry &);
void initializeKGPURegUsageInfoCollectorPass(PassRegistry &);
void initializePreEmitPass(PassRegistry &);
void initializePreLatencyPass(PassRegistry &);
void initializeLatencyHandlerPass(PassRegistry &);
void initializePostLatencyPass(PassRegistry &);
void initializeSafeModeNopInserterPass(PassRegistry &);

} // namespace llvm

#endif // KCLC_CODEGEN_LATE_PASSES_H
