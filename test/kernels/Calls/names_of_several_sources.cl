// Several sources define static functions, variables
// and blocks with the same names, and share others.
int sum(int *p);
int callSum(void);
void start(global int *out, int v);
static constant int table[] = {10, 20};
static global int n = 1;
extern global int shared;
global int *global to = &shared;
inline __attribute__((noinline)) int scale(int v) { return v * 2; }
int callScale(int v);
inline __attribute__((noinline)) int shift(int v) { return v * 2; }
int callShift(int v);
static void run(global int *out, int v) {
  enqueue_kernel(get_default_queue(), 0, ndrange_1D(1), ^{ out[0] = v; });
}

kernel void names_of_several_sources(global int *out) {
  int mine[] = {1, 2, 3};
  run(out, 5);
  start(out + 1, 7);
  out[3] = sum(mine) + n + table[1];
  *to += 3;
  out[4] = shared;
  out[5] = callSum();
  out[6] = 100 * scale(3) + callScale(3);
  out[6] += 10000 * shift(3) + 100000 * callShift(3);
}
//---
static constant int table[] = {100, 200};
static global int n = 1000;
global int shared = 40;
extern global int *global to;
static void run(global int *out, int v) {
  enqueue_kernel(get_default_queue(), 0, ndrange_1D(1), ^{ out[0] = v * 2; });
  enqueue_kernel(get_default_queue(), 0, ndrange_1D(1), ^{ out[1] = v + 4; });
}
void start(global int *out, int v) { run(out, v); }
inline __attribute__((noinline)) int scale(int v) { return v * 5; }
int callScale(int v) { return scale(v); }
int shift(int v);
int callShift(int v) { return shift(v); }
int sum(int *p) { return p[0] + p[1] + p[2] + table[0] + n++ + *to; }
//--- -cl-std=CL1.2
int shift(int v) { return v * 9; }
// Here, the pointer is one to private memory.
int sum(int *p);
int callSum(void) {
  int mine[] = {4, 5, 6};
  return sum(mine);
}
