//===- AtomicScope.cpp - Memory scopes and types of atomics ---------------===//

#include "IR/AtomicScope.h"
#include "IR/KContext.h"
#include "Support/Recovery.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Instructions.h"
#include <limits>

using namespace llvm;

static constexpr const char *ScopeWords[] = {"singlethread",
                                             "",
                                             "memory_scope_device",
                                             "memory_scope_workgroup",
                                             "memory_scope_all_svm_devices",
                                             "memory_scope_cross_subgroup",
                                             "memory_scope_cross_invocation"};
static constexpr const char *TypeWords[] = {
    "memory_type_uniform",        "memory_type_subgroup",
    "memory_type_workgroup",      "memory_type_crossworkgroup",
    "memory_type_atomic_counter", "memory_type_image",
    "memory_type_output"};

namespace {
struct ScopeAndTypes {
  SynchronizationScope Scope = MemoryScopeCrossThread;
  unsigned Types = MemoryTypeNone;
};
} // namespace

// Unknown words come from modules of other producers. They are ignored, which
// is conservative: the default is the widest scope.
static ScopeAndTypes parse(StringRef Name) {
  ScopeAndTypes Result;
  SmallVector<StringRef, 4> Words;
  Name.split(Words, ' ', /*MaxSplit=*/-1, /*KeepEmpty=*/false);
  for (StringRef Word : Words) {
    if (auto *S = find(ScopeWords, Word); S != std::end(ScopeWords))
      Result.Scope = SynchronizationScope(S - std::begin(ScopeWords));
    else if (auto *T = find(TypeWords, Word); T != std::end(TypeWords))
      Result.Types |= 1u << (T - std::begin(TypeWords));
  }
  return Result;
}

void KGPU::registerMemoryScopes(LLVMContext &Context) {
  for (unsigned Scope = 0; Scope != NUM_MEM_SCOPE; ++Scope) {
    SyncScope::ID Id = Context.getOrInsertSyncScopeID(ScopeWords[Scope]);
    KCLC_ASSERT(Id == Scope && "scopes must be the first in a context");
  }
}

SyncScope::ID KGPU::getSyncScopeID(LLVMContext &Context,
                                   SynchronizationScope Scope, unsigned Types) {
  KCLC_ASSERT(Scope < NUM_MEM_SCOPE && Types < 1u << std::size(TypeWords));
  SmallVector<StringRef, 4> Words;
  if (*ScopeWords[Scope])
    Words.push_back(ScopeWords[Scope]);
  for (unsigned Bit = 0; Bit != std::size(TypeWords); ++Bit)
    if (Types >> Bit & 1)
      Words.push_back(TypeWords[Bit]);
  SyncScope::ID Id = Context.getOrInsertSyncScopeID(join(Words, " "));
  // Identifiers have 8 bits and would wrap around silently.
  SmallVector<StringRef, 16> Names;
  Context.getSyncScopeNames(Names);
  KCLC_ASSERT(Names.size() <= std::numeric_limits<SyncScope::ID>::max() + 1u &&
              "too many different scopes in one context");
  return Id;
}

static SyncScope::ID getIdentifier(const Instruction &Atomic) {
  switch (Atomic.getOpcode()) {
  case Instruction::Load:
    return cast<LoadInst>(Atomic).getSyncScopeID();
  case Instruction::Store:
    return cast<StoreInst>(Atomic).getSyncScopeID();
  case Instruction::Fence:
    return cast<FenceInst>(Atomic).getSyncScopeID();
  case Instruction::AtomicRMW:
    return cast<AtomicRMWInst>(Atomic).getSyncScopeID();
  case Instruction::AtomicCmpXchg:
    return cast<AtomicCmpXchgInst>(Atomic).getSyncScopeID();
  default:
    KCLC_UNREACHABLE("not an atomic instruction");
  }
}

static ScopeAndTypes decode(const Instruction &Atomic) {
  SyncScope::ID Id = getIdentifier(Atomic);
  auto &Decoded = KContext::of(Atomic.getContext())
                      .getManaged<std::vector<ScopeAndTypes>>(
                          ManagedPointerIds::AtomicScopesId);
  if (Id >= Decoded.size()) {
    SmallVector<StringRef, 16> Names;
    Atomic.getContext().getSyncScopeNames(Names);
    for (size_t I = Decoded.size(); I != Names.size(); ++I)
      Decoded.push_back(parse(Names[I]));
  }
  return Decoded[Id];
}

SynchronizationScope KGPU::getSynchScope(const Instruction &Atomic) {
  return decode(Atomic).Scope;
}

unsigned KGPU::getMemoryTypes(const Instruction &Atomic) {
  if (unsigned Types = decode(Atomic).Types)
    return Types;
  bool IsAccess = isa<LoadInst>(Atomic) || isa<StoreInst>(Atomic);
  return IsAccess ? MemoryTypeNone : MemoryTypeCrossWorkgroup;
}
