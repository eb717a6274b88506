//===- BuiltinTypes.cpp - IR types of built-in functions ------------------===//

#include "Builtins/BuiltinTypes.h"
#include "IR/AddressSpaces.h"
#include "Support/Recovery.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using clang::BuiltinElement;
using clang::BuiltinPointer;

/// Clang represents OpenCL's opaque types as pointers to opaque structures.
static Type *getOpaqueType(LLVMContext &C, StringRef Name,
                           unsigned Space = PRIVATE_ADDR_SPACE) {
  StructType *Object = StructType::getTypeByName(C, Name);
  if (!Object)
    Object = StructType::create(C, Name);
  return Object->getPointerTo(Space);
}

static Type *getElement(Module &M, BuiltinElement Element) {
  LLVMContext &C = M.getContext();
  switch (Element) {
  case BuiltinElement::Void:
    return Type::getVoidTy(C);
  case BuiltinElement::Bool:
    return Type::getInt1Ty(C);
  case BuiltinElement::Char:
  case BuiltinElement::Uchar:
    return Type::getInt8Ty(C);
  case BuiltinElement::Short:
  case BuiltinElement::Ushort:
    return Type::getInt16Ty(C);
  case BuiltinElement::Int:
  case BuiltinElement::Uint:
    return Type::getInt32Ty(C);
  case BuiltinElement::Long:
  case BuiltinElement::Ulong:
    return Type::getInt64Ty(C);
  case BuiltinElement::Half:
    return Type::getHalfTy(C);
  case BuiltinElement::Float:
    return Type::getFloatTy(C);
  case BuiltinElement::SizeT:
    return M.getDataLayout().getIntPtrType(C, GLOBAL_ADDR_SPACE);
  case BuiltinElement::Event:
    return getOpaqueType(C, "opencl.event_t");
  case BuiltinElement::ClkEvent:
    return getOpaqueType(C, "opencl.clk_event_t");
  case BuiltinElement::Queue:
    return getOpaqueType(C, "opencl.queue_t");
  case BuiltinElement::ReserveId:
    return getOpaqueType(C, "opencl.reserve_id_t");
  case BuiltinElement::Ndrange:
    return FixedVectorType::get(Type::getInt32Ty(C), 16);
  case BuiltinElement::Sampler:
    return getOpaqueType(C, "opencl.sampler_t", CONSTANT_ADDR_SPACE);
#define IMAGE_TYPE(TYPE, ID, SINGLETON, ACCESS, SUFFIX)                        \
  case BuiltinElement::ID:                                                     \
    return getOpaqueType(C, "opencl." #TYPE "_" #SUFFIX "_t",                  \
                         GLOBAL_ADDR_SPACE);
#include "clang/Basic/OpenCLImageTypes.def"
  }
  KCLC_UNREACHABLE("element of a built-in function's type");
}

static unsigned getSpace(BuiltinPointer Pointer) {
  switch (Pointer) {
  case BuiltinPointer::None:
  case BuiltinPointer::Unnamed:
  case BuiltinPointer::Private:
    return PRIVATE_ADDR_SPACE;
  case BuiltinPointer::Global:
    return GLOBAL_ADDR_SPACE;
  case BuiltinPointer::Local:
    return LOCAL_ADDR_SPACE;
  case BuiltinPointer::Constant:
    return CONSTANT_ADDR_SPACE;
  case BuiltinPointer::Generic:
    return GENERIC_ADDR_SPACE;
  }
}

static Type *getType(Module &M, const clang::BuiltinTypeCode &Code) {
  Type *Result = getElement(M, Code.Element);
  if (Code.Width > 1)
    Result = FixedVectorType::get(Result, Code.Width);
  if (Code.Pointer == BuiltinPointer::None)
    return Result;
  if (Result->isVoidTy())
    Result = Type::getInt8Ty(M.getContext());
  return Result->getPointerTo(getSpace(Code.Pointer));
}

FunctionType *KGPU::getBuiltinType(Module &M,
                                   const clang::BuiltinFunction &Function) {
  SmallVector<Type *, 8> Params;
  for (unsigned I = 0; I != Function.NumParams; ++I)
    Params.push_back(getType(M, Function.getParamType(I)));
  return FunctionType::get(getType(M, Function.getResultType()), Params,
                           Function.Variadic);
}

Function *KGPU::declareBuiltin(Module &M,
                               const clang::BuiltinFunction &Function) {
  return cast<llvm::Function>(
      M.getOrInsertFunction(Function.getName(), getBuiltinType(M, Function))
          .getCallee());
}
