//===- BarrierModRef.cpp - Let barriers modify restrict memory ------------===//
//
// The alias analyses assume that a call accesses the memory of a restrict
// pointer only if it gets the pointer. But other work-items have the same
// pointer, and their stores are visible after a barrier.
//
//===----------------------------------------------------------------------===//

#include "Analysis/ConcurrentWrites.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/IR/InstrTypes.h"

using namespace llvm;

#define MOD_REF_INFO                                                           \
  "_ZN4llvm13BasicAAResult13getModRefInfoEPKNS_8CallBaseERKNS_"                \
  "14MemoryLocationERNS_11AAQueryInfoE"
#define MOD_REF_BEHAVIOR                                                       \
  "_ZN4llvm13BasicAAResult17getModRefBehaviorEPKNS_8CallBaseE"
#define CAPTURES                                                               \
  "_ZN4llvm9AAResults18callCapturesBeforeEPKNS_11InstructionERKNS_"            \
  "14MemoryLocationEPNS_13DominatorTreeERNS_11AAQueryInfoE"

ModRefInfo getModRefInfo(BasicAAResult &Analysis, const CallBase *Call,
                         const MemoryLocation &Location,
                         AAQueryInfo &Query) __asm__("__real_" MOD_REF_INFO);
ModRefInfo
getConcurrentModRefInfo(BasicAAResult &Analysis, const CallBase *Call,
                        const MemoryLocation &Location,
                        AAQueryInfo &Query) __asm__("__wrap_" MOD_REF_INFO);

FunctionModRefBehavior
getModRefBehavior(BasicAAResult &Analysis,
                  const CallBase *Call) __asm__("__real_" MOD_REF_BEHAVIOR);
FunctionModRefBehavior getConcurrentModRefBehavior(
    BasicAAResult &Analysis,
    const CallBase *Call) __asm__("__wrap_" MOD_REF_BEHAVIOR);

ModRefInfo callCapturesBefore(AAResults &Analysis, const Instruction *I,
                              const MemoryLocation &Location,
                              DominatorTree *Tree,
                              AAQueryInfo &Query) __asm__("__real_" CAPTURES);
ModRefInfo callConcurrentlyCapturesBefore(
    AAResults &Analysis, const Instruction *I, const MemoryLocation &Location,
    DominatorTree *Tree, AAQueryInfo &Query) __asm__("__wrap_" CAPTURES);

/// Returns the accesses of other work-items to \p Location during \p I.
static ModRefInfo getConcurrentModRef(const Instruction &I,
                                      const MemoryLocation &Location) {
  const ModRefInfo Effect = KGPU::getConcurrentModRef(I);
  return isNoModRef(Effect) || KGPU::isShared(*Location.Ptr)
             ? Effect
             : ModRefInfo::NoModRef;
}

ModRefInfo getConcurrentModRefInfo(BasicAAResult &Analysis,
                                   const CallBase *Call,
                                   const MemoryLocation &Location,
                                   AAQueryInfo &Query) {
  return unionModRef(getConcurrentModRef(*Call, Location),
                     getModRefInfo(Analysis, Call, Location, Query));
}

ModRefInfo callConcurrentlyCapturesBefore(AAResults &Analysis,
                                          const Instruction *I,
                                          const MemoryLocation &Location,
                                          DominatorTree *Tree,
                                          AAQueryInfo &Query) {
  return unionModRef(getConcurrentModRef(*I, Location),
                     callCapturesBefore(Analysis, I, Location, Tree, Query));
}

/// An atomic operation may be a lock: then other work-items have modified the
/// memory that it protects.
FunctionModRefBehavior getConcurrentModRefBehavior(BasicAAResult &Analysis,
                                                   const CallBase *Call) {
  return isNoModRef(KGPU::getConcurrentModRef(*Call))
             ? getModRefBehavior(Analysis, Call)
             : FMRB_UnknownModRefBehavior;
}
