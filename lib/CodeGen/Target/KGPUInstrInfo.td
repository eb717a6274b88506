//===- KGPUInstrInfo.td - Operands and the format of instructions ---------===//

include "KGPU.td"

// The base of an address is a register or a frame index, which the verifier
// accepts in memory operands only.
class AddressOperand : RegisterOperand<FullOpRC> {
  let OperandType = "OPERAND_MEMORY";
} def FullAddress : AddressOperand;
def OffsetImm : Operand<i32> { let OperandType = "OPERAND_MEMORY"; }
def FullOp : RegisterOperand<FullOpRC>;
def HalfOp : RegisterOperand<HalfOpRC>;
def AnyOp : RegisterOperand<AnyOpRC>;
def RegOrImm : RegisterOperand<AnyOpRC> {
  let OperandNamespace = "KGPU";
  let OperandType = "OPERAND_REG_OR_IMM";
}
def UnknownRegister : RegisterOperand<AnyOpRC> {
  let OperandType = "OPERAND_UNKNOWN";
}
def UnknownOp : Operand<untyped>;
def BlockOp : Operand<OtherVT> { let OperandType = "OPERAND_IMMEDIATE"; }

// No record sets isPseudo: TableGen would number pseudo instructions first, and
// opcodes have to be in the order of their names.
class KGPUInst<bits<64> word, dag outs, dag ins> : Instruction {
  let Namespace = "KGPU";
  let OutOperandList = outs;
  let InOperandList = ins;
  let TSFlags = word;
  let hasSideEffects = 0;
  let mayLoad = 0;
  let mayStore = 0;
}

include "KGPUInstructions.td"
