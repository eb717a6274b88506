//===- ImageLoads.h - The two ways to load from an image --------*- C++ -*-===//
//
// Data without filtering comes through the texture unit (llvm.kgpu.isample) or
// the buffer unit (llvm.kgpu.load.uav). They read the same, so passes balance
// the load of both units and step round the errata of one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_IMAGELOADS_H
#define KCLC_IR_REWRITE_IMAGELOADS_H

namespace llvm {
class CallInst;

namespace KGPU {

// Each puts the other form before a call, which it leaves in place for the
// caller to replace.
CallInst *convertISAMToLDIB(CallInst &ISAM);
CallInst *convertLDIBToISAM(CallInst &LDIB);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_IMAGELOADS_H
