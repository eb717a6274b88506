//===- ImageReadCounts.h - Image reads in loops -----------------*- C++ -*-===//
//
// The statistics of a program object say how often its loops read images. The
// module keeps three lists with a number for each outermost loop:
//
//   kgpu.tex.sam.in.loop                     in loops of unknown length
//   kgpu.tex.sam.in.loop.unroll.if.possible  if the others were unrolled
//   kgpu.tex.sam.in.loop.if.not.unroll       as the code stands
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_IMAGEREADCOUNTS_H
#define KCLC_TRANSFORMS_UNROLL_IMAGEREADCOUNTS_H

namespace llvm {
class FunctionPass;

/// Belongs behind the unroller.
FunctionPass *createImageReadCountsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_IMAGEREADCOUNTS_H
