//===- Locks.h - Spin locks and critical sections -------------------------===//
//
// The lanes of a wave execute together, so a lane that waits for another one
// would block it. Instead, one lane acquires the lock for all of them, and they
// execute the critical section one after the other.
//
//===----------------------------------------------------------------------===//

/// Acquires a spin lock, a word that is 0 while the lock is free.
#define ACQUIRE(LOCK)                                                          \
  while (atomic_cmpxchg(LOCK, 0, 1))                                           \
  __kstr_internal_sleep(500)

/// Acquires a lock that the whole chip shares. Some chips only see its release
/// after they have invalidated the instruction cache; the others ignore that
/// instruction.
static void acquireGlobal(volatile global int *lock) {
  for (uint failures = 1; atomic_cmpxchg(lock, 0, 1); ++failures) {
    __kstr_internal_sleep(500);
    if (failures % 8 == 0)
      __asm__ volatile("icinv;" ::: "Errata#70");
  }
}

/// For chips that keep local memory in global memory.
static void fenceLocalMemory(void) {
  atomic_work_item_fence(CLK_LOCAL_MEM_FENCE, memory_order_acq_rel,
                         memory_scope_work_group);
}

/// Acquires the lock of the work-group for the active lanes of this sub-group.
static void lockWorkGroup(void) {
  volatile local int *lock = __kstr_internal_sp_atomic_lock_ptr();
  ACQUIRE(lock);
  fenceLocalMemory();
}

static void unlockWorkGroup(void) {
  fenceLocalMemory();
  atomic_xchg((volatile local int *)__kstr_internal_sp_atomic_lock_ptr(), 0);
}

/// Executes \p BODY in one active lane after the other, between \p LOCK and
/// \p UNLOCK. All lanes remain in the loop for all turns: if each left it after
/// its own, \p BODY would be sunk to the exit, where they reconverge. Often
/// only one lane is active, which needs no ballot.
#define ONE_BY_ONE(LOCK, UNLOCK, BODY)                                         \
  do {                                                                         \
    const bool isLeader = sub_group_elect();                                   \
    if (isLeader) {                                                            \
      LOCK;                                                                    \
    }                                                                          \
    uint turns = 1, own = 0;                                                   \
    if (sub_group_any(!isLeader)) {                                            \
      const uint4 active = sub_group_ballot(1);                                \
      turns = sub_group_ballot_bit_count(active);                              \
      own = sub_group_ballot_exclusive_scan(active);                           \
    }                                                                          \
    uint turn = 0;                                                             \
    do {                                                                       \
      if (turn == own) {                                                       \
        BODY;                                                                  \
      }                                                                        \
    } while (++turn != turns);                                                 \
    if (isLeader) {                                                            \
      UNLOCK;                                                                  \
    }                                                                          \
  } while (0)
