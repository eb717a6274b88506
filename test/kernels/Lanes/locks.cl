// Locks for which the lanes of a wave compete: in each kind of loop around a lock, every work-item adds 1 or 2 to a sum.
// Run: sums and locks = zeroed ints; 40 work-items.
#define TAKEN(LOCK) (atomic_cmpxchg(LOCK, 0, 1) == 0)

// The return leaves two loops.
void addTwice(volatile global int *sum, volatile global int *lock)
{
    while (true)
        if (TAKEN(lock))
            for (int i = 0;; ++i) {
                *sum += 1;
                if (i == 1) {
                    atomic_xchg(lock, 0);
                    return;
                }
            }
}

// Lanes that continue only swap two values, but not before the other lanes have released the lock.
void addAfterTurns(volatile global int *sum, volatile global int *lock)
{
    int waited = 0, step = get_local_id(0) + 1, next = get_local_size(0);
    while (true) {
        const bool taken = TAKEN(lock);
        waited += step;
        if (taken && get_local_id(0) < 9) {
            *sum += 1;
            atomic_xchg(lock, 0);
            return;
        }
        if (taken) {
            *sum += waited > 0;
            atomic_xchg(lock, 0);
            return;
        }
        const int last = step;
        step = next;
        next = last;
    }
}

kernel void locks(volatile global int *sums, volatile global int *locks)
{
    bool done = false;
    while (!done)
        if (TAKEN(locks)) {
            sums[0] += 1;
            atomic_xchg(locks, 0);
            done = true;
        }

    while (true) {
        if (!TAKEN(locks))
            continue;
        sums[1] += 1;
        atomic_xchg(locks, 0);
        break;
    }

    bool taken;
    do {
        taken = TAKEN(locks);
        if (taken) {
            sums[2] += 1;
            atomic_xchg(locks, 0);
        }
    } while (!taken);

    // An edge of the switch leaves the loop.
    int state = 0;
    for (;;) {
        switch (state) {
        case 0:
            state = TAKEN(locks);
            continue;
        case 1:
            sums[3] += 1;
            atomic_xchg(locks, 0);
            state = 2;
            continue;
        }
        break;
    }

    // Whether there is a lock at all is uniform.
    const bool locked = get_global_size(0) > 1;
    while (true) {
        if (locked)
            if (!TAKEN(locks))
                continue;
        sums[5] += 1;
        if (locked)
            atomic_xchg(locks, 0);
        break;
    }

    addTwice(sums + 6, locks);
    addAfterTurns(sums + 7, locks);

    for (int round = 0; round < 3; ++round)
        for (;;)
            if (TAKEN(locks + 1)) {
                sums[4] += 1;
                atomic_xchg(locks + 1, 0);
                return;
            }
}
