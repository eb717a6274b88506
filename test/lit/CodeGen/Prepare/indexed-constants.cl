// Some chips read wrong values if a preamble indexes
// constant registers: there, each wave does that itself.
// RUN: kclc --link --print=report --chip=c105v1 %s | FileCheck %s --check-prefix=WAVES
// RUN: kclc --link --print=report --chip=c205v1 %s | FileCheck %s --check-prefix=ONCE

constant float table[8] = {1, 2, 3, 5, 7, 11, 13, 17};

kernel void look_up(global float *out, int n, float x) {
  out[get_global_id(0)] = table[n & 7] / (n + 2.5f) + sqrt(exp(x));
}
// WAVES:     shps
// WAVES-NOT: mova
// WAVES:     shpe
// WAVES:     mova a0

// ONCE:     shps
// ONCE:     mova a0
// ONCE:     shpe
// ONCE-NOT: mova
