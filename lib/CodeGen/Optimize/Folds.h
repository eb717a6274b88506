//===- Folds.h - Steps of the peephole optimiser ----------------*- C++ -*-===//
//
// The head of each file has a detailed description, usually with an example.
// All of these return whether they changed the function. PostSchedFixups calls
// reuseVectorCopies, separatePassedInputs and markSharedHalves, and the
// peephole optimiser calls the others. PeepholeOptimizer.cpp lists the names by
// which options run, print or leave out a single fold.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_FOLDS_H
#define KCLC_CODEGEN_OPTIMIZE_FOLDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Removes redundant writes of the address registers, and folds indexed
/// elements of arrays in constant registers into arithmetic.
bool optimizeAddressRegister(MachineFunction &MF);

/// Combines two shifts by constants, and a shift with a constant product.
bool combineConstantShifts(MachineFunction &MF);

/// Combines chains of integer conversions and masks. Needs SSA form.
bool combineConversions(MachineFunction &MF);

/// Fuses additions with products and other additions, and "or" with "and". Has
/// to run after foldConstantCopies: three-source instructions can read constant
/// registers only from some of their sources.
bool fuseArithmetic(MachineFunction &MF);

/// Replaces arithmetic of shaders whose result is constant, or equal to a
/// source. Kernels are skipped: in 2,500 of them, this replaced a single
/// instruction.
bool foldKnownResults(MachineFunction &MF);

/// Folds conversions from half to float into floating-point arithmetic. Needs
/// SSA form, and has to run after fuseArithmetic.
bool foldMixedProducts(MachineFunction &MF);

/// Folds subtractions into shift amounts and into the addends of dot products.
bool foldNegatedSources(MachineFunction &MF);

/// Folds multiplications by 2 and 0.5 into floating-point arithmetic. Has to
/// run after foldMixedProducts, since mixed products can't scale their result.
bool foldScaledResults(MachineFunction &MF);

/// Folds "and" and "or" of two conditions into branches. The old computation of
/// the conditions remains, and may be dead.
bool foldBranchConditions(MachineFunction &MF);

/// Replaces branches on a value of a constant buffer with branches whose
/// condition the hardware evaluates before the program starts, if the driver
/// requests that.
bool foldConstantBranches(MachineFunction &MF);

/// Folds selects between a value and 0 or -1 into logical operations with the
/// mask that a comparison defines.
bool foldSelectsToMasks(MachineFunction &MF);

/// Folds comparisons with 0 into the logical operation that they test. Has to
/// run after all folds that could use an "and" as a part of other instructions.
bool foldZeroTests(MachineFunction &MF);

/// Combines up to four stores to constant registers in the preamble.
bool packConstantStores(MachineFunction &MF);

/// Folds literals into texture and memory instructions of shaders, by aliases.
bool foldAliasOperands(MachineFunction &MF);

/// Replaces copies of constant registers with the register itself, in
/// instructions that can read it.
bool foldConstantCopies(MachineFunction &MF);

/// Reuses copies into consecutive registers for several accesses. Needs SSA
/// form.
bool reuseVectorCopies(MachineFunction &MF);

/// Folds small immediates into arithmetic.
bool foldImmediateOperands(MachineFunction &MF);

/// Assigns different registers to an input of a shader and to the output that
/// copies it, if disable-inout-overlap requests that.
bool separatePassedInputs(MachineFunction &MF);

/// Replaces copies of virtual registers with their source, mainly of uniform
/// registers and of members of register tuples.
bool foldRegisterCopies(MachineFunction &MF);

/// Marks instructions that only extract one half of a full register, so that
/// the allocator can omit them. For shaders whose half and full registers share
/// one pool, if enable-full-half-aliasing is set.
bool markSharedHalves(MachineFunction &MF);

/// Hoists pixel kills, with the computation of their condition.
bool hoistKills(MachineFunction &MF);

/// Sinks arithmetic to the only side of a branch that uses it, if
/// enable-machine-sink is set. Needs SSA form.
bool sinkInstructions(MachineFunction &MF);

/// Folds the extension of 16-bit coordinates into reads of writable images.
bool foldHalfCoordinates(MachineFunction &MF);

/// Folds uniform loads from local memory into arithmetic of kernels, if the
/// program or an option requests that.
bool foldLocalOperands(MachineFunction &MF);

/// Folds the addition of a constant offset into loads and stores.
bool foldMemoryOffsets(MachineFunction &MF);

/// Merges fences of the same memory that have only fences between them.
bool mergeFences(MachineFunction &MF);

/// Folds conversions into the instruction that defines their source.
bool foldResultConversions(MachineFunction &MF);

/// Folds small LODs and offsets into texture samples, and distributes
/// coordinates over both sources, so that fewer registers have to be
/// consecutive.
bool shortenSampleSources(MachineFunction &MF);

/// Folds negations, absolute values and complements into their uses.
bool foldSourceModifiers(MachineFunction &MF);

/// Removes unused results of atomic operations, and unused components of
/// texels.
bool discardUnusedResults(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_FOLDS_H
