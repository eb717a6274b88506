//===- InstructionQueries.h - Side effects of GPU intrinsics ----*- C++ -*-===//
//
// Function attributes describe GPU intrinsics for LLVM's passes, which have to
// be conservative. The project's passes can query more precisely whether a call
// can be removed, moved or merged.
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

/// Whether \p I can be deleted if its result is unused, although it has side
/// effects for LLVM's passes.
bool KGPUIntrinsicCanBeDeleted(const Instruction &I);

/// Whether \p I calls an atomic intrinsic. False for LLVM's atomic
/// instructions.
bool isAtomicInstruction(const Instruction &I);

/// Whether the special-function unit (EFU) computes \p Id, a function of one
/// operand.
bool isElementaryFunction(unsigned Id);

/// Whether the result of \p I depends on the set of active lanes. Such calls
/// must not move into or out of divergent control flow.
bool isSubgroupInstructionThatDependsOnWhoAreActive(const Instruction &I);

/// Whether \p I communicates with other lanes: its result depends on them, or
/// they can observe the call.
bool isSharedInstruction(const Instruction &I);

/// Whether \p M calls an intrinsic whose result depends on the number of lanes
/// in a wave.
bool dependsOnWaveSize(const Module &M);

/// Whether \p I uses derivatives, explicitly or to select a mip level. These
/// depend on the other pixels of the quad.
bool isImplicitGradientInstruction(const Instruction &I);

/// Whether \p I increments an induction variable, its operand 0. Its result is
/// live at the end of the loop, so the previous value should be dead by then:
/// otherwise both need a register.
bool isInductionIncrement(const Instruction &I);

/// Returns the call that reads \p Address, a 32-bit pointer or integer, from a
/// constant register in a shader. Returns null if it has any other source.
const CallInst *getConstantRegisterRead(const Value &Address);

/// Returns argument \p N of an intrinsic, which has to be a constant integer.
/// If it isn't, emits an error and returns 0, so that compilation can continue.
const ConstantInt &getConstantArg(const CallInst &I, unsigned N);

} // namespace llvm

#endif // KCLC_IR_INTRINSICS_INSTRUCTIONQUERIES_H
