//===- UnreadResults.h - Dead code elimination, also of the GPU's calls ---===//
//
// A program's record tells the driver which inputs, constants and buffers to
// provide. What only a result that nobody reads asks for is not among them.
//
// LLVM's own pass keeps calls that say that they touch memory, as those do that
// must stay with the lanes around them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_UNREADRESULTS_H
#define KCLC_TRANSFORMS_SCALAR_UNREADRESULTS_H

namespace llvm {
class FunctionPass;

FunctionPass *createUnreadResultsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_UNREADRESULTS_H
