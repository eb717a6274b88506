// A kernel with mostly branches and loads runs in small waves, also when they
// are in a function that it calls; one with mostly arithmetic runs in big ones.
// RUN: kclc --chip k720v1 --link --print report %s | FileCheck %s

int follow(global const int *next, int at) {
  while (next[at] > at)
    at = next[next[at]];
  return at;
}

// CHECK: "Section Pavix device" : {
// CHECK: "Name": "follows"
// CHECK: "Precision hint": "2 (Full
kernel void follows(global const int *next, global int *ends) {
  const int i = get_global_id(0);
  ends[i] = follow(next, i);
}

__attribute__((noinline)) int follow_called(global const int *next, int at) {
  return follow(next, at);
}

// CHECK: "Name": "calls"
// CHECK: "Precision hint": "2 (Full
kernel void calls(global const int *next, global int *ends) {
  const int i = get_global_id(0);
  ends[i] = follow_called(next, i);
}

// CHECK: "Name": "computes"
// CHECK: "Precision hint": "1 (Half
kernel void computes(global float *values, int rounds) {
  const int i = get_global_id(0);
  float x = values[i];
  for (int n = 0; n < rounds; ++n)
    x = x * x + x * 0.5f - 0.25f * (x - n) * (x + 3);
  values[i] = x;
}

// Only eight waves may run at a time with such atomics in local memory: small
// ones would not hold this work-group.
// CHECK: "Name": "exchanges"
// CHECK: "Precision hint": "1 (Half
kernel __attribute__((reqd_work_group_size(1024, 1, 1))) void
exchanges(global const int *next, global int *ends) {
  local int last;
  const int i = get_local_id(0);
  if (i == 0)
    last = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  atomic_cmpxchg(&last, i, follow(next, i));
  barrier(CLK_LOCAL_MEM_FENCE);
  ends[i] = last;
}
