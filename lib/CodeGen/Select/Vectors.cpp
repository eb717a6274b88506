//===- Vectors.cpp - Select operations on vectors and aggregates ----------===//
//
// Each component of a vector has its own register, or two registers if it has
// 64 bits. So extracting an element with a constant index is a copy, or needs
// no instruction. A variable index needs relative addressing, by the address
// register HW_A0. Insertions, shuffles and accesses to members of a structure
// copy registers, too.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/KGPUFastISel.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Support/Recovery.h"

using namespace llvm;

bool KGPUFastISel::KGPUSelectShuffleVector(const Instruction &I) {
  auto &Shuffle = cast<ShuffleVectorInst>(I);
  EVT VT = getLegalType(I.getType());
  KCLC_ASSERT(VT.getScalarType() != MVT::i64 && "Shuffle of 64-bit elements");
  Register Dst = getKGPURegForValue(&I);
  int NumElements =
      cast<FixedVectorType>(Shuffle.getOperand(0)->getType())->getNumElements();

  for (int Lane = 0, E = VT.getVectorNumElements(); Lane != E; ++Lane) {
    int Element = Shuffle.getMaskValue(Lane);
    KCLC_ASSERT(Element < 2 * NumElements &&
                "shufflevector mask index out of range!");
    const Value *Src = Shuffle.getOperand(Element >= NumElements);
    if (Element < 0 || isa<UndefValue>(Src) || isa<ConstantAggregateZero>(Src))
      emit(getMovOpc(VT, MovForm::Immediate), Dst + Lane, {getZero(VT)},
           Mod::Default);
    else
      emit(getMovOpc(VT), Dst + Lane,
           {next(getKGPURegForValue(Src), Element % NumElements)},
           Mod::Default);
  }
  return true;
}

bool KGPUFastISel::KGPUSelectExtractValue(const Instruction &I) {
  auto &Extract = cast<ExtractValueInst>(I);
  KCLC_ASSERT(Extract.getNumIndices() == 1 && "Invalid ExtractValue inst");
  const Value *Aggregate = Extract.getAggregateOperand();
  auto *STy = cast<StructType>(Aggregate->getType());
  unsigned Field = Extract.getIndices()[0], Position = 0;
  auto Size = [&](unsigned N) {
    return getNumElementsForVT(TLI.getValueType(DL, STy->getElementType(N)));
  };
  for (unsigned N = 0; N != Field; ++N)
    Position += Size(N);
  Register Dst = getKGPURegForValue(&I);
  copyRegs(Dst, getKGPURegForValue(Aggregate) + Position, Size(Field));
  return true;
}

/// Whether \p I, an element of a vector, can share the vector's register.
bool KGPUFastISel::canShareElement(const ExtractElementInst &I,
                                   Register Element) const {
  if (isConstReg(Element))
    return false;
  // Other blocks, PHI nodes and vectors need a copy.
  for (const User *U : I.users())
    if (!isCombineCall(U) &&
        (isa<PHINode>(U) || KGPU::isCreateMap(getCalledIntrinsic(U)) ||
         cast<Instruction>(U)->getParent() != I.getParent()))
      return false;
  Register OldReg = lookUpRegForValue(&I);
  return !OldReg || (!isGrouped(OldReg) &&
                     MRI.getRegClass(OldReg) == getRegClassFor(Element));
}

bool KGPUFastISel::KGPUSelectExtractElement(const Instruction &I) {
  auto &Extract = cast<ExtractElementInst>(I);
  const Value *Vector = Extract.getVectorOperand();
  EVT VT = getLegalType(Vector->getType());
  auto *Index = dyn_cast<ConstantInt>(Extract.getIndexOperand());
  if (!Index) {
    selectIndexedExtract(Extract, VT);
    return true;
  }

  unsigned Size = getNumRegsForValue(&I);
  unsigned Position = Index->getZExtValue();
  auto *Map = KGPU::isCreateMap(getCalledIntrinsic(Vector))
                  ? cast<CallInst>(Vector)
                  : nullptr;
  if (Map && isAvailable(Map->getArgOperand(Position))) {
    // Doesn't use the vector, which may be dead then.
    addLoweringCountAtUseSite(*Map);
    copyRegs(getKGPURegForValue(&I),
             getKGPURegForValue(Map->getArgOperand(Position)), Size);
    return true;
  }
  Register Element = getKGPURegForValue(Vector) + Position * Size;
  if (canShareElement(Extract, Element))
    UpdateValueMap(&I, Element, Size);
  else
    copyRegs(getKGPURegForValue(&I), Element, Size);
  return true;
}

