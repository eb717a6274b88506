//===- KGPU.td - Registers, processors and calling conventions ------------===//
//
// Everything that does not depend on the instructions, so that a change of one
// instruction leaves these tables alone. KGPUInstrInfo.td adds the instructions.
//
//===----------------------------------------------------------------------===//

include "llvm/Target/Target.td"

// Assembly names have a table of their own.
class KGPUReg<bits<16> isa, int debug> : Register<""> {
  let Namespace = "KGPU";
  let HWEncoding = isa;
  let DwarfNumbers = [debug];
}

// Size and alignment in bytes.
class KGPUClass<list<ValueType> types, int size, int align, dag members>
    : RegisterClass<"KGPU", types, !mul(8, align), members> {
  let Size = !mul(8, size);
}

include "KGPURegisters.td"

// What an operand of a width accepts. No virtual register has these classes.
class OperandClass<list<ValueType> types, int size, dag members>
    : KGPUClass<types, size, 2, members> {
  let isAllocatable = 0;
  let GeneratePressureSet = 0;
}
def FullOpRC : OperandClass<[i32, f32], 4, (add FullRC, UGPRC, FullCC, HWRC)>;
def HalfOpRC : OperandClass<[i16, f16], 1, (add HalfRC, HUGPRC, HalfCC, HWRC)>;
def AnyOpRC : OperandClass<[i32, f32, i16, f16, i8, i1], 1,
    (add FullOpRC, HalfOpRC, PredRC, HW_A1_0)>;

//===----------------------------------------------------------------------===//
// Calling conventions
//===----------------------------------------------------------------------===//

defvar HalfScalar = [i1, i8, i16, f16];
defvar FullScalar = [i32, f32];
defvar HalfPair = [v2i8, v2i16, v2f16];
defvar HalfQuad = [v4i8, v4i16, v4f16];
defvar FullPair = [v2i32, v2f32];
defvar FullQuad = [v4i32, v4f32];

defvar ByteSlots = [CCIfType<[i1, i8], CCAssignToStack<1, 1>>,
                    CCIfType<[i16, f16], CCAssignToStack<2, 2>>,
                    CCAssignToStack<4, 4>];

// In a single register pool HR2.Z to HR3.W share their storage with R1.Y to
// R1.W, the registers that the split file begins its full scalars with.
defvar SplitHalves = [HR0_0, HR0_1, HR0_2, HR0_3, HR1_0, HR1_1];
defvar PoolHalves = [HR2_2, HR2_3, HR3_0, HR3_1, HR3_2, HR3_3];
defvar SplitFulls = [R1_1, R1_2, R1_3, R2_0, R2_1, R2_2, R2_3];

def CC_KGPU : CallingConv<!listconcat([
  CCIfType<HalfScalar, CCAssignToReg<SplitHalves>>,
  CCIfType<FullScalar, CCAssignToReg<SplitFulls>>,
  CCIfType<HalfPair, CCAssignToReg<[HR0_0, HR0_2, HR1_0, HR1_2, HR2_0, HR2_2]>>,
  CCIfType<HalfQuad, CCAssignToReg<[HR0_0, HR1_0, HR2_0, HR3_0, HR4_0]>>,
  CCIfType<FullPair, CCAssignToReg<[R1_2, R2_0, R2_2, R3_0]>>,
  CCIfType<FullQuad, CCAssignToReg<[R2_0, R3_0, R4_0, R5_0]>>], ByteSlots)>;

def CC_SinglePool_KGPU : CallingConv<!listconcat([
  CCIfType<HalfScalar, CCAssignToReg<PoolHalves>>,
  CCIfType<HalfPair, CCAssignToReg<[HR2_2, HR3_0, HR3_2]>>,
  CCIfType<HalfQuad, CCAssignToReg<[HR2_2]>>,
  CCIfType<FullScalar, CCAssignToReg<[R2_0, R2_1, R2_2, R2_3, R3_0, R3_1, R3_2]>>,
  CCIfType<FullPair, CCAssignToReg<[R2_0, R2_2, R3_0, R3_2]>>,
  CCIfType<FullQuad, CCAssignToReg<[R2_0, R3_0, R4_0, R5_0]>>], ByteSlots)>;

// Where callers know what each function changes, none has to leave registers
// alone: its arguments take as many as it can get.
def CC_IPRA_KGPU : CallingConv<!listconcat([
  CCIfType<HalfScalar, CCAssignToReg<PoolHalves>>,
  CCIfType<HalfPair, CCAssignToReg<[HR2_2, HR3_0, HR3_2]>>,
  CCIfType<HalfQuad, CCAssignToReg<[HR2_2]>>,
  CCIfType<FullScalar, CCAssignToReg<[
    R2_0, R2_1, R2_2, R2_3, R3_0, R3_1, R3_2, R3_3, R4_0, R4_1, R4_2, R4_3,
    R5_0, R5_1, R5_2, R5_3, R6_0, R6_1, R6_2, R6_3, R7_0, R7_1, R7_2, R7_3]>>,
  CCIfType<FullPair, CCAssignToReg<[
    R2_0, R2_2, R3_0, R3_2, R4_0, R4_2, R5_0, R5_2, R6_0, R6_2, R7_0, R7_2]>>,
  CCIfType<FullQuad, CCAssignToReg<[R2_0, R3_0, R4_0, R5_0, R6_0, R7_0]>>],
  ByteSlots)>;

// Kernels have no convention: the runtime writes their arguments into constant
// registers, in the order that selection asks for.

def RetCC_KGPU : CallingConv<[
  CCIfType<HalfScalar, CCAssignToReg<SplitHalves>>,
  CCIfType<FullScalar, CCAssignToReg<SplitFulls>>]>;

def RetCC_SinglePool_KGPU : CallingConv<[
  CCIfType<HalfScalar, CCAssignToReg<PoolHalves>>,
  CCIfType<FullScalar, CCAssignToReg<SplitFulls>>]>;

//===----------------------------------------------------------------------===//
// Processors. Chip differences are asked of the feature record of lib/Chip;
// these features only answer LLVM's queries.
//===----------------------------------------------------------------------===//

class Feature<string description>
    : SubtargetFeature<NAME, "Has" # NAME, "true", description>;
def ClzWorkAround : Feature<"Needs Clz Work-Around">;
def GenericAS : Feature<"Supports Generic Address Space">;
def Int16Div : Feature<"Supports 16-bit int div">;
def RNDRTEMode : Feature<"Supports RND RTE Mode">;
def SGPRSupport : Feature<"Support sGPRs">;
def SVM : Feature<"Supports Shared Virtual Memory">;
def SinglePoolRegFile : Feature<"Support single pool register file">;
def SupportInitialTexture : Feature<"Supports initial textures">;
def SupportsDX11 : Feature<"Supports DX11 specific features">;
def SupportsShare4Mode : Feature<"Supports Share 4 mode for register uses">;
def TexSrc1InGPR : Feature<"Needs src1 of tex instr in GPR">;
def WorkDimReg : Feature<"Has dedicated CL work dim reg">;

foreach name = ["mk3", "mk4", "mk5p", "mk5v", "mk5"] in
  foreach width = ["", "_64"] in
    def : ProcessorModel<name # width, NoSchedModel,
        [ClzWorkAround, GenericAS, Int16Div, RNDRTEMode, SGPRSupport, SVM,
         SinglePoolRegFile, SupportInitialTexture, SupportsDX11,
         SupportsShare4Mode, WorkDimReg]>;

def KGPUInstrInfo : InstrInfo;
def KGPU : Target {
  let InstructionSet = KGPUInstrInfo;
}
