//===- ChangedElements.h - Stores of parts of a vector ----------*- C++ -*-===//
//
// p[i].xyz = v reads the whole vector, puts three elements in and stores all
// four. Only those that change are stored now: nothing waits for the others,
// and no other work-item finds an old value in them.
//
//   %old = load <4 x float>, %p                  =>  store <3 x float> %v, %p
//   %new = shufflevector %old, %v, <4, 5, 6, 3>
//   store <4 x float> %new, %p
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_CHANGEDELEMENTS_H
#define KCLC_TRANSFORMS_SCALAR_CHANGEDELEMENTS_H

namespace llvm {
class FunctionPass;

FunctionPass *createChangedElementsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_CHANGEDELEMENTS_H