void KGPUFastISel::emitExtendRegUse(Register First, unsigned Count) {
  SmallVector<Register, 16> Regs;
  for (unsigned I = 0; I != Count; ++I)
    Regs.push_back(First + I);
  emitExtendRegUse(Regs);
}

void KGPUFastISel::emitExtendRegUse(ArrayRef<Register> Regs) {
  static const unsigned Opcodes[] = {KGPU::EXTENDREGUSE, KGPU::EXTENDREGUSE2,
                                     KGPU::EXTENDREGUSE3, KGPU::EXTENDREGUSE4};
  for (; !Regs.empty();
       Regs = Regs.drop_front(std::min<size_t>(4, Regs.size()))) {
    ArrayRef<Register> Some = Regs.take_front(4);
    MachineInstrBuilder MIB = emit(Opcodes[Some.size() - 1]);
    for (Register Reg : Some)
      MIB.addReg(Reg);
    MIB.addImm(Mod::Default);
  }
}

void KGPUFastISel::selectIndexedExtract(const ExtractElementInst &I, EVT VT) {
  KCLC_ASSERT(getNumRegsForValue(&I) == 1 && "Indexed 64-bit element");
  unsigned Count = getNumElementsForVT(VT);
  Register Vector = getKGPURegForValue(I.getVectorOperand());
  if (!isConstReg(Vector))
    KGPURI::mergeVectors(MRI, Vector, Count);
  Register Dst = getKGPURegForValue(&I), Base = Vector;
  int Offset = 0;
  FastEmit_a(getKGPURegForValue(I.getIndexOperand()), Base, Offset);
  emit(isHalfReg(Dst) || getRegClassFor(Dst) == &KGPU::ByteRCRegClass
           ? KGPU::HIMOVra
           : KGPU::IMOVra,
       Dst, {Base, KGPU::HW_A0, Offset},
       GetDefaultModsAndMakeUniform(I) | Mod::RelAddrRange.of(Count));
  // The move only has one component as an operand, but can read all of them.
  if (!isConstReg(Vector))
    emitExtendRegUse(Vector, Count);
}

bool KGPUFastISel::KGPUSelectInsertElement(const Instruction &I) {
  const Value *Vector = I.getOperand(0), *Element = I.getOperand(1);
  EVT VT = getLegalType(I.getType());
  unsigned Count = getNumElementsForVT(VT);
  unsigned Size = getNumRegsForValue(Element);
  Register Dst = getKGPURegForValue(&I);
  uint64_t Mods = GetDefaultModsAndMakeUniform(I);
  EVT ElementVT = getBaseType(VT);

  if (auto *Index = dyn_cast<ConstantInt>(I.getOperand(2))) {
    unsigned Position = Index->getZExtValue() * Size;
    Register Src =
        isa<UndefValue>(Vector) ? Register() : getKGPURegForValue(Vector);
    Register New = getKGPURegForValue(Element);
    for (unsigned J = 0; J != Count; ++J) {
      if (J >= Position && J < Position + Size)
        emit(getMovOpc(ElementVT), Dst + J, {next(New, J - Position)}, Mods);
      else if (Src)
        emit(getMovOpc(ElementVT), Dst + J, {next(Src, J)}, Mods);
      else
        emit(getMovOpc(ElementVT, MovForm::Immediate), Dst + J,
             {getZero(ElementVT)}, Mods);
    }
    return true;
  }

  KCLC_ASSERT(Size == 1 && "Indexed 64-bit element");
  KGPURI::mergeVectors(MRI, Dst, Count);
  Register Src = getKGPURegForValue(Vector), New = getKGPURegForValue(Element);
  Register Base = Dst;
  int Offset = 0;
  FastEmit_a(getKGPURegForValue(I.getOperand(2)), Base, Offset);
  KCLC_ASSERT(Base == Dst && Offset == 0 && "BaseReg should not be changed");
  MachineInstrBuilder MIB =
      emit(getRegClassFor(Dst) == &KGPU::FullRCRegClass ? KGPU::IINSERT
                                                        : KGPU::HIINSERT);
  for (unsigned J = 0; J != Count; ++J)
    MIB.addDef(Dst + J);
  for (unsigned J = 0; J != Count; ++J)
    MIB.addReg(Src + J);
  MIB.addReg(KGPU::HW_A0).addReg(New).addImm(0).addImm(Mods);
  return true;
}
