//===- KGPU.td - Registers, processors and calling conventions ------------===//
//
// Everything except the instructions, which KGPUInstrInfo.td adds: the tables
// of this file aren't generated again when an instruction changes.
//
//===----------------------------------------------------------------------===//

include "llvm/Target/Target.td"

// The names in assembly are in KGPURegisterNames.inc.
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

// Registers that an operand of a width accepts. No virtual register has these
// classes.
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

// In a single register pool HR2.Z to HR3.W are the halves of R1.Y to R1.W, the
// first registers for full scalars in split register files.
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

// With interprocedural register allocation functions preserve no registers, so
// that more of them can pass arguments.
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

// Kernels have no convention: the runtime writes their arguments to constant
// registers, which LowerKernelArguments() assigns.

def RetCC_KGPU : CallingConv<[
  CCIfType<HalfScalar, CCAssignToReg<SplitHalves>>,
  CCIfType<FullScalar, CCAssignToReg<SplitFulls>>]>;

def RetCC_SinglePool_KGPU : CallingConv<[
  CCIfType<HalfScalar, CCAssignToReg<PoolHalves>>,
  CCIfType<FullScalar, CCAssignToReg<SplitFulls>>]>;

//===----------------------------------------------------------------------===//
// Processors. Passes query the feature record of lib/Chip for differences
// between chips, and not these features, which exist for LLVM.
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
