//===- InstructionQueries.h - What passes may do with a call ----*- C++ -*-===//
//
// Attributes tell stock passes what they may do with a call of a GPU intrinsic.
// Our own passes know more, and ask here before they delete, move or merge an
// instruction.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_INSTRUCTIONQUERIES_H
#define KCLC_IR_INTRINSICS_INSTRUCTIONQUERIES_H

namespace llvm {
class CallInst;
class ConstantInt;
class Instruction;
class Module;
class Value;

/// A call that counts as having an effect, but may go when its result is
/// unused. Stock passes keep it.
bool KGPUIntrinsicCanBeDeleted(const Instruction &I);

/// A call of an atomic intrinsic; not the IR's own atomic instructions.
bool isAtomicInstruction(const Instruction &I);

/// Whether the special-function unit computes intrinsic \p Id, an elementary
/// function of one number.
bool isElementaryFunction(unsigned Id);

/// The result depends on which lanes are active, so the call must not move to
/// where others are.
bool isSubgroupInstructionThatDependsOnWhoAreActive(const Instruction &I);

/// Other lanes notice when an intrinsic is called, or its result depends on
/// them.
bool isSharedInstruction(const Instruction &I);

/// Whether \p M calls an intrinsic to which it matters how many lanes a wave
/// has.
bool dependsOnWaveSize(const Module &M);

/// Takes derivatives, by itself or to choose the level of a texture: it reads
/// what the neighbouring pixels have.
bool isImplicitGradientInstruction(const Instruction &I);

/// Computes what an operand, a loop's counter, is in the next iteration. The
/// result has a register when the loop ends, the counter had better not need
/// another.
bool isCounterStep(const Instruction &I);

/// The constant register from which a shader gets \p Address, a pointer or a
/// number, as the call that reads it. Null for others, and for those of 64
/// bits.
const CallInst *getReadOfAddress(const Value &Address);

/// Argument \p N of an intrinsic, which must be an integer constant. Programs
/// that have another one get an error, and the compiler goes on with 0.
const ConstantInt &getConstantArg(const CallInst &I, unsigned N);

} // namespace llvm

#endif // KCLC_IR_INTRINSICS_INSTRUCTIONQUERIES_H
