// A function of some hundred instructions is inlined, so that
// variables whose address it gets are promoted to registers.
// RUN: kclc %s --print=ir | FileCheck %s

void mix(uint *state, uint key) {
#pragma unroll
  for (int i = 0; i < 24; ++i) {
    state[0] += state[1] ^ key;
    state[1] = rotate(state[1], 7u) * state[0];
    state[2] ^= state[1] + i;
    state[3] -= rotate(state[2], 13u);
  }
}

// CHECK-LABEL: void @first(
// CHECK-NOT: call {{.*}}@mix
// CHECK: ret void
kernel void first(global uint *p, uint key) {
  uint state[4] = {p[0], p[1], p[2], p[3]};
  mix(state, key);
  p[get_global_id(0)] = state[0] ^ state[3];
}

// CHECK-LABEL: void @second(
// CHECK-NOT: call {{.*}}@mix
// CHECK: ret void
kernel void second(global uint *p) {
  uint state[4] = {1, 2, 3, 4};
  mix(state, p[get_global_id(0)]);
  p[get_global_id(0)] = state[1] + state[2];
}
