//===- EqualArms.h - Branch fusion: arms that differ only in numbers ------===//
//
// The lanes of a wave run the cases of a switch one after the other, or those
// of a chain of tests, and wait wherever one decides by what it has read. Where
// three or more only differ in numbers, such as the index of a load, they keep
// the choice of these, and one does the work for all:
//
//   left:                            left:
//     %i = sub %x, 1                   %i = sub %x, 1
//     %a = load %row + %i              br label %both
//     ...                            above:
//     br label %end                    %j = sub %x, %w
//   above:                     =>      br label %both
//     %j = sub %x, %w                both:
//     %b = load %row + %j              %k = phi [ %i, %left ], [ %j, %above ]
//     ...                              %a = load %row + %k
//     br label %end                    ...
//   end:                               br label %end
//
// Each lane reads and writes what it did before.
//
// Without this, a switch whose cases read different neighbours takes x 1.4 of
// the slots.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_EQUALARMS_H
#define KCLC_TRANSFORMS_FLOW_EQUALARMS_H

namespace llvm {
class FunctionPass;

FunctionPass *createJoinEqualArmsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_EQUALARMS_H
