//===- InlinedMarks.cpp - Keep the marks of inlined functions -------------===//
//
// Functions are marked if private arrays have become tables, whose loads are
// scheduled differently, or if private memory has to be laid out per lane. The
// same holds for their callers once they are inlined, but the inliner only
// merges attributes that it knows. Without this, a loop over a table in an
// inlined function takes 1.7 times as long, and one over an array of vectors up
// to 2.7 times.
//
//===----------------------------------------------------------------------===//

#include "IR/Metadata/Marks.h"
#include "llvm/IR/Function.h"

using namespace llvm;

#define MERGE_ATTRIBUTES(PREFIX)                                               \
  PREFIX##_ZN4llvm14AttributeFuncs26mergeAttributesForInliningERNS_8FunctionERKS1_

extern "C" void MERGE_ATTRIBUTES(__real_)(Function &Caller,
                                          const Function &Callee);

extern "C" void MERGE_ATTRIBUTES(__wrap_)(Function &Caller,
                                          const Function &Callee) {
  MERGE_ATTRIBUTES(__real_)(Caller, Callee);
  for (const char *Mark :
       {KGPU::Mark::TableInMemory, KGPU::Mark::LanePrivateMemory})
    if (MDNode *Node = Callee.getMetadata(Mark))
      Caller.setMetadata(Mark, Node);
}
