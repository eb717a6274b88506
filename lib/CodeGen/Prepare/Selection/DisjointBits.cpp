//===- DisjointBits.cpp - Check that values have no common bits -----------===//

#include "CodeGen/Prepare/Selection/DisjointBits.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Whether \p High is a left shift and \p Low a right shift whose results can't
/// overlap, like the halves of a rotation.
static bool areHalves(const Value *High, const Value *Low) {
  const APInt *Up, *Down;
  const unsigned Width = High->getType()->getScalarSizeInBits();
  return match(High, m_Shl(m_Value(), m_APInt(Up))) &&
         match(Low, m_LShr(m_Value(), m_APInt(Down))) && Up->ult(Width) &&
         Down->ult(Width) && Up->getZExtValue() + Down->getZExtValue() >= Width;
}

bool KGPU::haveDisjointBits(const Value *A, const Value *B,
                            const DataLayout &DL) {
  return areHalves(A, B) || areHalves(B, A) || haveNoCommonBitsSet(A, B, DL);
}
