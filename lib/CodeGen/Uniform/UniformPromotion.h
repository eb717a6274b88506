//===- UniformPromotion.h - Work of whole waves for the scalar unit -------===//
//
// What all lanes compute alike can go to uniform registers, which the wave has
// once. The scalar unit fills them beside the ALU.
//
// Where lanes take different paths, these are run one after the other, and each
// would find the uniform registers of the other: only blocks that all lanes run
// together define some. Work in the others moves there, where it needs nothing
// that changes on the way.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_UNIFORM_UNIFORMPROMOTION_H
#define KCLC_CODEGEN_UNIFORM_UNIFORMPROMOTION_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPUUPPF();

} // namespace llvm

#endif // KCLC_CODEGEN_UNIFORM_UNIFORMPROMOTION_H
