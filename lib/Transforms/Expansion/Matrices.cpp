//===- Matrices.cpp - Lower cooperative matrices --------------------------===//
//
// Lowers the cooperative matrices of shaders. The lanes of a wave share such a
// matrix: each lane has some of its elements, in a vector that an intrinsic
// annotates with the type and size of the matrix. This file removes the
// annotations, and replaces multiply-adds of matrices with calls of routines
// that the driver provides. The name of the multiply-add routine contains the
// element types, features of the GPU, and whether it uses local memory.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/Matrices.h"
#include "Chip/TargetFeatures.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static uint64_t getSizeInLane(uint64_t Rows, uint64_t Columns) {
  return Rows * Columns / getTargetFeatureValue(KV_WAVE_SIZE);
}

static uint64_t getNumber(const CallInst &Call, unsigned Argument) {
  return cast<ConstantInt>(Call.getArgOperand(Argument))->getZExtValue();
}

namespace {

/// The type and size of a matrix, from a call that annotates its vector.
struct Annotation {
  enum { Attributes, Rows, Columns, Elements };
  enum Component { F16, F32, F64, S8, S16, S32, S64, U8, U16, U32, U64 };

  explicit Annotation(const CallInst &Call)
      : Kind(Component(getNumber(Call, Attributes) >> 2 & 0xFF)),
        Size(getSizeInLane(getNumber(Call, Rows), getNumber(Call, Columns))),
        Vector(Call.getArgOperand(Elements)) {}

  bool isFloat() const { return Kind <= F64; }
  bool isSigned() const { return Kind <= S64; }
  bool isByte() const { return Kind == S8 || Kind == U8; }
  StringRef getName() const {
    static constexpr const char *Names[] = {
        "float16", "float32", "float64", "sint8",  "sint16", "sint32",
        "sint64",  "uint8",   "uint16",  "uint32", "uint64"};
    return Kind <= U64 ? Names[Kind] : "";
  }

  Component Kind;
  uint64_t Size; ///< The number of elements in each lane.
  Value *Vector;
};

class MatrixLowering {
public:
  explicit MatrixLowering(Module &M) : M(M) {}

  /// Lowers a multiply-add to a call of the driver's routine.
  void multiply(CallInst &Call);

private:
  void initialize(Function &F);
  CallInst *callRoutine(IRBuilder<> &B, const Twine &Name, Type *Result,
                        ArrayRef<Value *> Arguments);
  std::string getRoutine(const Annotation &A, const Annotation &B,
                         uint64_t Flags) const;

