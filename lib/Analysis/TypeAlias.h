//===- TypeAlias.h - Numbers of different types do not overlap --*- C++ -*-===//
//
// C lets a compiler assume that a store of one type leaves numbers of another
// one alone. Many programs for GPUs break that rule: they write the halves of a
// 64-bit number, say. It holds for those that promise to keep it, and for all
// others between two buffers, one of which the kernel only reads.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_TYPEALIAS_H
#define KCLC_ANALYSIS_TYPEALIAS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/TypeBasedAliasAnalysis.h"

namespace llvm {
class Argument;

class TypeAlias : public AAResultBase<TypeAlias> {
public:
  void readModule(const Module &M);
  AliasResult alias(const MemoryLocation &A, const MemoryLocation &B,
                    AAQueryInfo &Query);

private:
  bool areSeparateBuffers(const Value *A, const Value *B);
  bool isOnlyRead(const Argument &A);

  TypeBasedAAResult Rule;
  bool IsRelaxed = false;
  DenseMap<const Argument *, bool> OnlyRead;
};

} // namespace llvm

#endif // KCLC_ANALYSIS_TYPEALIAS_H
