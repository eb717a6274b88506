//===- Locks.h - What only one work-item may do at a time -----------------===//
//
// The work-items of a sub-group run in step, so none of them may wait for
// another: one takes the lock for all, and then they take turns.
//
//===----------------------------------------------------------------------===//

/// Waits until nobody else has set the word at \p LOCK, and sets it.
#define TAKE(LOCK)                                                             \
  while (atomic_cmpxchg(LOCK, 0, 1))                                           \
  __kstr_internal_sleep(500)

/// The same of a word that the whole chip shares. Some chips see that it is
/// free only when they have dropped their instruction cache; the others ignore
/// that.
static void takeFar(volatile global int *lock) {
  for (uint failures = 1; atomic_cmpxchg(lock, 0, 1); ++failures) {
    __kstr_internal_sleep(500);
    if (failures % 8 == 0)
      __asm__ volatile("icinv;" ::: "Errata#70");
  }
}

/// Some chips keep local memory in global memory, which needs it.
static void fenceLocalMemory(void) {
  atomic_work_item_fence(CLK_LOCAL_MEM_FENCE, memory_order_acq_rel,
                         memory_scope_work_group);
}

/// Keeps other sub-groups of the work-group out.
static void lockWorkGroup(void) {
  volatile local int *lock = __kstr_internal_sp_atomic_lock_ptr();
  TAKE(lock);
  fenceLocalMemory();
}

static void unlockWorkGroup(void) {
  fenceLocalMemory();
  atomic_xchg((volatile local int *)__kstr_internal_sp_atomic_lock_ptr(), 0);
}

/// Runs \p BODY for each active work-item between \p LOCK and \p UNLOCK. All of
/// them count the turns: a loop that each left after its own would have \p BODY
/// moved behind it, where they meet again. Often there is only one.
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
