//===- ImageProcessing.cpp - Select image filters and block matching ------===//
//
// Selects the texture unit's operations for image processing:
// - filters: weighted sums and convolutions, whose weights are in a second
//   image, and averages of a box,
// - block matching, which compares a block of one image with a second image, by
//   absolute or squared differences,
// - products of matrices.
//
// There is an opcode for each operation. Chips since the Mk5 have a common
// opcode, IMG_BINDLESS, which has the operation as an operand, for images that
// are accessed by bindless descriptors. Most operations need float coordinates,
// and the results are floating-point numbers: other types are converted.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"

using namespace llvm;
using KGPU::TextureAttributes;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;
static constexpr unsigned NumResults = 4;

namespace {

enum Operation : unsigned {
  WeightedSum,
  BoxFilter,
  MatchByDifference,
  MatchBySquare,
  Convolution,
  MatrixProduct,
  MatchRegionByDifference,
  MatchRegionBySquare,
  PackedDifference,
  PackedSquare
};

/// The element type of \p V.
KGPU_DATA_TYPE getType(const Value &V, bool IsSigned = true) {
  const bool IsHalf = V.getType()->getScalarSizeInBits() == 16;
  if (V.getType()->isFPOrFPVectorTy())
    return IsHalf ? KGPU_DT_F16 : KGPU_DT_F32;
  if (IsSigned)
    return IsHalf ? KGPU_DT_S16 : KGPU_DT_S32;
  return IsHalf ? KGPU_DT_U16 : KGPU_DT_U32;
}

class ImageProcessingBuilder {
public:
  ImageProcessingBuilder(KGPUFastISel &S, const CallInst &I)
      : S(S), I(I), Attributes(KGPU::getResourceAttributes(I)),
        Op(Operation(
            getConstantArg(I, KGPU::texture_img::Operation).getZExtValue())),
        Mask(S.obtainMaskForVectorInst(I)) {
    if (Op > PackedSquare ||
        (Op > MatrixProduct && !getTargetFeatureFlag(KF_HAS_MK6_ENCODING)))
      failToSelect(I, "An image operation that the chip lacks");
    if (isa<Constant>(I.getArgOperand(KGPU::texture_img::IDs)))
      IDs = getResourceIDs(I, KGPU::texture_img::IDs);
  }
  void build();

private:
  bool hasFourInBlock() const {
    return Op == Convolution || Op == MatrixProduct;
  }
  void readCoordinate();
  void readBlock();
  Register readPair(const Value &V, KGPU_DATA_TYPE As);
  Register moveIDs(const TargetRegisterClass *RC, unsigned MovOpcode);
  void buildBound();
  void buildBindless();
  bool areIDsSmall(unsigned Second) const;
  uint64_t getAttributes() const { return getSamplerAttributes(S, Attributes); }

  KGPUFastISel &S;
  const CallInst &I;
  const uint64_t Attributes;
  const Operation Op;
  /// The numbers of texture, sampler and second image; empty if they aren't
  /// constant.
  SmallVector<unsigned, 3> IDs;
  const unsigned Mask;
  Register Result;     ///< the first of four
  Register Coordinate; ///< the first of two, or 0
  Register Block;      ///< the first of two or four, or 0
};

} // namespace

/// The two components of \p V as the 32-bit type \p As.
Register ImageProcessingBuilder::readPair(const Value &V, KGPU_DATA_TYPE As) {
  constexpr unsigned Count = 2;
  const Register Source = getVectorOperand(S, &V);
  if (getType(V) == As)
    return Source;
  const Register To = S.createResultRegs(Full, Count);
  for (unsigned N = 0; N != Count; ++N)
    S.emit(KGPU::CVTr, next(To, N), {next(Source, N), cvt(getType(V), As)},
           Mod::Default);
  return To;
}

void ImageProcessingBuilder::readCoordinate() {
  if (Op == MatrixProduct)
    return;
  const Value *V = I.getArgOperand(KGPU::texture_img::Coordinates);
  Coordinate =
      Op == Convolution ? getVectorOperand(S, V) : readPair(*V, KGPU_DT_F32);
}

