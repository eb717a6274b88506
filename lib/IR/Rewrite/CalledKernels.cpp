//===- CalledKernels.cpp - Convert kernels to functions -------------------===//

#include "IR/Rewrite/CalledKernels.h"
#include "IR/AttributeWord.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/InstrTypes.h"

using namespace llvm;

bool KGPU::isKernelDescription(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::opencl_reqd_work_group_size:
  case Intrinsic::opencl_work_group_size_hint:
  case Intrinsic::opencl_vec_type_hint:
  case Intrinsic::opencl_kernel_argument_samplert_fake_use:
  case Intrinsic::opencl_kernel_argument_type_hint:
  case Intrinsic::kgpu_maximal_concurrent_subgroups:
    return true;
  default:
    return false;
  }
}

void KGPU::convertToFunction(Function &Kernel) {
  setAttributeWord(Kernel, getAttributeWord(Kernel).remove(AttrKernel));
  Kernel.setLinkage(GlobalValue::InternalLinkage);
  Kernel.setCallingConv(CallingConv::C);
  for (User *U : Kernel.users())
    cast<CallBase>(U)->setCallingConv(CallingConv::C);
}
