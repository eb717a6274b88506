//===- BarrierModRef.cpp - Calls that show what others have written -------===//
//
// The alias analyses take a restricted pointer for one to memory that a call
// reaches only if it gets the pointer. But behind a barrier, other work-items
// have written there: they have the same pointer.
//
//===----------------------------------------------------------------------===//

#include "Analysis/ConcurrentWrites.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/ScopedNoAliasAA.h"
#include "llvm/IR/InstrTypes.h"

using namespace llvm;

// What a call does to memory, as the analysis CLASS knows it.
#define CALL_EFFECT(CLASS)                                                     \
  "_ZN4llvm" CLASS "13getModRefInfoEPKNS_8CallBaseERKNS_14MemoryLocationE"     \
  "RNS_11AAQueryInfoE"
#define REACH "_ZN4llvm13BasicAAResult17getModRefBehaviorEPKNS_8CallBaseE"
#define CAPTURES                                                               \
  "_ZN4llvm9AAResults18callCapturesBeforeEPKNS_11InstructionERKNS_"            \
  "14MemoryLocationEPNS_13DominatorTreeERNS_11AAQueryInfoE"

ModRefInfo findEffect(
    BasicAAResult &Analysis, const CallBase *Call,
    const MemoryLocation &Location,
    AAQueryInfo &Query) __asm__("__real_" CALL_EFFECT("13BasicAAResult"));
ModRefInfo findSharedEffect(
    BasicAAResult &Analysis, const CallBase *Call,
    const MemoryLocation &Location,
    AAQueryInfo &Query) __asm__("__wrap_" CALL_EFFECT("13BasicAAResult"));

ModRefInfo
findEffect(ScopedNoAliasAAResult &Analysis, const CallBase *Call,
           const MemoryLocation &Location,
           AAQueryInfo &
               Query) __asm__("__real_" CALL_EFFECT("21ScopedNoAliasAAResult"));
ModRefInfo findSharedEffect(
    ScopedNoAliasAAResult &Analysis, const CallBase *Call,
    const MemoryLocation &Location,
    AAQueryInfo
        &Query) __asm__("__wrap_" CALL_EFFECT("21ScopedNoAliasAAResult"));

FunctionModRefBehavior findReach(BasicAAResult &Analysis,
                                 const CallBase *Call) __asm__("__real_" REACH);
FunctionModRefBehavior
findSharedReach(BasicAAResult &Analysis,
                const CallBase *Call) __asm__("__wrap_" REACH);

ModRefInfo findCaptures(AAResults &Analysis, const Instruction *I,
                        const MemoryLocation &Location, DominatorTree *Tree,
                        AAQueryInfo &Query) __asm__("__real_" CAPTURES);
ModRefInfo findSharedCaptures(AAResults &Analysis, const Instruction *I,
                              const MemoryLocation &Location,
                              DominatorTree *Tree,
                              AAQueryInfo &Query) __asm__("__wrap_" CAPTURES);

/// What others may do to \p Location meanwhile.
static ModRefInfo getConcurrentModRef(const Instruction &I,
                                      const MemoryLocation &Location) {
  const ModRefInfo Effect = KGPU::getConcurrentModRef(I);
  return isNoModRef(Effect) || KGPU::isShared(*Location.Ptr)
             ? Effect
             : ModRefInfo::NoModRef;
}

ModRefInfo findSharedEffect(BasicAAResult &Analysis, const CallBase *Call,
                            const MemoryLocation &Location,
                            AAQueryInfo &Query) {
  return unionModRef(getConcurrentModRef(*Call, Location),
                     findEffect(Analysis, Call, Location, Query));
}

/// Functions whose restricted parameters are others' once they are inlined.
ModRefInfo findSharedEffect(ScopedNoAliasAAResult &Analysis,
                            const CallBase *Call,
                            const MemoryLocation &Location,
                            AAQueryInfo &Query) {
  return unionModRef(getConcurrentModRef(*Call, Location),
                     findEffect(Analysis, Call, Location, Query));
}

ModRefInfo findSharedCaptures(AAResults &Analysis, const Instruction *I,
                              const MemoryLocation &Location,
                              DominatorTree *Tree, AAQueryInfo &Query) {
  return unionModRef(getConcurrentModRef(*I, Location),
                     findCaptures(Analysis, I, Location, Tree, Query));
}

/// An atomic operation changes only what it gets, but may be a lock: then
/// others have changed whatever it protects.
FunctionModRefBehavior findSharedReach(BasicAAResult &Analysis,
                                       const CallBase *Call) {
  return isNoModRef(KGPU::getConcurrentModRef(*Call))
             ? findReach(Analysis, Call)
             : FMRB_UnknownModRefBehavior;
}
