//===- SharedContents.cpp - Calls that show what others have written ------===//
//
// The alias analyses take a restricted pointer for one to memory that a call
// reaches only if it gets the pointer. But behind a barrier, other work-items
// have written there: they have the same pointer.
//
//===----------------------------------------------------------------------===//

#include "Analysis/SharedMemory.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/ScopedNoAliasAA.h"
#include "llvm/IR/InstrTypes.h"

using namespace llvm;

// What a call does to memory, as the analysis CLASS knows it.
#define CALL_EFFECT(CLASS)                                                     \
  "_ZN4llvm" CLASS "13getModRefInfoEPKNS_8CallBaseERKNS_14MemoryLocationE"     \
  "RNS_11AAQueryInfoE"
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

ModRefInfo findCaptures(AAResults &Analysis, const Instruction *I,
                        const MemoryLocation &Location, DominatorTree *Tree,
                        AAQueryInfo &Query) __asm__("__real_" CAPTURES);
ModRefInfo findSharedCaptures(AAResults &Analysis, const Instruction *I,
                              const MemoryLocation &Location,
                              DominatorTree *Tree,
                              AAQueryInfo &Query) __asm__("__wrap_" CAPTURES);

static bool mayChange(const MemoryLocation &Location, const Instruction &I) {
  return KGPU::mayMeetOthers(I) && KGPU::isShared(*Location.Ptr);
}

ModRefInfo findSharedEffect(BasicAAResult &Analysis, const CallBase *Call,
                            const MemoryLocation &Location,
                            AAQueryInfo &Query) {
  return mayChange(Location, *Call)
             ? ModRefInfo::ModRef
             : findEffect(Analysis, Call, Location, Query);
}

/// Functions whose restricted parameters are others' once they are inlined.
ModRefInfo findSharedEffect(ScopedNoAliasAAResult &Analysis,
                            const CallBase *Call,
                            const MemoryLocation &Location,
                            AAQueryInfo &Query) {
  return mayChange(Location, *Call)
             ? ModRefInfo::ModRef
             : findEffect(Analysis, Call, Location, Query);
}

ModRefInfo findSharedCaptures(AAResults &Analysis, const Instruction *I,
                              const MemoryLocation &Location,
                              DominatorTree *Tree, AAQueryInfo &Query) {
  return mayChange(Location, *I)
             ? ModRefInfo::ModRef
             : findCaptures(Analysis, I, Location, Tree, Query);
}
