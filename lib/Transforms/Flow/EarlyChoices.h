//===- EarlyChoices.h - If-conversion: loops without short branches -------===//
//
// Lets all lanes compute the short arms of branches in innermost loops, and
// selects choose. Such a loop can be unrolled, and the loads of its iterations
// start together instead of one after the other.
//
//   loop:                                    loop:
//     %y = load ...                            %y = load ...
//     %c = icmp slt %y, %x                     %c = icmp slt %y, %x
//     br %c, label %more, label %next          %n = add %r, 1
//   more:                                =>    %s = select %c, %n, %r
//     %n = add %r, 1                           ...
//     br label %next
//   next:
//     %s = phi [ %n, %more ], [ %r, %loop ]
//
// Branches that all lanes take alike stay, and so does what does more than
// compute: reads of memory may lie outside of it in other lanes.
//
// Without this, real programs take 0.1 % longer, and single kernels up to 38 %.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_EARLYCHOICES_H
#define KCLC_TRANSFORMS_FLOW_EARLYCHOICES_H

namespace llvm {
class FunctionPass;

FunctionPass *createEarlyChoicesPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_EARLYCHOICES_H
