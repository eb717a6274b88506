//===- RayTracing.cpp - Select ray-tracing intrinsics ---------------------===//
//
// Selects intrinsics for ray tracing: the intersection of a ray with a node of
// a tree in global memory, and steps of the tree-traversal unit.
//
// That unit has its stack in fixed general registers. Moves copy the stack to
// these registers before a step, and from them after it. TreeStack.cpp removes
// moves of values that the registers already have.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"
#include "CodeGen/Select/TreeStack.h"
#include "CodeGen/State/RegisterHints.h"

using namespace llvm;

static constexpr unsigned StackSize = KGPU::TreeStackSize;

/// The registers of \p V, tied into a vector.
static Register getVector(KGPUFastISel &S, const Value *V) {
  Register First = S.getKGPURegForValue(V);
  S.enforceVectorGPR(First, S.getLegalType(V->getType()));
  KGPURI::setRegHint(S.MRI, First, KGPURI::RegMustVec, S.getNumRegsForValue(V));
  return First;
}

static Register getScalar(KGPUFastISel &S, const Value *V) {
  Register Reg = S.getKGPURegForValue(V);
  S.enforceGPR(Reg, MVT::i32);
  return Reg;
}

bool llvm::KGPUHandleRayIntersection(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags) {
  constexpr unsigned NumResults = 8, NumWritten = 5, NumEarly = 2, RaySize = 8;
  const Value *Node = I.getArgOperand(0);
  const unsigned AddressSpace = S.getMemorySpace(*Node);
  KCLC_ASSERT(AddressSpace == GLOBAL_ADDR_SPACE &&
              "the tree is not in global memory");
  const bool IsWide = S.hasWideAddresses(AddressSpace);
  Register Base = S.getKGPURegForValue(Node);
  S.enforceVectorGPR(Base, IsWide ? MVT::i64 : MVT::i32);

  SmallVector<Register, 12> Sources = {Base, IsWide ? next(Base, 1)
                                                    : Register(KGPU::HW_NULL0)};
  Sources.push_back(getScalar(S, I.getArgOperand(1)));
  const Register Ray = getVector(S, I.getArgOperand(2));
  for (unsigned N = 0; N != RaySize; ++N)
    Sources.push_back(next(Ray, N));
  Sources.push_back(getScalar(S, I.getArgOperand(3)));

  const Register Hit = S.createResultRegs(&KGPU::FullRCRegClass, NumWritten);
  KGPURI::setRegHint(S.MRI, Hit, KGPURI::RegMustVec, NumWritten);
  MachineInstrBuilder MIB = S.emit(KGPU::RAY_INTERSECTION);
  for (unsigned N = 0; N != NumWritten; ++N)
    MIB.addDef(next(Hit, N),
               N < NumWritten - NumEarly ? 0 : RegState::EarlyClobber);
  for (Register Source : Sources)
    MIB.addReg(Source);
  MIB.addImm(5).addImm(Mod::Default);
  erase_value(Sources, Register(KGPU::HW_NULL0));
  S.emitExtendRegUse(Sources);

  const Register Result = S.getKGPURegForValue(&I);
  S.copyRegs(Result, Hit, NumWritten);
  S.createUndefined(next(Result, NumWritten), NumResults - NumWritten);
  return true;
}

bool llvm::KGPUHandleTreeTraversalInit(KGPUFastISel &S, const CallInst &I,
                                       ResultFlags) {
  S.emit(KGPU::IMOVri, S.getKGPURegForValue(&I), {0}, Mod::Default);
  return true;
}

bool llvm::KGPUHandleTreeTraversal(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const MCPhysReg Stack = KGPU::reserveTreeStack(*S.MF);
  unsigned Index = 0;
  for (unsigned Operand = 0; Operand != 4; ++Operand) {
    const Value *V = I.getArgOperand(Operand);
    const Register First = S.getKGPURegForValue(V);
    for (unsigned N = 0, E = S.getNumRegsForValue(V); N != E; ++N)
      S.emit(KGPU::IMOVrr, Stack + Index++, {next(First, N)}, Mod::Default);
  }
  KCLC_ASSERT(Index == StackSize && "the stack has another size");

  const Register Ray =
      S.createResultRegs(&KGPU::FullRCRegClass, 3, KGPURI::RegMustVec);
  for (unsigned N = 0; N != 3; ++N)
    S.emit(KGPU::IMOVrr, next(Ray, N),
           {S.getKGPURegForValue(I.getArgOperand(4 + N))}, Mod::Default);

  const Register Result = S.getKGPURegForValue(&I);
  MachineInstrBuilder MIB =
      S.emit(KGPU::TREE_TRAVERSAL).addDef(next(Result, StackSize));
  for (unsigned N = 0; N != StackSize; ++N)
    MIB.addReg(Stack + N);
  for (unsigned N = 0; N != 3; ++N)
    MIB.addReg(next(Ray, N));
  MIB.addImm(Mod::Default);
  for (unsigned N = 0; N != StackSize; ++N)
    MIB.addReg(Stack + N, RegState::ImplicitDefine);
  for (unsigned N = 0; N != StackSize; ++N)
    S.emit(KGPU::IMOVrr, next(Result, N), {Register(Stack + N)}, Mod::Default);
  constexpr unsigned NumWritten = StackSize + 1;
  S.createUndefined(next(Result, NumWritten),
                    S.getNumRegsForValue(&I) - NumWritten);
  return true;
}

/// The stack always is in its registers, so that it is never loaded or stored.
bool llvm::KGPUHandleLoadRaystack(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  S.createUndefined(S.getKGPURegForValue(&I), 16);
  return true;
}
