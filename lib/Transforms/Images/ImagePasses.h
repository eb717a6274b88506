//===- ImagePasses.h - From image functions to resource slots ---*- C++ -*-===//
//
// The hardware finds images and samplers by their slots, which are part of the
// instructions. So every access has to know its image, and every sample its
// sampler, before instructions are selected.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IMAGES_IMAGEPASSES_H
#define KCLC_TRANSFORMS_IMAGES_IMAGEPASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;

/// Reads buffers through the texture cache. Null unless
/// `enable-pointer-to-image` asks for it: a texel takes longer than a word.
ModulePass *createPromotePointerToImageBufferPass();
/// Marks the functions that take images, samplers or pipes: the next inliner of
/// such functions has to leave none.
ModulePass *createInlineResourceFunctionsPass();
/// Gives the images and samplers of kernels their slots and replaces image
/// functions by accesses to slots. Needs all accesses in the kernels, and
/// images and samplers that are arguments or constants.
FunctionPass *createLowerHighLevelIntrinsicsPass(bool IsBindless);

} // namespace llvm

#endif // KCLC_TRANSFORMS_IMAGES_IMAGEPASSES_H
