// Element 8 + n of a table that is too large for registers,
// with a negative n: only the sum is a valid index.
#define FOUR(N) N, N + 3, N + 6, N + 9
#define MANY(N) FOUR(N), FOUR(N + 12), FOUR(N + 24), FOUR(N + 36), FOUR(N + 48)
#define MORE(N) MANY(N), MANY(N + 60), MANY(N + 120), MANY(N + 180)
#define MOST(N) MORE(N), MORE(N + 240), MORE(N + 480), MORE(N + 720)
#define ALL(N) MOST(N), MOST(N + 960), MOST(N + 1920), MOST(N + 2880)
constant int numbers[2560] = {ALL(0), ALL(3840)};

kernel void negative_indexes(global int *out, global const int *in) {
  const int i = get_global_id(0);
  out[i] = numbers[in[i] + 8];
}
