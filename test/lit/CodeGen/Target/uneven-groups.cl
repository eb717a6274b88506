// Two processors share a work-group evenly. With this many registers, 384 work-items fit into six
// waves of 64, but not into four of 128, the last of which would be empty.
// RUN: kclc --chip=k720v1 --link --print=report -DSIZE=384 %s | FileCheck %s
// CHECK: "Max Concurrent Subgroups": "6"

// If the kernel requires waves of 128, some values are spilled.
// RUN: kclc --chip=k720v1 --link --print=report -DSIZE=384 -kstr-accelerate-16-bit=true %s | FileCheck --check-prefix=BIG %s
// BIG: "Max Concurrent Subgroups": "4"

// Some are also spilled where only eight waves may use compare-and-swap in local memory.
// RUN: kclc --chip=k721v1 --link --print=report -DSIZE=640 -DEXCHANGES %s | FileCheck --check-prefix=EXCHANGE %s
// EXCHANGE: "Max Concurrent Subgroups": "6"

kernel __attribute__((reqd_work_group_size(SIZE, 1, 1)))
void mix(global const uint16 *in, global uint16 *out) {
  const int l = get_local_id(0);
  uint16 a = in[l], b = in[l + 1], c = in[l + 2], d = in[l + 3], e = in[l + 4],
         f = in[l + 5], g = in[l + 6];
#ifdef EXCHANGES
  local int owner;
  atomic_cmpxchg(&owner, 0, l);
#endif
  barrier(CLK_GLOBAL_MEM_FENCE);
  for (uint n = 0; n < 3; ++n) {
    a = a * b + n;
    b = b * c + n;
    c = c * d + n;
    d = d * e + n;
    e = e * f + n;
    f = f * g + n;
    g = g * a + n;
  }
  out[l] = a + b + c + d + e + f + g;
}
