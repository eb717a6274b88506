//===- ImagePasses.h - Lower images and samplers to slots -------*- C++ -*-===//
//
// The hardware finds images and samplers by their slots. In kernels, these are
// part of the instructions, so the image and sampler of each access have to be
// known before instruction selection.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IMAGES_IMAGEPASSES_H
#define KCLC_TRANSFORMS_IMAGES_IMAGEPASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;

/// Loads from read-only buffers through the texture cache. Returns null unless
/// `enable-pointer-to-image` is set, since a texel read takes longer than a
/// load.
ModulePass *createPromotePointerToImageBufferPass();
/// Replaces images, samplers and pipes that a block reads from its structure of
/// captured variables with the arguments that were stored there.
FunctionPass *createCapturedResourcesPass();
/// Marks functions with images, samplers or pipes as parameters for inlining.
/// No such function may remain after the next inliner.
ModulePass *createInlineResourceFunctionsPass();
/// Assigns slots to the images and samplers of kernels, and lowers image
/// functions to accesses by slot. Needs all accesses inlined into the kernels,
/// and images and samplers that are arguments or constants.
FunctionPass *createLowerHighLevelIntrinsicsPass(bool IsBindless);
/// Has to run after the unroller.
FunctionPass *createImageReadCountsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_IMAGES_IMAGEPASSES_H
