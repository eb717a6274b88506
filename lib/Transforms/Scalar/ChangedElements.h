//===- ChangedElements.h - Stores of parts of a vector ----------*- C++ -*-===//
//
// For p[i].xyz = v the front end reads the whole vector, puts three elements in
// and stores all four. Other work-items may write to the fourth meanwhile, and
// would lose it: only the elements that the program names are stored.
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
