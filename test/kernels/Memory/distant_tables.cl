// The short table follows the long one, at an
// offset that is too large for relative addressing.
#define FOUR(N) N, N + 3, N + 6, N + 9
#define MANY(N) FOUR(N), FOUR(N + 12), FOUR(N + 24), FOUR(N + 36), FOUR(N + 48)
#define MORE(N) MANY(N), MANY(N + 60), MANY(N + 120), MANY(N + 180)
constant int numbers[640] = {MORE(0),   MORE(240),  MORE(480),  MORE(720),
                             MORE(960), MORE(1200), MORE(1440), MORE(1680)};
constant short shorts[60] = {MANY(-5), MANY(55), MANY(115)};

kernel void distant_tables(global int *out) {
  const int i = get_global_id(0);
  out[i] = numbers[10 * i] + 10000 * shorts[i % 60];
}
