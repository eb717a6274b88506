//===- TailDuplication.h - Tail duplication: an end for each path ---------===//
//
// Where several paths through a function meet at its end, and each brings
// another constant that many calls are given, each path gets an end of its own:
// there the calls know their operand, and functions are inlined with it.
//
//   seven:                                      seven:
//     br label %end                               %a = call @f(%x, 7)
//   nine:                                         ...
//     br label %end                               ret %a
//   end:                                    =>  nine:
//     %n = phi [ 7, %seven ], [ 9, %nine ]        %b = call @f(%x, 9)
//     %a = call @f(%x, %n)                        ...
//     ...                                         ret %b
//     ret %a
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_TAILDUPLICATION_H
#define KCLC_TRANSFORMS_FLOW_TAILDUPLICATION_H

namespace llvm {
class FunctionPass;

FunctionPass *createTailDuplicationPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_TAILDUPLICATION_H
