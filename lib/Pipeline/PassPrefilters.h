//===- PassPrefilters.h - What some passes would look for in vain ---------===//
//
// Some passes take long to find out that a function has nothing for them. A
// look at its instructions shows that for most functions, without all that
// these passes can prove.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_PASSPREFILTERS_H
#define KCLC_PIPELINE_PASSPREFILTERS_H

namespace llvm {
class Function;

/// False where every store seems to go to a place of its own.
bool mayHaveDeadStores(const Function &F);

/// Whether two operands of a sum or product of three, or the base and a part of
/// an index, already are together elsewhere.
bool mayShareParts(const Function &F);

/// Whether two sums, products or addresses seem to be some steps of one value
/// apart.
bool mayDifferBySteps(const Function &F);

} // namespace llvm

#endif // KCLC_PIPELINE_PASSPREFILTERS_H
