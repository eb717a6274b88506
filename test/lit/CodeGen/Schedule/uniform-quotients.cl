// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// The preamble computes the quotients. Hiding its latency takes 21 vec4 registers, with which only
// 12 waves are resident: too few for a work-group of 1024 work-items.
// CHECK: "Max Concurrent Subgroups": "{{1[6-9]|[2-9][0-9]}}"
#define ADD(N) x = x * 3 + (uint)((ulong)(a * N + b) * b / (2 * N + 3));
kernel void quotients(global uint *to, uint a, uint b) {
  local uint t[1024];
  int i = get_global_id(0), l = get_local_id(0);
  t[l] = to[i];
  barrier(CLK_LOCAL_MEM_FENCE);
  uint x = t[l ^ 1];
  ADD(0) ADD(1) ADD(2) ADD(3) ADD(4) ADD(5) ADD(6) ADD(7)
  to[i] = x;
}