  Module &M;
  bool IsInitialized = false;
  /// Whether the waves of a work-group exchange parts of the matrices through
  /// local memory.
  bool UsesLocalMemory = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// Vectors
//===----------------------------------------------------------------------===//

/// Truncates \p Vector to \p Size elements, or extends it by undefined ones.
static Value *resize(IRBuilder<> &B, Value *Vector, unsigned Size) {
  const unsigned NumElements =
      cast<FixedVectorType>(Vector->getType())->getNumElements();
  SmallVector<int, 32> Indices(Size, UndefMaskElem);
  for (unsigned N = 0; N != std::min(NumElements, Size); ++N)
    Indices[N] = N;
  return NumElements == Size ? Vector : B.CreateShuffleVector(Vector, Indices);
}

/// Bitcasts \p Vector to elements of type \p T.
static Value *castElements(IRBuilder<> &B, Value *Vector, Type *T) {
  const unsigned Bits = Vector->getType()->getPrimitiveSizeInBits();
  return B.CreateBitCast(
      Vector, FixedVectorType::get(T, Bits / T->getPrimitiveSizeInBits()));
}

static Value *extend(IRBuilder<> &B, Value *Vector, Type *T, bool IsSigned) {
  return B.CreateIntCast(
      Vector,
      FixedVectorType::get(
          T, cast<FixedVectorType>(Vector->getType())->getNumElements()),
      IsSigned);
}

//===----------------------------------------------------------------------===//
// Multiply-adds
//===----------------------------------------------------------------------===//

CallInst *MatrixLowering::callRoutine(IRBuilder<> &B, const Twine &Name,
                                      Type *Result,
                                      ArrayRef<Value *> Arguments) {
  SmallVector<Type *, 6> Types;
  for (const Value *Argument : Arguments)
    Types.push_back(Argument->getType());
  return B.CreateCall(M.getOrInsertFunction(
                          Name.str(), FunctionType::get(Result, Types, false)),
                      Arguments);
}

/// Calls the driver's initialisation once per module. The routines use local
/// memory if a work-group has at least four waves, and the shader needs little
/// of it.
void MatrixLowering::initialize(Function &F) {
  constexpr uint64_t MaxUsed = 16384, Reserved = 32768;
  constexpr unsigned MinWaves = 4;
  if (IsInitialized)
    return;
  IsInitialized = true;
  NamedMDNode *Use = M.getNamedMetadata(Mark::LocalScratch);
  const auto *Used =
      Use ? mdconst::dyn_extract<ConstantInt>(Use->getOperand(0)->getOperand(0))
          : nullptr;
  Optional<unsigned> Items;
  for (const Function &Other : M)
    if (const Optional<unsigned> Size = getRequiredGroupSize(Other))
      Items = Size;
  UsesLocalMemory =
      (!Use || (Used && Used->getZExtValue() <= MaxUsed)) &&
      Items.getValueOr(0) / getTargetFeatureValue(KV_SUBGROUP_SIZE) >= MinWaves;
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  if (UsesLocalMemory) {
    Use = M.getOrInsertNamedMetadata(Mark::LocalScratch);
    Use->clearOperands();
    Use->addOperand(MDNode::get(M.getContext(),
                                ConstantAsMetadata::get(B.getInt32(Reserved))));
  }
  if (!M.getFunction("mm_init"))
    callRoutine(B, "mm_init", B.getVoidTy(),
                {B.getInt32(!UsesLocalMemory), B.getInt32(UsesLocalMemory)});
}

enum MultiplyFlags : uint64_t { SignedA = 1, SignedB = 2, Saturate = 16 };

std::string MatrixLowering::getRoutine(const Annotation &A, const Annotation &B,
                                       uint64_t Flags) const {
  std::string Name = "mm_mad_";
  if (B.isByte())
    Name += std::string(Flags & SignedA ? "sint8" : "uint8") + "_" +
            (Flags & SignedB ? "sint8" : "uint8");
  else
    Name += (A.getName() + "_" + B.getName()).str();
  if (B.Kind == Annotation::F16)
    Name += getTargetFeatureFlag(KF_COOP_MATRIX_PKMAD) ? "_pkmad" : "_nopkmad";
  Name += UsesLocalMemory ? "_nospml" : "_spml";
  return Name + (getTargetFeatureFlag(KF_COOP_MATRIX_PR) ? "_pr" : "_nopr");
}

static StringRef getOffsetRoutine(const Annotation &B) {
  if (B.isByte())
    return "mm_load_b_local_offset_int8";
  if (B.Kind == Annotation::F32)
    return "mm_load_b_local_offset_float32";
  return getTargetFeatureFlag(KF_COOP_MATRIX_PKMAD)
             ? "mm_load_b_local_offset_float16_pkmad"
             : "mm_load_b_local_offset_float16";
}

void MatrixLowering::multiply(CallInst &Call) {
  enum { Flags, MatrixA, MatrixB, Accumulator, Position };
  const auto GetMatrix = [&](unsigned N) {
    return Annotation(*cast<CallInst>(Call.getArgOperand(N)));
  };
  const Annotation A = GetMatrix(MatrixA), B = GetMatrix(MatrixB),
                   C = GetMatrix(Accumulator);
  // The largest vector in registers.
  constexpr unsigned MaxElements = 64;
  const bool IsSupported =
      (B.isByte() || B.Kind == Annotation::F16 || B.Kind == Annotation::F32) &&
      std::max({A.Size, B.Size, C.Size}) <= MaxElements;
  if (!IsSupported || !getTargetFeatureFlag(KF_COOP_MATRIX)) {
    M.getContext().emitError(&Call, "The GPU cannot multiply such matrices");
    Call.replaceAllUsesWith(UndefValue::get(Call.getType()));
    return;
  }
  Function &F = *Call.getFunction();
  initialize(F);
  IRBuilder<> Builder(&Call);
  Type *Word = Builder.getInt32Ty(), *Float = Builder.getFloatTy();
  // The routine updates the accumulator in memory, as floats whatever its type
  // is.
  Value *Words = resize(Builder, C.Vector, C.Size);
  if (!C.isFloat())
    Words = extend(Builder, Words, Word, C.isSigned());
  Words = castElements(Builder, Words, Float);
  Value *Memory = IRBuilder<>(&*F.getEntryBlock().getFirstInsertionPt())
                      .CreateAlloca(Words->getType());
  Builder.CreateStore(Words, Memory);

  const uint64_t Options = getNumber(Call, Flags);
  const auto GetOperand = [&](const Annotation &Matrix, bool IsSigned) {
    Value *Operand = resize(Builder, Matrix.Vector, Matrix.Size);
    if (B.isByte())
      Operand = extend(Builder, Operand, Builder.getInt8Ty(), IsSigned);
    return castElements(Builder, Operand, Word);
  };
  Value *PositionArg = Call.getArgOperand(Position);
  Value *Offset =
      callRoutine(Builder, getOffsetRoutine(B), Word,
                  {PositionArg, Builder.getInt32(!UsesLocalMemory)});
  SmallVector<Value *, 6> Arguments = {Memory, GetOperand(A, Options & SignedA),
                                       GetOperand(B, Options & SignedB), Offset,
                                       PositionArg};
  if (B.isByte())
    Arguments.push_back(Builder.getInt32(bool(Options & Saturate)));
  callRoutine(Builder, getRoutine(A, B, Options), Builder.getVoidTy(),
              Arguments);

  Value *Result = Builder.CreateLoad(Words->getType(), Memory);
  auto *T = cast<FixedVectorType>(Call.getType());
  if (!C.isFloat())
    Result = extend(Builder, castElements(Builder, Result, Word),
                    T->getElementType(), C.isSigned());
  Result = resize(Builder, castElements(Builder, Result, T->getElementType()),
                  T->getNumElements());
  Call.replaceAllUsesWith(Result);
}

bool KGPU::lowerMatrices(Module &M) {
  SmallVector<CallInst *, 8> Products, Others;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      switch (getIntrinsicID(I)) {
      case Intrinsic::kgpu_coopmat_muladd:
        Products.push_back(cast<CallInst>(&I));
        break;
      case Intrinsic::kgpu_coopmat_layout_annotate:
      case Intrinsic::kgpu_coopmat_get_depth:
        Others.push_back(cast<CallInst>(&I));
      }
  MatrixLowering Lowering(M);
  for (CallInst *Call : Products) {
    Lowering.multiply(*Call);
    Call->eraseFromParent();
  }
  for (CallInst *Call : Others) {
    const bool IsDepth =
        getIntrinsicID(*Call) == Intrinsic::kgpu_coopmat_get_depth;
    Call->replaceAllUsesWith(
        IsDepth ? ConstantInt::get(
                      Call->getType(),
                      getSizeInLane(getNumber(*Call, 1), getNumber(*Call, 2)))
                : Call->getArgOperand(Annotation::Elements));
    Call->eraseFromParent();
  }
  return !Products.empty() || !Others.empty();
}
