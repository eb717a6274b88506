// Locks that the lanes of a wave take from each other: each kind of loop around one lets every work-item add 1 to a number.
// Run: sums and locks = zeroed ints; 40 work-items.
#define TAKEN(LOCK) (atomic_cmpxchg(LOCK, 0, 1) == 0)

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

    // A way out of the loop leads straight from the switch.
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

    for (int round = 0; round < 3; ++round)
        for (;;)
            if (TAKEN(locks + 1)) {
                sums[4] += 1;
                atomic_xchg(locks + 1, 0);
                return;
            }
}
