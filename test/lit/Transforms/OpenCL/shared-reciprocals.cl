// Quotients by a divisor that is constant only after inlining or unrolling share their reciprocal.
// That is also the quotient of 1, but must not make the others less exact.
// RUN: mkdir -p %t && cp %s %t/k.cl
// RUN: echo '{"kernels": [{"file": "k.cl", "kernel": "counts", "global": [8], "local": [8], "args": [' \
// RUN:   '{"kind": "buffer", "access": "out", "type": "float", "count": 8},' \
// RUN:   '{"kind": "buffer", "access": "out", "type": "float", "count": 8},' \
// RUN:   '{"kind": "buffer", "access": "scratch", "type": "float", "count": 8}]}]}' > %t/index.json
// RUN: run-kernels %t %t && FileCheck %s --input-file=%t/k.txt

// CHECK-COUNT-2: {{^}}3f800000 40000000 40400000 40800000 40a00000 40c00000 40e00000 41000000
float ratio(float x, float size) { return x / size; }

kernel void counts(global float *inlined, global float *unrolled, global float *parts) {
  int i = get_global_id(0), n = i + 1;
  inlined[i] = ratio(1920 * n, 1920);
  parts[i] = ratio(1, 1920);
  for (int size = 60; size < 62; ++size)
    for (int part = 1; part < 3; ++part) {
      unrolled[i] = (float)(n * size) / size;
      parts[i] += (float)part / size;
    }
}