/// Reads the size of a box, the position of a search, or the operands of the
/// accelerator.
void ImageProcessingBuilder::readBlock() {
  if (Op == WeightedSum)
    return;
  const Value *V = I.getArgOperand(KGPU::texture_img::Block);
  if (!hasFourInBlock()) {
    const bool IsFloat = Op == BoxFilter && V->getType()->isFPOrFPVectorTy();
    Block = readPair(*V, IsFloat ? KGPU_DT_F32 : KGPU_DT_S32);
    return;
  }
  Block = getVectorOperand(S, V);
  if (Op == MatrixProduct) {
    const Register First =
        getVectorOperand(S, I.getArgOperand(KGPU::texture_img::Coordinates));
    const Register Both = S.createResultRegs(Full, 4);
    S.copyRegs(Both, First, 2);
    S.copyRegs(next(Both, 2), Block, 2);
    Block = Both;
  }
}

/// Moves the resource numbers to consecutive registers.
Register ImageProcessingBuilder::moveIDs(const TargetRegisterClass *RC,
                                         unsigned MovOpcode) {
  const Register First = S.createResultRegs(RC, IDs.size());
  for (unsigned N = 0; N != IDs.size(); ++N)
    S.emit(MovOpcode, next(First, N), {int64_t(IDs[N])}, Mod::Default);
  return First;
}

void ImageProcessingBuilder::buildBound() {
  static constexpr unsigned Opcodes[] = {
      KGPU::IMGhof,      KGPU::IMGpcmn,    KGPU::IMGsad,      KGPU::IMGssd,
      KGPU::IMGconv,     KGPU::IMGmm,      KGPU::IMGmacroSAD, KGPU::IMGmacroSSD,
      KGPU::IMGpack4SAD, KGPU::IMGpack4SSD};
  if (IDs.empty())
    failToSelect(I, "An image operation on slots that are not constant");
  const bool HasIDsInRegs = hasFourInBlock();
  const Register InRegs =
      HasIDsInRegs ? moveIDs(&KGPU::HalfRCRegClass, KGPU::HIMOVri) : Register();
  // The block is passed by the address register HW_A1.
  const bool UsesA1 = Block && !HasIDsInRegs;
  if (UsesA1)
    S.emit(KGPU::IFAKEMOVA1).addDef(KGPU::HW_A1).addImm(0);
  MachineInstrBuilder MIB = S.emit(Opcodes[Op]);
  S.generateVectorDest(MIB, NumResults, Result, Mask, /*KeepLeading=*/false);
  addPadded(MIB, Coordinate, Coordinate ? 2 : 0, 2);
  if (HasIDsInRegs) {
    addPadded(MIB, Block, 4, 4);
    addPadded(MIB, InRegs, 3, 3);
  } else {
    for (unsigned N = 0, E = Op == BoxFilter ? 2 : 3; N != E; ++N)
      MIB.addImm(IDs[N]);
  }
  if (UsesA1) {
    addPadded(MIB, Block, 2, 2);
    MIB.addReg(KGPU::HW_A1);
  }
  MIB.addImm(getAttributes()).addImm(Mod::WriteMask.of(Mask));
}

/// Whether the immediates and HW_A1 can encode all resource numbers. In HW_A1,
/// the upper half of the sampler's number overlaps that of the second image.
bool ImageProcessingBuilder::areIDsSmall(unsigned Second) const {
  const unsigned Short = getTargetFeatureValue(KV_TEX_ID_LIMIT_ONE_BASE),
                 Long = getTargetFeatureValue(KV_TEX_ID_LIMIT_TWO_BASES);
  return !IDs.empty() && IDs[0] < Long && Second < Short &&
         IDs[1] < (Op == BoxFilter ? Long : Short);
}

