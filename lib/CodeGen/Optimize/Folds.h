//===- Folds.h - The steps of the peephole optimiser ------------*- C++ -*-===//
//
// Each is described at the head of its own file.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_FOLDS_H
#define KCLC_CODEGEN_OPTIMIZE_FOLDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Removes moves of an index into an address register that has it already:
/// accesses to neighbours each bring their own. Lets arithmetic read elements
/// of arrays in registers itself.
bool keepAddressRegister(MachineFunction &MF);

/// Shifts a value once where it is shifted twice by constants.
bool joinConstantShifts(MachineFunction &MF);

/// Lets one instruction do what several conversions and masks in a row do.
/// Needs SSA form.
bool joinConversions(MachineFunction &MF);

/// Joins additions with the products, sums and masks that only they read. Runs
/// when instructions read constant registers, not copies of them: fewer sources
/// of instructions with three can do that.
bool fuseArithmetic(MachineFunction &MF);

/// Replaces arithmetic of shaders by its result where that is known or there
/// already. In 2,500 kernels it found one instruction, so that these do
/// without.
bool foldKnownResults(MachineFunction &MF);

/// Lets arithmetic on floats read halves as they are. Needs SSA form, and
/// products that are fused with their sums.
bool foldMixedProducts(MachineFunction &MF);

/// Lets shifts and dot products negate a source themselves, where a subtraction
/// did it for them.
bool foldNegatedSources(MachineFunction &MF);

/// Lets arithmetic on floats double or halve its result itself. Behind mixed
/// products, which can't.
bool foldScaledResults(MachineFunction &MF);

/// A branch on "a and b", or "a or b", reads both conditions itself, and what
/// computes a condition writes the predicate. Leaves computations behind whose
/// results nobody reads.
bool foldBranchConditions(MachineFunction &MF);

/// Lets the hardware evaluate conditions that depend on one number of a
/// constant buffer before the program starts, where the driver asks for it.
bool foldConstantBranches(MachineFunction &MF);

/// Masks a value with the comparison that chooses between it and a number whose
/// bits are all the same. Comparisons make their masks themselves.
bool maskChoices(MachineFunction &MF);

/// Lets "x & y" write the predicate of a branch that wants to know whether it
/// is 0. Expects no further use for "and" as a part of other instructions.
bool foldZeroTests(MachineFunction &MF);

/// Stores up to four results of a preamble at once.
bool packConstantStores(MachineFunction &MF);

/// Lets texture and memory instructions of shaders read literals by an alias
/// instead of registers that hold them.
bool foldAliasOperands(MachineFunction &MF);

/// Lets instructions read constant registers instead of copies of them, where
/// their encoding can name one.
bool foldConstantCopies(MachineFunction &MF);

/// Lets accesses share the copies that bring their operands into a row. Needs
/// SSA form.
bool shareEqualVectors(MachineFunction &MF);

/// Lets arithmetic have small numbers among its operands instead of registers
/// that hold them.
bool foldNumberOperands(MachineFunction &MF);

/// An input that a shader only passes on keeps its registers as an output.
/// Where disable-inout-overlap asks for it, this gives the output others.
bool separatePassedInputs(MachineFunction &MF);

/// Lets instructions read what copies are made of, where they may.
bool foldRegisterCopies(MachineFunction &MF);

/// Marks what only takes one half of a full register, so that the allocator can
/// leave it there. For shaders whose registers share one pool, where
/// enable-full-half-aliasing asks for it.
bool markSharedHalves(MachineFunction &MF);

/// Moves the ends of pixels, with what decides about them, to the earlier block
/// that has all they need.
bool hoistKills(MachineFunction &MF);

/// Computes what only one side of a branch needs on that side, where an option
/// asks for it. Needs SSA form.
bool sinkInstructions(MachineFunction &MF);

/// Lets reads of writable images extend coordinates of 16 bits themselves.
bool foldHalfCoordinates(MachineFunction &MF);

/// Lets arithmetic of kernels read words of local memory that are the same for
/// all lanes, where the program or an option asks for it.
bool foldLocalOperands(MachineFunction &MF);

/// Lets loads and stores add a constant to their address themselves.
bool foldMemoryOffsets(MachineFunction &MF);

/// Joins fences of the same memory with nothing but fences in between.
bool joinFences(MachineFunction &MF);

/// Instructions write the register of the conversion that alone reads their
/// result.
bool foldResultConversions(MachineFunction &MF);

/// Puts small levels of detail and offsets into the words of samples, and
/// spreads coordinates over both sources, so that fewer must be neighbours.
bool shortenSampleSources(MachineFunction &MF);

/// Lets the readers of a negated, absolute or complemented value take the value
/// itself and change it as they read it.
bool foldSourceModifiers(MachineFunction &MF);

/// Takes the registers of such results away.
bool discardUnusedResults(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_FOLDS_H