void ImageProcessingBuilder::buildBindless() {
  using namespace KGPU::texture_img;
  enum { ModeWithSecondImage = 7 };
  constexpr BitField SamplerID{3, 8}, SecondID{7, 4}, SecondBase3{13, 3};
  const unsigned Texture = getResourceBase(I, TextureBase),
                 Sampler = getResourceBase(I, SamplerBase),
                 Second = getResourceBase(I, SecondBase);
  KCLC_ASSERT(std::max({Texture, Sampler, Second}) < 8 &&
              "BaseID must be 0-7 for IMG* Instructions");
  const bool HasOneBase = Texture == Sampler && Second == Texture;
  const unsigned SecondImage = IDs.size() > 2 && Op != BoxFilter ? IDs[2] : 0,
                 Short = getTargetFeatureValue(KV_TEX_ID_LIMIT_ONE_BASE);
  uint64_t A1 = Sampler | SecondBase3.of(Second);
  ISA_TEX_SRC2_MODE Mode = ISA_TEX_SRC2_MODE_BINDLESS_2BASE_IMM;
  Register InRegs;
  if (!areIDsSmall(SecondImage)) {
    const Use &Names = I.getArgOperandUse(KGPU::texture_img::IDs);
    InRegs =
        IDs.empty() ? getVectorOperand(S, Names) : moveIDs(Full, KGPU::IMOVri);
    Mode = getTexSrc2Mode(/*IsBindless=*/true, HasOneBase, /*IsConstant=*/false,
                          !IDs.empty() || isUniformResource(S, I, Names));
  } else if (Op == BoxFilter && HasOneBase && IDs[0] < Short &&
             IDs[1] < Short &&
             S.GpuTM.CompileOpts.BindlessMode != ModeWithSecondImage) {
    Mode = ISA_TEX_SRC2_MODE_BINDLESS_1BASE_IMM;
  } else {
    A1 |= SamplerID.of(IDs[1]) | SecondID.of(SecondImage);
  }
  const bool UsesA1 =
      !HasOneBase || Mode == ISA_TEX_SRC2_MODE_BINDLESS_2BASE_IMM;
  if (UsesA1)
    S.emit(KGPU::IMOVA1i, KGPU::HW_A1, {int64_t(A1)}, 0);

  MachineInstrBuilder MIB = S.emit(KGPU::IMG_BINDLESS);
  S.generateVectorDest(MIB, NumResults, Result, Mask, /*KeepLeading=*/false);
  addPadded(MIB, Coordinate, Coordinate ? 2 : 0, 2);
  addPadded(MIB, Block, !Block ? 0 : hasFourInBlock() ? 4 : 2, 4);
  if (InRegs)
    addPadded(MIB, InRegs, Op == BoxFilter ? 2 : 3, 3);
  else
    MIB.addImm(IDs[0]).addImm(IDs[1]).addImm(SecondImage);
  MIB.addReg(UsesA1 ? KGPU::HW_A1 : KGPU::HW_NULL0)
      .addImm(Op)
      .addImm(Second)
      .addImm(getAttributes())
      .addImm(Texture)
      .addImm(Sampler)
      .addImm(Mode)
      .addImm(Mod::WriteMask.of(Mask));
}

void ImageProcessingBuilder::build() {
  if (!Mask)
    return;
  readCoordinate();
  readBlock();
  // The results of the instructions are floating-point.
  const bool IsFloat = I.getType()->isFPOrFPVectorTy();
  const Register Dst = S.getKGPURegForValue(&I);
  Result = IsFloat ? Dst : S.createResultRegs(Full, NumResults);
  if (TextureAttributes::Bindless.get(Attributes) &&
      getTargetFeatureFlag(KF_HAS_MK5_ENCODING))
    buildBindless();
  else
    buildBound();
  if (IsFloat)
    return;
  const KGPU_DATA_TYPE To =
      getType(I, TextureAttributes::IsSigned.get(Attributes));
  for (unsigned N = 0; N != NumResults; ++N)
    if (Mask >> N & 1)
      S.emit(KGPU::CVTr, next(Dst, N), {next(Result, N), cvt(KGPU_DT_F32, To)},
             Mod::Default);
}

bool llvm::lowerTPIP(KGPUFastISel &S, const CallInst &I, ResultFlags) {
  ImageProcessingBuilder(S, I).build();
  return true;
}
